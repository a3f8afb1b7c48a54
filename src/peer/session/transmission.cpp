/*
 * Decides what goes into each of a session's packets and judges from the answers what got through.
 * Flows with data queue up by priority and are asked to write when the session fills a packet, as
 * long as the congestion window and the burst limit allow. Each fragment sent is tracked with its
 * packet number until its flow untracks it or it is declared lost, after repeated misses or a
 * timeout. Acknowledgements owed to the far end ride along with data or, when due, cause a packet
 * themselves. The timers are mostly left to fire early and then set to the real due time, which
 * spares moving them with every packet.
 */
#include "peer/session/transmission.h"

#include <algorithm>

#include "peer/flow/recv_flow.h"
#include "peer/flow/send_flow.h"
#include "peer/session/session.h"

namespace peer {
namespace {

constexpr Milliseconds kAckDelay = 200;
constexpr Milliseconds kLongestEchoDelay = 32'000;
// Differences of 16-bit timestamps beyond this are taken for echoes that are stale or ahead of the
// clock.
constexpr uint16_t kOldestEcho = 32'766;  // in ticks
constexpr int kLongestBurst = 6;          // packets with data between two acknowledgements
constexpr int kMissesForLoss = 3;
constexpr size_t kSmallestChunkWeight = 32, kChunkOverhead = 32;

template <typename Flow>
void addOnce(std::deque<std::shared_ptr<Flow>>& queue, Flow& flow) {
    if (std::ranges::find(queue, &flow, &std::shared_ptr<Flow>::get) == queue.end())
        queue.push_back(flow.shared_from_this());
}

}  // namespace

// The count belongs to the instance and is shared by its sessions, each adding at most one while
// its timer runs.
TimeCriticalActivity::TimeCriticalActivity(PeerInstance& instance, int& count)
    : instance_(instance), count_(count), timer_(instance.timers(), [this] { onTimer(); }) {}

void TimeCriticalActivity::note() {
    last_ = instance_.now();
    if (isActive()) return;
    ++count_;
    timer_.schedule(kDuration);
}

void TimeCriticalActivity::onTimer() {
    // Noted at 0 and again at 500, the timer fires at 800, finds 1300 as the end and waits until
    // then.
    if (instance_.now() < last_ + kDuration) return timer_.setDue(last_ + kDuration);
    --count_;
}

void TimeCriticalActivity::stop() {
    // Subtracts one only while active, so it has to come before the cancel, and a second stop
    // changes nothing.
    count_ -= isActive();
    timer_.cancel();
}

Transmission::Transmission(PeerSession& session)
    : session_(session),
      instance_(session.instance()),
      receivesTimeCritical_(instance_, instance_.timeCritical().receiving),
      sendsTimeCritical_(instance_, instance_.timeCritical().sending),
      ackTimer_(instance_.timers(), [this] { onAckTimer(); }),
      retransmissionTimer_(instance_.timers(), [this] { onRetransmissionTimer(); }) {}

// Flows are not told of a loss here. Any FlightPosition they still hold is invalid from now on.
void Transmission::stop() {
    inFlight_.clear();
    bytesInFlight_ = 0;
    owingAcks_.clear();
    for (auto& queue : sendQueues_) queue.clear();
    ackTimer_.cancel();
    retransmissionTimer_.cancel();
    receivesTimeCritical_.stop();
    sendsTimeCritical_.stop();
}

// Headers

void Transmission::updateFromHeader(const PacketHeader& header) {
    const Milliseconds now = instance_.now();
    if (header.timestamp) {
        lastReceiveTime_ = now;
        farTimestamp_ = *header.timestamp;
    }
    if (header.echo) {
        // The subtraction wraps within 16 bits: an echo of 65530 at tick 5 gives 11.
        const uint16_t ticks = PacketHeader::timestampAt(now) - *header.echo;
        if (ticks <= kOldestEcho) roundTrip_.addSample(ticks * PacketHeader::kTick);
    }
    // stop() has taken a closing session out of the count, and a note would put it back in.
    if (header.timeCritical && session_.isOpen()) receivesTimeCritical_.note();
    if (header.timeCriticalReverse) lastReverseNotice_ = now;
}

void Transmission::prepareHeader(PacketHeader& header) const {
    if (lastReceiveTime_) {
        const Milliseconds held = instance_.now() - *lastReceiveTime_;
        // The time the stamp was held is added, so that the far end measures the path alone: stamp
        // 1000 held for 20 ticks goes back as 1020, and arriving at 1050 it yields 30.
        if (held < kLongestEchoDelay) header.echo = uint16_t(farTimestamp_ + PacketHeader::timestampAt(held));
    }
    // Speaks of other sessions only: with a count of 1 that is this session's own the notice stays
    // off, with 2 it is set.
    header.timeCriticalReverse = instance_.timeCritical().receiving > int(receivesTimeCritical_.isActive());
}

void Transmission::markTimeCriticalSend(PacketHeader& header) {
    header.timeCritical = true;
    sendsTimeCritical_.note();
}

// Sending data

void Transmission::scheduleFlow(SendFlow& flow) {
    addOnce(sendQueues_[flow.priority()], flow);
    if (isWindowOpen()) requestSendAll();
}

void Transmission::requestSendAll() {
    for (const Priority priority : kPrioritiesDownward) {
        if (!sendQueues_[priority].empty()) session_.requestSend(priority);
    }
}

void Transmission::fillPacket(PeerPacket& packet, Priority priority) {
    // Urgent acknowledgements get their room before data can take it. Others only fill what data
    // leave over, and cause no packet themselves.
    if (acknowledgeNow_) writeAcks(packet);
    if (writeData(packet, priority)) {
        armRetransmission();
        if (!acknowledgeNow_) writeAcks(packet);
    }
    // If some did not fit, the flags stay and the next packet goes on with them.
    if (owingAcks_.empty()) acknowledgeNow_ = dataSinceAck_ = false;
}

bool Transmission::writeData(PeerPacket& packet, Priority priority) {
    if (!isWindowOpen() || packetsSinceAck_ >= kLongestBurst) return false;
    for (auto& queue = sendQueues_[priority]; !queue.empty(); queue.pop_front()) {
        const SendFlow::Filled filled = queue.front()->writeChunks(packet);
        // The loop's step drops this flow from the queue; it comes back through scheduleFlow().
        if (filled == SendFlow::Filled::kNothingToSend) continue;
        if (filled == SendFlow::Filled::kNoRoom) return false;
        // A flow that has written goes to the back, so flows of one priority take turns by packet.
        queue.push_back(std::move(queue.front()));
        queue.pop_front();
        // Raised only after writing, so the fragments tracked meanwhile share the number of the
        // packet they are in.
        ++packetNumber_;
        ++packetsSinceAck_;
        lossDetected_ = false;
        return true;
    }
    return false;
}

FlightPosition Transmission::trackInFlight(SendFlow& flow, uint64_t sequenceNumber, size_t chunkSize) {
    // A chunk of 10 bytes counts as 64 and one of 1000 as 1032, so that many tiny ones also use up
    // the window.
    const size_t size = std::max(chunkSize, kSmallestChunkWeight) + kChunkOverhead;
    bytesInFlight_ += size;
    return inFlight_.insert(inFlight_.end(), {&flow, sequenceNumber, packetNumber_, size});
}

void Transmission::untrackInFlight(FlightPosition position) {
    bytesInFlight_ -= position->size;
    inFlight_.erase(position);
}

// Learning what has arrived

void Transmission::afterAcknowledgements(size_t inFlightBefore, uint64_t highestPacketNumber) {
    packetsSinceAck_ = 0;
    bool missed = false, lost = false;
    // Flows have already untracked what was acknowledged, so whatever remains up to the highest
    // number was passed over. The list is in sending order and the walk can stop at the first
    // later packet.
    for (auto next = inFlight_.begin();
         next != inFlight_.end() && next->packetNumber <= highestPacketNumber;) {
        // Steps on first, because declareLost() erases the element.
        const FlightPosition position = next++;
        missed = true;
        // The third miss makes a loss. After one or two, the window neither shrinks nor grows.
        if (++position->misses < kMissesForLoss) continue;
        lost = lossDetected_ = true;
        declareLost(position);
    }
    if (lost) window_.onLoss(inFlightBefore, sendsTimeCritical_.isActive());
    if (!missed) window_.onAcknowledged(inFlightBefore, bytesInFlight_, growth());
    requestSendAll();
    // Must precede noteAnswer(): arming starts the unanswered period if none runs, and the answer
    // just received has to end it.
    armRetransmission();
    noteAnswer();
}

CongestionWindow::Growth Transmission::growth() const {
    const bool farEndAsks =
        lastReverseNotice_ && instance_.now() < *lastReverseNotice_ + TimeCriticalActivity::kDuration;
    return farEndAsks || instance_.timeCritical().sending ? CongestionWindow::Growth::kGentle
                                                          : CongestionWindow::Growth::kNormal;
}

void Transmission::declareLost(FlightPosition position) {
    // Copied, since untracking destroys the element before the flow is told.
    const InFlight lost = *position;
    untrackInFlight(position);
    lost.flow->onLost(lost.sequenceNumber);
}

void Transmission::sendKeepalive() {
    session_.queueChunk(ChunkType::kPing, {});
    pingOutstanding_ = true;
    armRetransmission();
}

void Transmission::noteAnswer() {
    pingOutstanding_ = false;
    unansweredSince_.reset();
}

void Transmission::armRetransmission() {
    const Milliseconds now = instance_.now();
    retransmissionDue_ = now + roundTrip_.timeout();
    // The timer is only ever pulled forward here. Set for 3000 with a new due time of 3500, it
    // fires at 3000 and is moved then.
    if (!isTimerArmed() || retransmissionTimer_.due() > retransmissionDue_)
        retransmissionTimer_.setDue(retransmissionDue_);
    if (!unansweredSince_) unansweredSince_ = now;
}

void Transmission::onRetransmissionTimer() {
    const Milliseconds now = instance_.now();
    // Counted from the first unanswered send and not restarted by timeouts, so repeated attempts
    // end at the limit.
    if (unansweredSince_ && now >= *unansweredSince_ + session_.limits().retransmitLimit) {
        return session_.close(CloseReason::kGraceful);
    }
    if (now < retransmissionDue_) return retransmissionTimer_.setDue(retransmissionDue_);
    // Asked before the losses are declared, which empty the list.
    window_.onTimeout(!inFlight_.empty());
    // Otherwise a full burst without an answer would block sending for good.
    packetsSinceAck_ = 0;
    roundTrip_.backOff();
    while (!inFlight_.empty()) declareLost(inFlight_.begin());
    requestSendAll();
    if (pingOutstanding_) sendKeepalive();
}

// Telling what has arrived

void Transmission::requestAck(RecvFlow& flow) {
    if (!session_.isOpen()) return;
    addOnce(owingAcks_, flow);
    if (acknowledgeNow_) return sendAcksNow();
    if (ackTimer_.isRunning()) return;
    ackDue_ = instance_.now() + kAckDelay;
    ackTimer_.setDue(ackDue_);
}

// Every second packet with data is acknowledged at once.
void Transmission::afterUserData() {
    // The first packet with data only sets the flag and leaves its acknowledgement to the timer;
    // the second finds it set.
    if (dataSinceAck_ && !acknowledgeNow_) sendAcksNow();
    dataSinceAck_ = true;
}

void Transmission::onAckTimer() {
    if (instance_.now() < ackDue_) return ackTimer_.setDue(ackDue_);
    sendAcksNow();
}

void Transmission::sendAcksNow() {
    if (owingAcks_.empty()) return;
    acknowledgeNow_ = true;
    session_.requestSend(kNormalPriority);
}

void Transmission::writeAcks(PeerPacket& packet) {
    // The deadline moves only when this packet cleared the whole queue. Owed at 0, it is 200;
    // cleared at 150, it becomes 350, and the timer firing at 200 waits on until then.
    const size_t owing = owingAcks_.size();
    while (!owingAcks_.empty() && owingAcks_.front()->writeAck(packet)) owingAcks_.pop_front();
    // Full packets of data that keep an acknowledgement out must not put it off as well.
    if (owing && owingAcks_.empty()) ackDue_ = instance_.now() + kAckDelay;
}

}  // namespace peer
