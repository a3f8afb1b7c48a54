#pragma once

#include "peer/flow/recv_flow.h"

namespace peer {

// Puts the flows of one stream back in step. Where order matters, the sender writes the same event on each of
// them; a flow that delivers it is held until all have. What a peer says here must never stop a stream for
// good.
class FlowSynchronizer {
  public:
    void onSyncEvent(RecvFlow& flow, uint64_t sequenceNumber, uint32_t expectedFlows);
    void onFlowEnded();  // it counts as having arrived from now on

  private:
    struct FlowHold {
        explicit FlowHold(RecvFlow& flow);
        FlowHold(const FlowHold&) = delete;
        ~FlowHold();

        std::shared_ptr<RecvFlow> flow;
        DeliveryMode modeBefore;
    };
    struct Group {
        uint32_t expectedFlows = 0;
        std::map<const RecvFlow*, FlowHold> holds;
    };

    bool isComplete(const Group& group) const;

    std::map<uint64_t, Group> groups_;
    std::optional<uint64_t> givenUpThrough_;  // events up to it hold nothing: their groups had to make room
    uint32_t endedFlows_ = 0;
};

}  // namespace peer
