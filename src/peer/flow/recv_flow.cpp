/*
 * Takes in the fragments of one incoming flow, works out which numbers are settled, and hands
 * whole messages to the listener. onData() refuses a fragment before it changes anything, then
 * moves cumulative_ and received_, and last stores and delivers. The listener may close the flow
 * or change its mode inside a callback, so delivery tests the state again before each step. The
 * weight of held fragments is also part of a total for the session, which store(), take() and
 * dropFragments() keep in step.
 */
#include "peer/flow/recv_flow.h"

#include "peer/flow/send_flow.h"
#include "peer/session/session.h"

namespace peer {
namespace {

constexpr Milliseconds kRecvLinger = 120'000;  // for which repeated fragments are still acknowledged

// Against senders that ignore the window.
constexpr size_t kMaxFlowWeight = 16 << 20, kMaxSessionWeight = 64 << 20, kMaxGaps = 4096;

}  // namespace

RecvFlow::RecvFlow(PeerSession& session, uint64_t id, FlowMetadata metadata,
                   std::shared_ptr<SendFlow> returnFlow)
    : Flow(session.instance()),
      id_(id),
      metadata_(metadata),
      returnFlow_(std::move(returnFlow)),
      exceptionTimer_(instance_.timers(), [this] { onExceptionTimer(); }),
      lingerTimer_(instance_.timers(), [this] { session_->flows().retireReceiveFlow(id_); }) {
    session_ = session.shared_from_this();
    if (returnFlow_) setListener(returnFlow_->listener());
}

SendFlow* RecvFlow::returnFlow() const {
    return returnFlow_ && returnFlow_->isOpen() ? returnFlow_.get() : nullptr;
}

// Deciding

void RecvFlow::offerToListener() {
    listener().onIncomingFlow(*this);
    if (state_ == State::kUndecided) close();
}

bool RecvFlow::accept(size_t capacity, DeliveryMode mode) {
    if (state_ != State::kUndecided) return false;
    state_ = State::kAccepting;
    capacity_ = std::min<size_t>(capacity, UINT32_MAX);
    mode_ = mode;
    return true;
}

void RecvFlow::reject(uint64_t code) {
    if (state_ == State::kRejected) return;
    // An undecided flow has a fragment to acknowledge, and the exception goes with that.
    if (isOpen() && !complete_ && session_->isOpen()) exceptionTimer_.schedule(0);
    state_ = State::kRejected;
    exceptionCode_ = code;
    dropFragments();
    // With complete_ set and the linger timer no longer running, no later event here asks for
    // retirement, so this does.
    if (complete_ && !lingerTimer_.isRunning()) session_->flows().retireReceiveFlow(id_);
}

void RecvFlow::onExceptionTimer() {
    Transmission& transmission = session_->transmission();
    session_->queueChunk(ChunkType::kFlowException, exceptionBody());
    transmission.armRetransmission();
    exceptionTimer_.schedule(2 * transmission.roundTrip().timeout());
}

void RecvFlow::onSessionEnded() {
    const bool wasOpen = isOpen();
    // Before the cancels, since close() may start the exception timer, and on a complete flow
    // whose linger timer was already cancelled it would ask for retirement.
    close();
    exceptionTimer_.cancel();
    lingerTimer_.cancel();
    if (wasOpen) listener().onRecvFlowClosed(*this, PeerInstanceListener::Ending::kAbnormal);
}

void RecvFlow::setDeliveryMode(DeliveryMode mode) {
    if (!isOpen() || mode == mode_) return;
    mode_ = mode;
    instance_.post([this, self = shared_from_this()] {
        const size_t heldBefore = fragments_.bytes();
        deliver(std::nullopt);
        if (fragments_.bytes() != heldBefore) acknowledgeAtOnce();
    });
}

// Receiving

bool RecvFlow::onData(const DataNumbers& numbers, uint8_t flags, ByteView data) {
    Transmission& transmission = session_->transmission();
    const uint64_t number = numbers.sequenceNumber;
    // This refusal and the one by canHold() come before any state changes, so false leaves the
    // flow as if the fragment had been lost.
    if (finalNumber_ && number > *finalNumber_) return false;
    const bool isNew = number > cumulative_ && !received_.containsValue(number);
    if (isNew && !canHold(numbers, data.size())) return false;
    if (!isNew || !received_.isEmpty() || advertisedKibibytes_ <= 1) transmission.acknowledgeNow();
    if (exceptionTimer_.isRunning()) {
        exceptionTimer_.cancel();  // acknowledgements carry the exception from now on
        transmission.noteAnswer();
    }

    const bool isNext = isNew && number == cumulative_ + 1;
    if (isNext) {
        cumulative_ = number;
    } else if (isNew) {
        received_.add(number);
    }
    if (isNew && isOpen()) account(data.size(), 1, 0);
    // After the number itself is recorded, or it would be counted as never arrived when the
    // forward number covers it.
    advanceCumulative(numbers.forwardNumber);
    if (flags & kFinalFragment && !finalNumber_) {
        finalNumber_ = number;
        transmission.acknowledgeNow();
    }
    // deliver() needs complete_ up to date: it then drops runs that can no longer grow, and closes
    // the flow.
    checkComplete();

    std::optional<Reassembly::Run> arrived;
    if (isNew && isOpen() && !(flags & kAbandonedFragment)) {
        const bool isWhole = !(flags & (kMorePrecedes | kMoreFollows));
        // A whole message that is next in line, with nothing held before it, goes out without a
        // copy in fragments_.
        if (isNext && isWhole && fragments_.isEmpty() && mode_ != DeliveryMode::kHeld) {
            listener().onFlowMessage(*this, data);
        } else {
            arrived = store(number, flags, data);
        }
    }
    deliver(arrived);
    if (!isOpen() || !received_.isEmpty()) transmission.acknowledgeNow();
    return true;
}

bool RecvFlow::canHold(const DataNumbers& numbers, size_t size) const {
    const uint64_t number = numbers.sequenceNumber;
    // Only a number with no settled or received neighbour adds a range. With cumulative_ 4 and 7
    // received, 10 does, while 5 and 8 do not, so gaps can still be filled at the limit.
    const bool opensGap = number - 1 > std::max(cumulative_, numbers.forwardNumber) &&
                          !received_.containsValue(number - 1) && !received_.containsValue(number + 1);
    if (opensGap && received_.rangeCount() >= kMaxGaps) return false;
    const size_t weight = size + Reassembly::kFragmentOverhead;
    return !isOpen() || (fragments_.weight() + weight <= kMaxFlowWeight &&
                         session_->flows().heldWeight + weight <= kMaxSessionWeight);
}

void RecvFlow::advanceCumulative(uint64_t forwardNumber) {
    if (forwardNumber > cumulative_) {
        const uint64_t arrived = received_.removeRange(0, forwardNumber);
        // With cumulative_ 4, only 7 received and forward number 8, one of four has arrived and
        // three (5, 6 and 8) are counted as never arrived.
        account(0, 0, forwardNumber - cumulative_ - arrived);
        cumulative_ = forwardNumber;
    }
    if (received_.isEmpty() || received_.lowest() != cumulative_ + 1) return;
    cumulative_ = received_.ranges().begin()->second;
    received_.removeRange(0, cumulative_);
}

void RecvFlow::checkComplete() {
    if (complete_ || !finalNumber_ || !received_.isEmpty()) return;
    complete_ = true;
    lingerTimer_.schedule(kRecvLinger);
    session_->releaseUser();
}

Reassembly::Run RecvFlow::store(uint64_t sequenceNumber, uint8_t flags, ByteView data) {
    session_->flows().heldWeight += data.size() + Reassembly::kFragmentOverhead;
    return fragments_.insert(sequenceNumber, flags, data);
}

Bytes RecvFlow::take(const Reassembly::Run& run) {
    const size_t weightBefore = fragments_.weight();
    Bytes data = fragments_.take(run);
    session_->flows().heldWeight -= weightBefore - fragments_.weight();
    return data;
}

void RecvFlow::dropFragments() {
    session_->flows().heldWeight -= fragments_.weight();
    fragments_ = {};
}

// Delivering

// The listener may hold or close the flow with any message, so each step asks again.
void RecvFlow::deliver(std::optional<Reassembly::Run> arrived) {
    while (isOpen() && mode_ != DeliveryMode::kHeld && !fragments_.isEmpty()) {
        const Reassembly::Run run = fragments_.firstRun();
        if (run.isComplete()) {
            if (mode_ == DeliveryMode::kInOrder && run.first > cumulative_) break;
        } else {
            // A run without its start or end is dropped once the number beside it is settled yet
            // not in the run. Say 5 to 6 lacks its end: at cumulative_ 6 it waits for 7, at
            // cumulative_ 7 it can never be finished.
            const bool lostStart = !run.begins && run.first - 1 <= cumulative_;
            if (!lostStart && run.last >= cumulative_ && !complete_) break;
        }
        // Once taken here, the run must not be delivered again below.
        if (arrived && arrived->first == run.first) arrived.reset();
        deliverRun(run);
    }
    if (isOpen() && mode_ == DeliveryMode::kAsCompleted && arrived && arrived->isComplete())
        deliverRun(*arrived);
    if (!isOpen() || !complete_ || !fragments_.isEmpty()) return;
    // Closed before the callback, so that the listener sees a closed flow and a later deliver()
    // reports no second end.
    close();
    listener().onRecvFlowClosed(*this, PeerInstanceListener::Ending::kComplete);
}

// What the sender has given up in part is dropped.
void RecvFlow::deliverRun(const Reassembly::Run& run) {
    // Taken out first, so that a listener that closes the flow does not drop the data it is
    // reading.
    const Bytes data = take(run);
    if (run.isComplete()) listener().onFlowMessage(*this, data);
}

// Acknowledging

void RecvFlow::acknowledgeAtOnce() {
    session_->transmission().acknowledgeNow();
    session_->transmission().requestAck(*this);
}

uint64_t RecvFlow::availableKibibytes() const {
    // Granted rounds up and held rounds down: a capacity of 1000 grants 1, and 1500 held bytes
    // count as 1. That leaves nothing, but the flow still offers 1 unless its mode is kHeld.
    const uint64_t granted = (capacity_ + kKibibyte - 1) / kKibibyte, held = fragments_.bytes() / kKibibyte;
    if (granted > held) return granted - held;
    return granted && mode_ != DeliveryMode::kHeld ? 1 : 0;  // a message longer than the buffer must go on
}

bool RecvFlow::writeAck(PeerPacket& packet) {
    if (!isOpen() && !complete_ && !packet.addChunk(ChunkType::kFlowException, {exceptionBody()}))
        return false;
    const uint64_t available = availableKibibytes();
    Bytes body = join({Vlu(id_), Vlu(available), Vlu(cumulative_)});
    uint64_t previous = cumulative_;
    for (const auto& [low, high] : received_.ranges()) {
        // With cumulative_ 4, the range 7 to 9 is written as 1 and 2: two missing and three
        // arrived, each less one.
        const Bytes range = join({Vlu(low - previous - 2), Vlu(high - low)});
        if (PeerPacket::kChunkHeaderSize + body.size() + range.size() > packet.room()) break;
        body += range;
        previous = high;
    }
    if (!packet.addChunk(ChunkType::kRangeAck, {body})) return false;
    advertisedKibibytes_ = available;
    return true;
}

}  // namespace peer
