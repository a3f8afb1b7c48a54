#pragma once

#include <future>

#include "peer/core/io_thread.h"
#include "peer/flow/recv_flow.h"
#include "peer/flow/send_flow.h"
#include "platform/headless/headless.h"

namespace peer::test {

inline PeerAddress loopback(uint16_t port) {
    return {ByteView("\x7f\0\0\1", 4), port};
}

// A loop on its own thread and the real clock, which accepts every flow.
struct Endpoint : NetworkIoListener {
    Endpoint() {
        static std::once_flag once;
        std::call_once(once, host::useRealClock, true);
    }
    ~Endpoint() override { stop(); }

    void start() {
        result = std::async(std::launch::async, [this] { return loop->run(); });
    }
    void stop() {
        if (!result.valid()) return;
        loop->detachAndWait();
        result.get();
    }
    EndpointDiscriminator name() const { return {.fingerprint = fromHex(crypto->ownPeerIdText())}; }
    void connect(const EndpointDiscriminator& target, const PeerAddress& address) {
        loop->instance().openFlowToPeer(target, {&address, 1}, {})->requestReadyNotice();
    }

    void onIncomingFlow(RecvFlow& flow) override { flow.accept(130048); }
    void onFlowMessage(RecvFlow& flow, ByteView message) override { received(flow, message); }
    bool onSendFlowReady(SendFlow& flow) override { return ready(flow); }
    void onWake() override { ++wakes; }
    void onRelayAllocated(const PeerAddress& address) override { relayed.set_value(address); }

    std::function<void(RecvFlow&, ByteView)> received;
    std::function<bool(SendFlow&)> ready;
    int wakes = 0;
    std::promise<PeerAddress> relayed;

    std::unique_ptr<CryptoAdapter> crypto = CryptoAdapter::create();
    std::unique_ptr<NetworkIoThread> loop = NetworkIoThread::create(*this, *crypto);
    const uint16_t port = loop->localPort(NetworkIoThread::kIpv4);
    std::future<bool> result;
};

}  // namespace peer::test
