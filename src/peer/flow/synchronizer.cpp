/*
 * A group gathers the flows that have delivered one event. Its holds keep them back, and erasing
 * the group releases them through the destructor of FlowHold.
 */
#include "peer/flow/synchronizer.h"

namespace peer {
namespace {

constexpr uint32_t kMaxFlows = 4;
constexpr size_t kMaxGroups = 64;

}  // namespace

FlowSynchronizer::FlowHold::FlowHold(RecvFlow& held)
    : flow(held.shared_from_this()), modeBefore(held.deliveryMode()) {
    if (modeBefore == DeliveryMode::kInOrder) flow->setDeliveryMode(DeliveryMode::kHeld);
}

FlowSynchronizer::FlowHold::~FlowHold() {
    if (flow->deliveryMode() == DeliveryMode::kHeld) flow->setDeliveryMode(modeBefore);
}

void FlowSynchronizer::onSyncEvent(RecvFlow& flow, uint64_t sequenceNumber, uint32_t expectedFlows) {
    // While givenUpThrough_ is empty the last comparison is false, so no number is too old.
    if (expectedFlows < 1 || expectedFlows > kMaxFlows || sequenceNumber <= givenUpThrough_) return;
    Group& group = groups_[sequenceNumber];
    if (group.holds.empty()) group.expectedFlows = expectedFlows;
    group.holds.try_emplace(&flow, flow);
    if (isComplete(group)) groups_.erase(sequenceNumber);
    if (groups_.size() <= kMaxGroups) return;
    // The 65th waiting group pushes out the one with the lowest number, which releases its flows.
    givenUpThrough_ = groups_.begin()->first;
    groups_.erase(groups_.begin());
}

void FlowSynchronizer::onFlowEnded() {
    endedFlows_ = std::min(endedFlows_ + 1, kMaxFlows);
    std::erase_if(groups_, [this](const auto& entry) { return isComplete(entry.second); });
}

bool FlowSynchronizer::isComplete(const Group& group) const {
    uint32_t arrived = endedFlows_;
    // A closed flow is left to endedFlows_, or it would count twice.
    for (const auto& [flow, hold] : group.holds) arrived += flow->isOpen();
    return arrived >= group.expectedFlows;
}

}  // namespace peer
