/*
 * Carries one RTMP connection from its opening to its farewell. The reading thread in run() opens
 * the road, shakes hands, queues "connect", starts the writing thread and then feeds the bytes
 * through the chunk reader into received_, where the script thread fetches them. What goes out
 * gathers in unsent_, answers_ and connectCommand_ until waitForBatch() hands it to the writing
 * thread. These queues stand under lock_, and mayRead_ and mayWrite_ wake the two threads. close()
 * lets the writer finish what is queued, while end() drops it and closes the road.
 */
#include "net/rtmp/rtmp_channel.h"

#include <algorithm>
#include <cassert>
#include <utility>

#include "foundation/clock.h"
#include "foundation/noise.h"
#include "foundation/platform_thread.h"
#include "memory/plain_account.h"
#include "memory/script_thread.h"
#include "net/amf/stream.h"

using namespace std::chrono_literals;

namespace {

// The weight of untaken messages at which the reading thread stops to wait. It is compared before
// a message is added, so the last one may go beyond it.
constexpr size_t kMostUndelivered = 16 << 20;

template <class... Values>
std::vector<uint8_t> numbers(Values... values) {
    BigEndianWriter payload;
    (payload.writeU32(uint32_t(values)), ...);
    return payload.bytes;
}

}  // namespace

// The head holds views, so the message must outlive it. A wrong marker or a failed read gives
// nothing.
std::optional<CommandHead> readCommandHead(const MediaMessage& message) {
    AmfDataReader reader(message.values());
    if (reader.readMarker() != Amf0Marker::kString) return std::nullopt;
    const std::string_view name = reader.readString();
    if (reader.readMarker() != Amf0Marker::kNumber) return std::nullopt;
    const double number = reader.readDouble();
    if (reader.failed()) return std::nullopt;
    return CommandHead{name, number, reader.readRest()};
}

// --- Beginning and end

std::shared_ptr<RtmpChannel> RtmpChannel::connect(Request request) {
    assert(script_thread::isCurrent());
    auto channel = std::make_shared<RtmpChannel>(std::move(request));
    // Not in the constructor: startThread() calls shared_from_this(), which needs a shared_ptr
    // that already owns the channel.
    channel->start();
    return channel;
}

RtmpChannel::RtmpChannel(Request request)
    : request_(std::move(request)), startTime_(Moment::now().timestamp()) {}

// It owns a share of the channel, so nobody need wait for it.
void RtmpChannel::startThread(void (RtmpChannel::*work)()) {
    // Counted before the thread exists, so that threadsStopped() cannot be true while one is about
    // to begin. If none could be started, the count is taken back and the channel ends.
    ++threads_;
    std::thread thread = tryThread(PlainAccount::sharing([self = shared_from_this(), work] {
        (self.get()->*work)();
        --self->threads_;
    }));
    if (thread.joinable()) return thread.detach();
    --threads_;
    end();
}

// Once "connect" is answered, the writer sends the rest and the channel ends later, by the server
// or by closeInTime(). Before that the queued messages could not go out at all, so it ends at
// once.
void RtmpChannel::close() {
    assert(script_thread::isCurrent());
    constexpr auto kLongestFarewell = 2s;
    std::unique_lock guard(lock_);
    isOpen_ = false;
    received_.clear();
    closesAt_ = Clock::now() + kLongestFarewell;
    if (isAnswered_ && road_) road_->handOver();  // a slow line takes longer than the farewell
    guard.unlock();
    // The reading thread may be waiting in receiveMessage() for room; it must get back to reading
    // to notice when the server hangs up.
    mayRead_.notify_all();
    isAnswered_ ? wakeWriter() : end();
}

void RtmpChannel::closeInTime() {
    assert(script_thread::isCurrent());
    std::unique_lock guard(lock_);
    const bool isLate = closesAt_ && Clock::now() > *closesAt_;
    // end() takes lock_ itself, and the mutex is not recursive.
    guard.unlock();
    if (isLate) end();
}

// May be called from any thread and more than once. The flags change under lock_, so a thread that
// has just tested its condition cannot fall asleep and miss the wake-up.
void RtmpChannel::end() {
    std::unique_lock guard(lock_);
    isOpen_ = false;
    hasEnded_ = true;
    guard.unlock();
    mayRead_.notify_all();
    mayWrite_.notify_all();
    hangUp();
}

void RtmpChannel::hangUp() {
    std::unique_lock guard(lock_);
    // The copy keeps the road alive while it is closed without the lock, even if another takes its
    // place meanwhile.
    const std::shared_ptr<Transport> road = road_;
    guard.unlock();
    if (road) road->close();
}

// --- The reading thread

void RtmpChannel::run() {
    if (openRoad() && shakeHands()) {
        submitConnectCommand();
        startThread(&RtmpChannel::runWriter);
        std::vector<uint8_t> buffer(64 << 10);
        // While the sink waits in receiveMessage(), nothing more is received here, and that is
        // what holds the server back.
        while (const size_t count = road_->receive(buffer)) {
            const bool isSound = chunks_.read(std::span(buffer).first(count), [this](MediaMessage message) {
                receiveMessage(std::move(message));
            });
            if (!isSound) break;
            acknowledge(count);
        }
    }
    end();
}

bool RtmpChannel::useRoad(std::shared_ptr<Transport> road) {
    const std::lock_guard guard(lock_);
    road_ = std::move(road);
    // An end() that came before the road was stored found nothing to close, so the caller has to
    // learn of it here.
    return !hasEnded_;
}

bool RtmpChannel::receiveAll(std::span<uint8_t> buffer) {
    while (!buffer.empty()) {
        const size_t count = road_->receive(buffer);
        if (!count) return false;
        buffer = buffer.subspan(count);
    }
    return true;
}

// Each side sends its version and a block of noise, and the other's block back.
bool RtmpChannel::shakeHands() {
    // The own block starts with eight zero bytes, left from the vector's initialization, and 1528
    // random ones follow. The version is checked before the rest is awaited, so a server of
    // another kind is dropped after one byte.
    constexpr uint8_t kVersion = 3;
    constexpr size_t kBlockSize = 1536, kZeros = 8;
    std::vector<uint8_t> own(1 + kBlockSize), theirs(1 + kBlockSize);
    own[0] = kVersion;
    if (!fillRandomSeed(&own[1 + kZeros], kBlockSize - kZeros) || !road_->send(own) ||
        !receiveAll(std::span(theirs).first(1)) || theirs[0] != kVersion)
        return false;
    const std::span block = std::span(theirs).subspan(1);
    // First their block comes and goes straight back; then the echo of ours is read over it, only
    // to get it out of the way of the first chunk.
    return receiveAll(block) && road_->send(block) && receiveAll(block);
}

void RtmpChannel::submitConnectCommand() {
    AmfDataWriter command;
    command.writeStringValue("connect");
    // receiveMessage() recognizes the answer by this same number.
    command.writeNumberValue(1);
    command.writeMarker(Amf0Marker::kObject);
    auto name = [&](const char* member) -> AmfDataWriter& {
        command.writeString(member);
        return command;
    };
    name("app").writeStringValue(request_.uri.application);
    name("tcUrl").writeStringValue(request_.uri.text);
    name("zkad").writeMarker(Amf0Marker::kBoolean);
    command.writeU8(discovered_.has_value());
    name("objectEncoding").writeNumberValue(request_.objectEncoding);
    if (discovered_) {
        name("zkadFields").writeMarker(Amf0Marker::kObject);
        for (const auto& [key, value] : discovered_->extras) name(key.c_str()).writeStringValue(value);
        command.endObject();
    }
    command.endObject();
    // zkadFields is a second object ahead of the arguments. AMF0 references count objects by
    // position, so each case needs arguments written for it.
    command.writeBytes(discovered_ ? request_.argumentsBehindTwo : request_.arguments);
    const std::lock_guard guard(lock_);
    // Nobody is woken: run() starts the writer only after this.
    connectCommand_ = MediaMessage{.type = MediaMessage::kCommand, .payload = std::move(command.bytes)};
}

std::optional<MediaMessage> RtmpChannel::takeConnectCommand() {
    const std::lock_guard guard(lock_);
    return std::exchange(connectCommand_, std::nullopt);
}

void RtmpChannel::acknowledge(size_t count) {
    bytesReceived_ += uint32_t(count);
    // Unsigned subtraction stays right when the count wraps: with 4294967000 acknowledged and 704
    // received since the wrap, the difference is 1000. A window of 0 means the server has set
    // none, and nothing is acknowledged.
    if (!window_ || bytesReceived_ - bytesAcknowledged_ < window_) return;
    bytesAcknowledged_ = bytesReceived_;
    answer(MediaMessage::kAcknowledgement, numbers(bytesReceived_));
}

void RtmpChannel::receiveMessage(MediaMessage message) {
    statistics.countMessage(MessageStatistics::kReceived, message);
    // Relies on the order of the enumeration: what lies outside this range goes to obey(), and
    // reaches the queue only if that answers true.
    const bool isForScripts = message.type >= MediaMessage::kAudio && message.type <= MediaMessage::kCommand;
    if (!isForScripts && !obey(message)) return;
    if (message.isCommand() && !isAnswered_) {
        const std::optional<CommandHead> head = readCommandHead(message);
        if (head && head->number == 1 && (head->name == "_result" || head->name == "_error")) {
            constexpr uint32_t kOurChunkSize = 4096;
            // Set before answer(), whose wake-up makes the writer test it again and release
            // unsent_. An "_error" counts as well, since it too is an answer.
            isAnswered_ = true;
            answer(MediaMessage::kChunkSize, numbers(kOurChunkSize));
        }
    }
    std::unique_lock guard(lock_);
    // Closing ends the wait too. Messages that come after it are dropped, but obey() still sees
    // the control messages among them.
    mayRead_.wait(guard, [this] { return !isOpen_ || receivedWeight_ < kMostUndelivered; });
    if (!isOpen_) return;
    receivedWeight_ += message.weight();
    received_.push_back(std::move(message));
}

bool RtmpChannel::isOverfull() const {
    const std::lock_guard guard(lock_);
    return receivedWeight_ >= kMostUndelivered;
}

// Of the messages between the two ends. True: it concerns a stream too.
bool RtmpChannel::obey(const MediaMessage& message) {
    // In run(), ChunkReader::obey() has already refused control messages too short for these
    // reads.
    BigEndianReader values(message.payload);
    if (message.type == MediaMessage::kWindowSize) window_ = values.readU32();
    if (message.type == MediaMessage::kBandwidth)
        answer(MediaMessage::kWindowSize, numbers(values.readU32()));
    if (message.type != MediaMessage::kStreamEvent) return false;
    const uint16_t event = values.readU16();
    if (event == MediaMessage::kPing) {
        BigEndianWriter pong;
        pong.writeU16(MediaMessage::kPingAnswer);
        pong.writeU32(values.readU32());
        answer(MediaMessage::kStreamEvent, std::move(pong.bytes));
    }
    return event == MediaMessage::kBegin || event == MediaMessage::kEnd || event == MediaMessage::kRecorded;
}

void RtmpChannel::answer(MediaMessage::Type type, std::vector<uint8_t> payload) {
    const std::lock_guard guard(lock_);
    // An answer not yet sent is replaced by a newer one of its type, so the map stays small
    // however often the server asks.
    answers_[type] = {.type = type, .payload = std::move(payload)};
    mayWrite_.notify_all();
}

void RtmpChannel::postStatus(const char* code) {
    const std::lock_guard guard(lock_);
    if (code) statuses_.emplace_back(code);
}

// --- The writing thread

void RtmpChannel::runWriter() {
    // Lives as long as the thread, because it remembers the chunk size announced to the server.
    ChunkWriter chunks;
    std::vector<MediaMessage> batch;
    while (waitForBatch(batch)) {
        std::vector<uint8_t> bytes;
        for (const MediaMessage& message : batch) {
            if (chunks.write(message, bytes)) statistics.countMessage(MessageStatistics::kSent, message);
        }
        if (!road_->send(bytes)) return end();
    }
    road_->endSending();  // the server hangs up when it has read all, and that ends the channel
}

bool RtmpChannel::Unsent::isStale() const {
    constexpr auto kLongestSoundWait = 2s;
    return message.type == MediaMessage::kAudio && Clock::now() - since > kLongestSoundWait;
}

// Waits for something to send. False: there will be nothing more.
bool RtmpChannel::waitForBatch(std::vector<MediaMessage>& batch) {
    constexpr size_t kBatchWeight = 8 << 10;  // little: what is taken can no longer be left out
    batch.clear();
    std::unique_lock guard(lock_);
    // unsent_ does not count before "connect" is answered, so until then only the command and the
    // answers can wake the writer.
    auto hasMore = [this] {
        return connectCommand_ || !answers_.empty() || (isAnswered_ && !unsent_.empty());
    };
    mayWrite_.wait(guard, [&] { return hasEnded_ || closesAt_ || hasMore(); });
    // When closing, batches go on until nothing is left; after end() the rest is abandoned.
    if (hasEnded_ || !hasMore()) return false;
    // Answers go first, so the new chunk size precedes the messages that were held back for the
    // server's answer.
    for (auto& [type, message] : answers_) batch.push_back(std::move(message));
    answers_.clear();
    if (connectCommand_) batch.push_back(std::move(*connectCommand_));
    connectCommand_.reset();
    // The weight is tested before each message, so even a huge one gets through alone. Of three
    // messages weighing 5000 each, two are taken: 5000 is below 8192, 10000 is not. Stale sound
    // counts too, but is only removed.
    for (size_t weight = 0; isAnswered_ && !unsent_.empty() && weight < kBatchWeight; unsent_.pop_front()) {
        Unsent& next = unsent_.front();
        // Must come before the message is moved away below.
        weight += next.message.weight();
        if (!next.isStale()) batch.push_back(std::move(next.message));
    }
    return true;
}

// --- For channels that write in their own way

std::deque<RtmpChannel::Unsent> RtmpChannel::takeUnsent() {
    const std::lock_guard guard(lock_);
    return isAnswered_ ? std::exchange(unsent_, {}) : std::deque<Unsent>();
}

void RtmpChannel::returnUnsent(std::deque<Unsent> left) {
    const std::lock_guard guard(lock_);
    // From the back, to keep the order: a, b returned to a queue holding c gives a, b, c. Each
    // keeps its `since`, so sound goes on ageing.
    for (; !left.empty(); left.pop_back()) unsent_.push_front(std::move(left.back()));
}

bool RtmpChannel::isLeaving() const {
    const std::lock_guard guard(lock_);
    return closesAt_.has_value();
}

// --- The script thread, and those that record

std::optional<MediaMessage> RtmpChannel::takeMessage() {
    assert(script_thread::isCurrent());
    const std::lock_guard guard(lock_);
    if (received_.empty()) return std::nullopt;
    MediaMessage message = std::move(received_.front());
    received_.pop_front();
    // Must take off just what receiveMessage() added, so a queued message may not change its
    // weight.
    receivedWeight_ -= message.weight();
    mayRead_.notify_all();
    return message;
}

std::vector<std::string> RtmpChannel::takeStatuses() {
    assert(script_thread::isCurrent());
    const std::lock_guard guard(lock_);
    return std::exchange(statuses_, {});
}

void RtmpChannel::sendMessage(MediaMessage message, int32_t startTime) {
    // From the player's clock to the time since the start: with a start of 5000, 5040 becomes 40,
    // and 4990 becomes 0 rather than negative.
    message.timestamp = std::max(elapsedMilliseconds(startTime, message.timestamp), 0);
    {
        const std::lock_guard guard(lock_);
        if (!isOpen_) return;
        unsent_.push_back({std::move(message), Clock::now()});
    }
    // Outside the lock, as an override may want to call takeUnsent(), which takes it.
    wakeWriter();
}

void RtmpChannel::sendMessage(MediaMessage::Type type, std::vector<uint8_t> payload, uint32_t streamId) {
    sendMessage({type, Moment::now().timestamp(), streamId, std::move(payload)}, startTime_);
}

// Counts only what is still queued; pictures the writer has taken are no longer among them.
size_t RtmpChannel::unsentVideos(uint32_t streamId) const {
    const std::lock_guard guard(lock_);
    return size_t(std::ranges::count_if(unsent_, [=](const Unsent& each) {
        return each.message.type == MediaMessage::kVideo && each.message.streamId == streamId;
    }));
}
