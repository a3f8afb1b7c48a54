#pragma once

#include <array>
#include <functional>

#include "net/rtmp/media_message.h"
#include "peer/flow/recv_flow.h"
#include "peer/flow/send_flow.h"
#include "peer/flow/synchronizer.h"
#include "peer/glue/peer_figures.h"

namespace peer {

// The flows of one stream, each of which is opened when it is first needed: its sound is not held up by its
// pictures, nor its data by either. But data and media keep their order to each other: an event on all flows
// has the receiver wait for the slower ones. Stream 0 is the connection itself, and has data only.
class StreamFlows {
  public:
    enum Kind : uint8_t { kSound, kVideo, kData, kKindCount };
    using OpenFlow = std::function<std::shared_ptr<SendFlow>(const FlowSettings&)>;

    static Kind kindOf(const MediaMessage& message);
    static void bind(Flow& flow, std::optional<uint32_t> streamId);
    static std::optional<uint32_t> streamOf(const Flow& flow);

    // `lastEvent`: of the whole connection.
    StreamFlows(uint32_t id, uint32_t& lastEvent, OpenFlow openFlow)
        : id_(id), lastEvent_(lastEvent), openFlow_(std::move(openFlow)) {}

    bool send(const MediaMessage& message);  // false: it has to wait for room, which will be told
    void accept(RecvFlow& flow);             // an answer to one of its own
    void takeOver(RecvFlow& flow);           // one that was accepted before
    void receiveEvent(RecvFlow& flow, uint32_t number, uint32_t flowCount);
    void noteSound(const RecvFlow& flow) { soundFlow_ = &flow; }
    void forget(const Flow& flow);  // it has closed; without the one for data no other goes on sending
    void close();

    bool isIdle() const;  // all is acknowledged
    bool hasFlows() const;
    RecvFlow* answer() const { return receiveFlows_.empty() ? nullptr : receiveFlows_.front().get(); }
    PeerSession* session() const;
    PeerFigures figures() const;

  private:
    SendFlow* flowFor(Kind kind);
    void synchronize();

    const uint32_t id_;
    uint32_t& lastEvent_;
    const OpenFlow openFlow_;
    std::array<std::shared_ptr<SendFlow>, kKindCount> sendFlows_;
    std::vector<std::shared_ptr<RecvFlow>> receiveFlows_;
    const RecvFlow* soundFlow_ = nullptr;  // the one that has brought sound
    FlowSynchronizer synchronizer_;
    std::optional<bool> lastWasData_;
};

}  // namespace peer
