#pragma once

#include <mutex>
#include <thread>

#include "peer/core/io_thread.h"
#include "peer/flow/recv_flow.h"
#include "peer/flow/send_flow.h"
#include "peer/glue/flow_message.h"
#include "peer/session/session.h"
#include "tests/net/streaming/rtmp_server.h"

// A server of the peer protocol at a free port of 127.0.0.1. It answers "connect" and "createStream", keeps
// what comes, and introduces its clients to each other.
class PeerServer : peer::NetworkIoListener {
  public:
    PeerServer() : thread_([this] { loop_->run(); }) {}
    ~PeerServer() override {
        loop_->detachAndWait();
        thread_.join();
    }

    std::string uri() const { return "rtmfp://127.0.0.1:" + std::to_string(port_) + "/app"; }
    std::vector<MediaMessage> messages() {
        const std::lock_guard guard(lock_);
        return messages_;
    }
    std::string commands() {  // their names, with blanks between them
        std::string names;
        for (const MediaMessage& message : messages()) {
            if (const auto head = readCommandHead(message)) names.append(head->name).append(" ");
        }
        return names;
    }
    void hangUp() {
        loop_->call([this] {
            for (const auto& session : loop_->instance().sessions().byId.all())
                session->close(peer::CloseReason::kAbort);
        });
    }

    std::atomic<bool> isSilent = false;  // it answers nothing

  private:
    void onIncomingFlow(peer::RecvFlow& flow) override {
        constexpr size_t kCapacity = 130048;
        flow.accept(kCapacity);
        auto answers = loop_->instance().openFlowInSession(
            *flow.session(), {.metadata = peer::FlowMetadata{.streamId = flow.metadata().streamId}});
        answers->setReturnFlow(flow);
        answers_[&flow] = answers;
    }

    void onFlowMessage(peer::RecvFlow& flow, peer::ByteView arrived) override {
        std::optional<MediaMessage> message = peer::fromFlowMessage(arrived);
        if (!message || isSilent) return;
        message->streamId = flow.metadata().streamId.value_or(0);
        const auto head = message->isCommand() ? readCommandHead(*message) : std::nullopt;
        if (head && head->name == "connect") {
            reply(flow, Values("_result", 1, Values::Members(), statusOf("NetConnection.Connect.Success")));
        } else if (head && head->name == "createStream") {
            reply(flow, Values("_result", head->number, nullptr, 1));
        } else if (head && head->name == "publish") {
            reply(flow, Values("onStatus", 0, nullptr, statusOf("NetStream.Publish.Start")));
        }
        const std::lock_guard guard(lock_);
        messages_.push_back(std::move(*message));
    }

    void reply(peer::RecvFlow& flow, const std::vector<uint8_t>& values) {
        answers_[&flow]->write(peer::toFlowMessage({.type = MediaMessage::kCommand, .payload = values}));
    }

    void onHelloForAnother(peer::ByteView discriminator, peer::ByteView tag,
                           const peer::Path& from) override {
        peer::PeerInstance& instance = loop_->instance();
        const auto* const wanted = instance.sessions().openByPeerId.find(peer::Bytes(discriminator));
        if (!wanted) return;
        instance.forwardIHello(discriminator, tag, from.address);
        const std::pair place{wanted->path().address, peer::PeerAddress::Origin::kObserved};
        instance.sendRedirect(tag, from, {&place, 1});
    }

    const std::unique_ptr<peer::CryptoAdapter> crypto_ =
        peer::CryptoAdapter::create({.keys = peer::CryptoSettings::Keys::kEphemeral});
    const std::unique_ptr<peer::NetworkIoThread> loop_ = peer::NetworkIoThread::create(*this, *crypto_);
    const uint16_t port_ = loop_->localPort(peer::NetworkIoThread::kIpv4);
    std::map<const peer::RecvFlow*, std::shared_ptr<peer::SendFlow>> answers_;
    std::mutex lock_;
    std::vector<MediaMessage> messages_;
    std::thread thread_;
};
