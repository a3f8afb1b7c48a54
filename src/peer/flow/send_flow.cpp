/*
 * Cuts messages into numbered items, sends them as the window allows, and forgets each once it is
 * acknowledged or given up. queue_ has a place for each number from headNumber_ on, so a released
 * item only loses its message and leaves the queue when it reaches the head. writeChunks() fills
 * packets, onLost() puts an item back in line, and onAck() shrinks the queue and asks for another
 * turn. Closing a flow that has written marks a last item as final, and the flow lingers after the
 * queue has run dry.
 */
#include "peer/flow/send_flow.h"

#include "peer/flow/recv_flow.h"
#include "peer/session/session.h"

namespace peer {
namespace {

constexpr size_t kFragmentLimit = 1164;  // with the options; the longest chunk header makes a packet of it
constexpr char kEndOfOptions = 0;
constexpr uint64_t kLargestWindow = UINT32_MAX;
constexpr Milliseconds kLongestProbeInterval = 60'000;
constexpr Milliseconds kSendLinger = 130'000;  // for which late acknowledgements still find the flow

}  // namespace

SendFlow::SendFlow(PeerInstance& instance, Bytes target, const FlowSettings& settings)
    : Flow(instance),
      target_(std::move(target)),
      capacity_(settings.capacity),
      priority_(settings.priority),
      probeTimer_(instance.timers(), [this] { onProbeTimer(); }),
      lingerTimer_(instance.timers(), [this] { session_->flows().removeSendFlow(id_); }) {
    context = settings.context;
    if (settings.metadata) options_ = option(kMetadataOption, settings.metadata->encode()) + kEndOfOptions;
}

// Writing

bool SendFlow::isWritable() const {
    return open_ && session_ && session_->isOpen();
}

bool SendFlow::setReturnFlow(const RecvFlow& answered) {
    if (!isWritable() || answered.session() != session() || nextNumber() != 1) return false;
    if (options_.empty()) options_ += kEndOfOptions;
    options_.insert(options_.size() - 1, option(kReturnFlowOption, Vlu(answered.id())));
    return true;
}

bool SendFlow::write(ByteView data, const MessageLifetimes& lifetimes) {
    if (!isWritable()) return false;
    // All fragments share one Message: their views point into its data, and giving up one gives up
    // the rest.
    const auto message = std::make_shared<Message>(Message{Bytes(data), lifetimes, instance_.now()});
    const size_t limit = kFragmentLimit - options_.size();
    // An empty message still gets one fragment. Without options, 2500 bytes make 1164, 1164 and
    // 172: the first has only kMoreFollows, the second both flags, the last only kMorePrecedes.
    for (size_t start = 0; start == 0 || start < data.size(); start += limit) {
        const uint8_t flags = (start ? kMorePrecedes : 0) | (start + limit < data.size() ? kMoreFollows : 0);
        queue_.push_back({message, ByteView(message->data).substr(start, limit), flags});
    }
    queuedBytes_ += data.size();
    schedule();
    return true;
}

void SendFlow::requestReadyNotice() {
    readyNoticeWanted_ = true;
    checkReadyNotice();
}

void SendFlow::checkReadyNotice() {
    if (!readyNoticeWanted_ || readyNoticePosted_ || !hasRoom()) return;
    readyNoticePosted_ = true;
    instance_.post([this, self = shared_from_this()] {
        while (readyNoticeWanted_ && hasRoom()) readyNoticeWanted_ = listener().onSendFlowReady(*this);
        readyNoticePosted_ = false;
    });
}

// Sending

// With a window of nothing the flow takes its turn too, to begin probing.
void SendFlow::schedule() {
    if (farWindow_ == 0 || !isFarWindowFull()) session_->transmission().scheduleFlow(*this);
}

SendFlow::Filled SendFlow::writeChunks(PeerPacket& packet) {
    // Tested once for the packet, so the last packet may run past the window.
    if (isFarWindowFull()) {
        if (farWindow_ == 0 && !probeTimer_.isRunning()) probeTimer_.schedule(0);
        return Filled::kNothingToSend;
    }
    const bool headIsAbandoned = skipAbandonedHead();
    uint64_t previous = 0;
    for (firstToSend_ = std::max(firstToSend_, headNumber_); firstToSend_ < nextNumber(); ++firstToSend_) {
        Item& next = item(firstToSend_);
        if (!next.message || next.flight || isAbandoned(next)) continue;
        if (!writeItem(packet, firstToSend_, previous)) return previous ? Filled::kWrote : Filled::kNoRoom;
        previous = firstToSend_;
    }
    if (previous) return Filled::kWrote;
    // No data carry the forward number, so an empty chunk does.
    if (headIsAbandoned) return writeItem(packet, headNumber_, 0) ? Filled::kWrote : Filled::kNoRoom;
    return Filled::kNothingToSend;
}

bool SendFlow::isAbandoned(Item& item) const {
    Message& message = *item.message;
    const bool wasSent = item.packetNumber != 0;
    const Milliseconds lifetime = wasSent ? message.lifetimes.sent : message.lifetimes.unsent;
    // Age runs from the write until the fragment is first sent, then from that sending. Callers
    // ask only about items not in flight, so a sent one has been lost: with `sent` at 500, one
    // first sent at 1000 is given up from 1501.
    const Milliseconds age = instance_.now() - (wasSent ? item.firstSentAt : message.queuedAt);
    if ((wasSent && message.lifetimes.sendOnce) || (lifetime != MessageLifetimes::kNoLimit && age > lifetime))
        message.abandoned = true;
    return message.abandoned;
}

// Moves the forward number over the abandoned items at the head. The last of them stays, until the receiver
// has acknowledged it.
bool SendFlow::skipAbandonedHead() {
    bool found = false;
    for (uint64_t number = headNumber_; number < nextNumber(); ++number) {
        // With 5, 6 and 7 given up and 8 alive, 5 and 6 are released and counted, while 7 stays as
        // the head with the forward number at 7.
        Item& next = item(number);
        if (!next.message) continue;
        // An item in flight ends the scan, so an empty chunk for the head is not repeated until it
        // is lost.
        if (next.flight || !isAbandoned(next)) break;
        if (found) {
            release(queue_.front());
            dropReleasedHead();
            account(0, 0, 1);
        }
        forwardNumber_ = std::max(forwardNumber_, number);
        found = true;
    }
    return found;
}

bool SendFlow::writeItem(PeerPacket& packet, uint64_t sequenceNumber, uint64_t previousInPacket) {
    Item& next = item(sequenceNumber);
    const bool abandoned = next.message->abandoned;
    // An abandoned item keeps its number but sends no data; options go only in this flow's first
    // chunk of a packet.
    const ByteView options = previousInPacket ? ByteView() : options_,
                   data = abandoned ? ByteView() : next.data;
    const char flagByte =
        char(next.flags | (options.empty() ? 0 : kHasOptions) | (abandoned ? kAbandonedFragment : 0));
    const ByteView flags(&flagByte, 1);

    const size_t roomBefore = packet.room();
    // After 8, number 9 needs only its flags and data; 11 after 9 must state its flow and number
    // again.
    const bool follows = previousInPacket && previousInPacket + 1 == sequenceNumber;
    const bool fits = follows ? packet.addChunk(ChunkType::kNextUserData, {flags, data})
                              : packet.addChunk(ChunkType::kUserData,
                                                {flags, Vlu(id_), Vlu(sequenceNumber),
                                                 Vlu(sequenceNumber - forwardNumber_), options, data});
    if (!fits) return false;

    Transmission& transmission = session_->transmission();
    next.flight = transmission.trackInFlight(*this, sequenceNumber,
                                             roomBefore - packet.room() - PeerPacket::kChunkHeaderSize);
    if (next.packetNumber == 0) next.firstSentAt = instance_.now();
    next.packetNumber = (*next.flight)->packetNumber;
    // Counts the full size even when an abandoned item sent nothing, because onLost() and
    // release() subtract the same.
    outstandingBytes_ += next.data.size();
    if (priority_ >= kHighPriority) transmission.markTimeCriticalSend(packet.header);
    return true;
}

void SendFlow::onLost(uint64_t sequenceNumber) {
    Item& lost = item(sequenceNumber);
    lost.flight.reset();
    outstandingBytes_ -= lost.data.size();
    // Sends nothing itself: the next writeChunks() looks from here and sends the item again or
    // gives it up.
    firstToSend_ = std::min(firstToSend_, sequenceNumber);
    schedule();
}

void SendFlow::onProbeTimer() {
    if (farWindow_ || refused_ || lingerTimer_.isRunning() || !session_->isOpen()) return;
    session_->queueChunk(ChunkType::kBufferProbe, Vlu(id_));
    probeInterval_ = std::max(std::min(lengthened(probeInterval_), kLongestProbeInterval),
                              session_->transmission().roundTrip().timeout());
    probeTimer_.schedule(probeInterval_);
}

// Acknowledgements

bool SendFlow::onAck(ChunkType type, WireReader& body, Acknowledged& acknowledged) {
    const uint64_t available = body.readVlu(), cumulative = body.readVlu();
    // After three items nextNumber() is 4, so a cumulative 3 is accepted and 4 is refused before
    // anything changes.
    if (body.failed() || cumulative >= nextNumber()) return false;
    options_.clear();
    // The limit is tested by division, so that the product cannot overflow: 4194303 is still
    // multiplied, while 4194304 would give 2^32 and becomes UINT32_MAX.
    farWindow_ = available > kLargestWindow / kKibibyte ? kLargestWindow : available * kKibibyte;
    if (farWindow_) probeTimer_.cancel();
    forwardNumber_ = std::max(forwardNumber_, cumulative);

    acknowledge(0, cumulative, acknowledged);
    if (type == ChunkType::kBitmapAck) acknowledgeBitmap(body.rest(), cumulative, acknowledged);
    // A malformed range gives false only at the end, since what was released before it must still
    // be accounted for.
    const bool sound = acknowledgeRanges(body, cumulative, acknowledged);
    dropReleasedHead();

    account(acknowledged.bytes, acknowledged.count, 0);
    checkReadyNotice();
    checkLingering();
    schedule();
    return sound;
}

// Pairs of how many are missing and how many have arrived, each less one. False for numbers that wrap.
bool SendFlow::acknowledgeRanges(WireReader& body, uint64_t cumulative, Acknowledged& acknowledged) {
    for (uint64_t low, high = cumulative;;) {
        // This undoes what writeAck() wrote: cumulative 4 with the pair 1 and 2 gives 7 to 9.
        const uint64_t missing = body.readVlu(), arrived = body.readVlu();
        if (body.failed()) return true;
        if (__builtin_add_overflow(high, missing, &low) || __builtin_add_overflow(low, 2u, &low) ||
            __builtin_add_overflow(low, arrived, &high)) {
            return false;
        }
        acknowledge(low, high, acknowledged);
    }
}

void SendFlow::acknowledgeBitmap(ByteView bitmap, uint64_t cumulative, Acknowledged& acknowledged) {
    for (size_t bit = 0; bit < 8 * bitmap.size(); ++bit) {
        // cumulative + 1 is known to be missing, so the bits start after it, lowest first:
        // cumulative 10 with a byte of 5 acknowledges 12 and 14.
        const uint64_t number = cumulative + 2 + bit;
        if (bitmap[bit / 8] >> bit % 8 & 1) acknowledge(number, number, acknowledged);
    }
}

void SendFlow::acknowledge(uint64_t low, uint64_t high, Acknowledged& acknowledged) {
    for (uint64_t number = std::max(low, headNumber_); number <= high && number < nextNumber(); ++number) {
        Item& arrived = item(number);
        if (!arrived.message) continue;
        acknowledged.bytes += arrived.data.size();
        acknowledged.count += 1;
        acknowledged.highestPacketNumber = std::max(acknowledged.highestPacketNumber, arrived.packetNumber);
        release(arrived);
    }
}

void SendFlow::release(Item& item) {
    if (item.flight) {
        session_->transmission().untrackInFlight(*item.flight);
        outstandingBytes_ -= item.data.size();
    }
    queuedBytes_ -= item.data.size();
    // The empty message marks the item as released; its place stays, as item() finds items by
    // position.
    item = {};
}

void SendFlow::dropReleasedHead() {
    for (; !queue_.empty() && !queue_.front().message; ++headNumber_) queue_.pop_front();
}

// Ending

void SendFlow::close() {
    if (!open_) return;
    open_ = false;
    if (!session_) {
        instance_.removePendingFlow(*this);
        dropCandidatesBut(nullptr);
    } else if (!session_->isOpen() || nextNumber() == 1) {
        session_->flows().removeSendFlow(id_);
        session_->releaseUser();
    } else {
        // An item that the forward number has passed may be acknowledged without ever being sent.
        const bool lastIsUnsent = !queue_.empty() && queue_.back().message &&
                                  queue_.back().packetNumber == 0 && nextNumber() - 1 > forwardNumber_;
        // The mark must go in a fragment still to be sent; if the last one has been sent, an empty
        // item takes a new number to carry it.
        if (!lastIsUnsent) queue_.push_back({std::make_shared<Message>(), {}, kAbandonedFragment});
        queue_.back().flags |= kFinalFragment;
        schedule();
    }
}

void SendFlow::reportClosed(uint64_t exceptionCode) {
    if (!open_) return;
    close();
    listener().onSendFlowClosed(*this, exceptionCode);
}

void SendFlow::onException(uint64_t code) {
    if (refused_) return;
    // Set before schedule(), as it lifts the window that could otherwise keep the forward number
    // from going out.
    refused_ = true;
    for (const Item& queued : queue_) {
        if (queued.message) queued.message->abandoned = true;
    }
    schedule();
    reportClosed(code);
}

void SendFlow::onSessionEnded() {
    // Before clear(), because nextNumber() counts the queue.
    headNumber_ = nextNumber();
    queue_.clear();
    queuedBytes_ = outstandingBytes_ = 0;
    probeTimer_.cancel();
    lingerTimer_.cancel();
    reportClosed(0);
}

void SendFlow::checkLingering() {
    // A further acknowledgement during the linger must not release the session a second time.
    if (open_ || !queue_.empty() || lingerTimer_.isRunning()) return;
    lingerTimer_.schedule(kSendLinger);
    session_->releaseUser();
}

}  // namespace peer
