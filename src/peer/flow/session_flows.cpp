/*
 * Chunks from the far end are read here, matched to a flow by the id they carry and handed to it.
 * A PacketWalk passes numbers from one data chunk to the next and gathers what was acknowledged.
 * Receive flows come into being with the first data for an unknown id, send flows are added from
 * this side. A flow leaving the tables goes to keepUntilIdle first, as the table may hold the last
 * pointer to it.
 */
#include "peer/flow/session_flows.h"

#include <utility>

#include "peer/flow/recv_flow.h"
#include "peer/flow/send_flow.h"
#include "peer/session/session.h"

namespace peer {
namespace {

// Closed flows that are not retired yet count too. Beyond this, data for a new id is dropped while
// the packet goes on.
constexpr size_t kMaxReceiveFlows = 1024;

}  // namespace

void SessionFlows::removeSendFlow(uint32_t id) {
    if (SendFlow* flow = sendFlows_.find(id)) session_.instance().keepUntilIdle(flow->shared_from_this());
    sendFlows_.remove(id);
}

void SessionFlows::retireReceiveFlow(uint64_t id) {
    RecvFlow* flow = findReceiveFlow(id);
    if (!flow || flow->isOpen()) return;
    session_.instance().keepUntilIdle(flow->shared_from_this());
    receiveFlows_.erase(id);
}

void SessionFlows::reportPathChanged() {
    for (const auto& flow : sendFlows_.all()) {
        if (flow->isOpen()) flow->listener().onSendFlowPathChanged(*flow);
    }
    // Walks a copy: a listener may add or retire receive flows, and the copied pointers keep them
    // alive until their turn.
    for (const auto& [id, flow] : std::map(receiveFlows_)) {
        if (flow->isOpen()) flow->listener().onRecvFlowPathChanged(*flow);
    }
}

void SessionFlows::closeAll() {
    // The table is emptied before the first call, so that a flow retired during onSessionEnded
    // does not disturb the loop. Send flows can still be found meanwhile.
    for (const auto& [id, flow] : std::exchange(receiveFlows_, {})) {
        session_.instance().keepUntilIdle(flow);
        flow->onSessionEnded();
    }
    for (const auto& flow : std::exchange(sendFlows_, {}).all()) {
        session_.instance().keepUntilIdle(flow);
        flow->onSessionEnded();
    }
}

bool SessionFlows::onUserData(WireReader& body, PacketWalk& walk) {
    const uint8_t flags = body.readU8();
    const uint64_t flowId = body.readVlu(), sequenceNumber = body.readVlu(), forwardOffset = body.readVlu();
    // The wire has a distance back: sequence number 10 with offset 3 gives forward number 7. An
    // offset above the number would wrap.
    return forwardOffset <= sequenceNumber &&
           deliverUserData(flags, {flowId, sequenceNumber, sequenceNumber - forwardOffset}, body, walk);
}

bool SessionFlows::onNextUserData(WireReader& body, PacketWalk& walk) {
    if (!walk.previous) return false;
    DataNumbers numbers = *walk.previous;
    // Such a chunk carries no numbers of its own. After 10 with forward number 7 comes 11, still
    // with 7.
    ++numbers.sequenceNumber;
    return deliverUserData(body.readU8(), numbers, body, walk);
}

SessionFlows::Options SessionFlows::readOptions(WireReader& body) {
    Options options;
    while (const auto option = body.readOption()) {
        if (option->type == kMetadataOption) {
            options.metadata = FlowMetadata::decode(option->value);
        } else if (option->type == kReturnFlowOption) {
            WireReader value(option->value);
            options.returnFlowId = value.readVlu();
            // The value has a reader of its own, so its failure must be passed on for
            // deliverUserData to see it.
            if (value.failed()) body.fail();
        } else if (option->type < kFirstIgnorableOption) {
            options.understood = false;
        }
    }
    return options;
}

bool SessionFlows::deliverUserData(uint8_t flags, const DataNumbers& numbers, WireReader& body,
                                   PacketWalk& walk) {
    // Options matter when the flow is created; for a known one they are read just to get to the
    // data.
    const Options options = flags & kHasOptions ? readOptions(body) : Options();
    if (body.failed() || numbers.sequenceNumber == UINT64_MAX) return false;  // the next number must not wrap
    walk.previous = numbers;
    walk.hadUserData = true;
    RecvFlow* flow = findReceiveFlow(numbers.flowId);
    if (!flow) flow = createReceiveFlow(numbers.flowId, options);
    // The listener that was offered a new flow may have closed the session meanwhile.
    if (flow && session_.isOpen() && flow->onData(numbers, flags, body.rest()))
        session_.transmission().requestAck(*flow);
    return true;
}

RecvFlow* SessionFlows::findReceiveFlow(uint64_t id) const {
    const auto found = receiveFlows_.find(id);
    return found == receiveFlows_.end() ? nullptr : found->second.get();
}

RecvFlow* SessionFlows::createReceiveFlow(uint64_t id, const Options& options) {
    if (receiveFlows_.size() >= kMaxReceiveFlows) return nullptr;
    SendFlow* answered = options.returnFlowId ? sendFlows_.find(*options.returnFlowId) : nullptr;
    // A refused flow is still entered in the table and then closed, so that later data for its id
    // finds it instead of making another.
    const bool acceptable =
        options.understood && options.metadata && (!options.returnFlowId || (answered && answered->isOpen()));
    const auto flow = std::make_shared<RecvFlow>(session_, id, options.metadata.value_or(FlowMetadata()),
                                                 answered ? answered->shared_from_this() : nullptr);
    receiveFlows_.emplace(id, flow);
    session_.addUser();
    if (acceptable) {
        flow->offerToListener();
    } else {
        flow->close();
    }
    session_.transmission().acknowledgeNow();
    return flow.get();
}

bool SessionFlows::onBufferProbe(WireReader& body) {
    RecvFlow* flow = findReceiveFlow(body.readVlu());
    if (body.failed()) return false;
    if (flow) flow->acknowledgeAtOnce();
    return true;
}

bool SessionFlows::onAck(ChunkType type, WireReader& body, PacketWalk& walk) {
    SendFlow* flow = sendFlows_.find(body.readVlu());
    if (body.failed() || !flow) return !body.failed();
    SendFlow::Acknowledged acknowledged;
    const bool sound = flow->onAck(type, body, acknowledged);
    // Progress counts even when the flow finds the rest of the chunk unsound.
    walk.hadAcknowledgement |= sound || acknowledged.count;
    walk.highestPacketNumber = std::max(walk.highestPacketNumber, acknowledged.highestPacketNumber);
    return sound;
}

bool SessionFlows::onFlowException(WireReader& body) {
    SendFlow* flow = sendFlows_.find(body.readVlu());
    const uint64_t code = body.readVlu();
    if (body.failed()) return false;
    if (flow) flow->onException(code);
    return true;
}

}  // namespace peer
