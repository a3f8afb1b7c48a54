/*
 * Sends one stream's messages over a flow for each kind of message, opened on demand, and keeps
 * the receive flows that belong to the stream. send() chooses or opens the flow, and has a sync
 * event written to the writable ones whenever the stream turns from media to data or back. Receive
 * flows come in through accept() or takeOver() and pass their sync events to the synchronizer.
 * close() only closes the flows; forget() is what takes them out of the members.
 */
#include "peer/glue/stream_flows.h"

#include <algorithm>

#include "peer/glue/flow_message.h"
#include "peer/session/session.h"

namespace peer {
namespace {

constexpr size_t kReceiveBuffer = 130048;
// Zero cannot mean "no stream", since stream 0 is the connection itself.
constexpr uintptr_t kUnbound = UINTPTR_MAX;

// Indexed by StreamFlows::Kind, so the order has to be that of kSound, kVideo, kData.
constexpr Priority kPriorities[] = {kHighPriority, kLowPriority, kNormalPriority};

// Voice that is late is worth nothing, so it is sent once.
MessageLifetimes lifetimesOf(const MediaMessage& message) {
    constexpr uint8_t kSpeex = 0xB;
    const bool isVoice =
        message.type == MediaMessage::kAudio && !message.payload.empty() && message.payload[0] >> 4 == kSpeex;
    return isVoice ? MessageLifetimes{.unsent = 1000, .sendOnce = true} : MessageLifetimes();
}

DeliveryMode modeOf(const RecvFlow& flow) {
    return flow.metadata().kind == FlowMetadata::Kind::kAsCompleted ? DeliveryMode::kAsCompleted
                                                                    : DeliveryMode::kInOrder;
}

bool canWrite(const std::shared_ptr<SendFlow>& flow) {
    return flow && flow->isOpen() && flow->session() && flow->session()->isOpen();
}

}  // namespace

StreamFlows::Kind StreamFlows::kindOf(const MediaMessage& message) {
    return message.type == MediaMessage::kAudio   ? kSound
           : message.type == MediaMessage::kVideo ? kVideo
                                                  : kData;
}

// Streams come and go while their flows linger, so a flow knows its stream by number.
void StreamFlows::bind(Flow& flow, std::optional<uint32_t> streamId) {
    flow.context = reinterpret_cast<void*>(streamId ? uintptr_t(*streamId) : kUnbound);
}

std::optional<uint32_t> StreamFlows::streamOf(const Flow& flow) {
    const auto context = reinterpret_cast<uintptr_t>(flow.context);
    return context == kUnbound ? std::nullopt : std::optional(uint32_t(context));
}

// --- Sending

bool StreamFlows::send(const MediaMessage& message) {
    const Kind kind = kindOf(message);
    SendFlow* const flow = flowFor(kind);
    if (!flow) return true;  // there is nobody any more
    // False leaves the message with the caller. lastWasData_ is still as it was, so a change of
    // kind is noticed at the next try.
    if (!flow->hasRoom()) {
        flow->requestReadyNotice();
        return false;
    }
    const bool isData = kind == kData;
    // The first message counts as no change. Sound, picture, data, sound makes two: before the
    // data and before the second sound. The event goes out ahead of the message, which thus falls
    // behind it.
    if (lastWasData_.value_or(isData) != isData) synchronize();
    lastWasData_ = isData;
    flow->write(toFlowMessage(message), lifetimesOf(message));
    return true;
}

SendFlow* StreamFlows::flowFor(Kind kind) {
    std::shared_ptr<SendFlow>& flow = sendFlows_[kind];
    if (flow) return flow.get();
    flow = openFlow_(
        {.metadata = FlowMetadata{.streamId = id_}, .priority = id_ ? kPriorities[kind] : kHighestPriority});
    // The slot stays empty, so the next message of this kind tries to open the flow again.
    if (!flow) return nullptr;
    bind(*flow, id_);
    synchronize();
    return flow.get();
}

void StreamFlows::synchronize() {
    // Counted with the same test as the writing below, so the count matches the flows that carry
    // the event. With sound and data open but no video, both get the same number and a count of 2.
    const auto count = uint32_t(std::ranges::count_if(sendFlows_, canWrite));
    if (!count || !id_) return;
    const Bytes event = SyncEvent{lastEvent_++, count}.toFlowMessage();
    for (const auto& flow : sendFlows_) {
        if (canWrite(flow)) flow->write(event);
    }
}

// --- Receiving

void StreamFlows::accept(RecvFlow& flow) {
    if (!flow.accept(kReceiveBuffer, modeOf(flow))) return;
    bind(flow, id_);
    receiveFlows_.push_back(flow.shared_from_this());
}

void StreamFlows::takeOver(RecvFlow& flow) {
    bind(flow, id_);
    receiveFlows_.push_back(flow.shared_from_this());
    flow.setDeliveryMode(modeOf(flow));
}

void StreamFlows::receiveEvent(RecvFlow& flow, uint32_t number, uint32_t flowCount) {
    synchronizer_.onSyncEvent(flow, number, flowCount);
}

// --- Ending

void StreamFlows::forget(const Flow& flow) {
    // Settled before the loop, which may empty the slot it is compared with.
    const bool wasForData = sendFlows_[kData].get() == &flow;
    for (auto& each : sendFlows_) {
        if (!each || (!wasForData && each.get() != &flow)) continue;
        each->close();
        each.reset();
    }
    // A bare pointer, cleared before the erasure below can release the flow.
    if (soundFlow_ == &flow) soundFlow_ = nullptr;
    if (std::erase_if(receiveFlows_, [&](const auto& each) { return each.get() == &flow; }))
        synchronizer_.onFlowEnded();
}

void StreamFlows::close() {
    // Copies, so that the lists being walked stay whole if a close leads to forget().
    const auto sending = sendFlows_;
    const auto receiving = receiveFlows_;
    for (const auto& flow : sending) {
        if (flow) flow->close();
    }
    for (const auto& flow : receiving) flow->close();
}

bool StreamFlows::hasFlows() const {
    return !receiveFlows_.empty() || std::ranges::any_of(sendFlows_, [](const auto& flow) { return !!flow; });
}

bool StreamFlows::isIdle() const {
    return std::ranges::all_of(sendFlows_, [](const auto& flow) { return !flow || flow->isIdle(); });
}

// --- Figures

PeerSession* StreamFlows::session() const {
    for (const auto& flow : sendFlows_) {
        if (canWrite(flow)) return flow->session();
    }
    RecvFlow* const flow = answer();
    return flow && flow->session() && flow->session()->isOpen() ? flow->session() : nullptr;
}

PeerFigures StreamFlows::figures() const {
    PeerSession* const far = session();
    if (!far) return {};
    const Flow* sound = sendFlows_[kSound].get();
    if (!sound) sound = soundFlow_;
    return {.farId = far->farCertificate() ? toHex(far->farCertificate()->fingerprint) : "",
            .nearNonce = toHex(far->keys().nearNonce()),
            .farNonce = toHex(far->keys().farNonce()),
            .soundLossRate = sound ? 1 - sound->currentRatio() : 0,
            .roundTripMs = double(far->transmission().roundTrip().smoothed())};
}

}  // namespace peer
