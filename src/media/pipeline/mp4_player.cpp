/*
 * Reads a container on a thread of its own and hands the messages to a stream on the script
 * thread. Bytes enter through openFile() or the download calls, which set the source and start the
 * thread. Each turn of threadMain() opens the container, works on a waiting seek or reads one
 * message into the ring; pollStatus() moves the ring into the stream and sends the statuses
 * collected as bits. One lock guards what both sides share. The steps release it while they work,
 * so counters tell them what changed meanwhile. beginDownload() must precede addDownloaded(),
 * which needs the source.
 */
#include "media/pipeline/mp4_player.h"

#include <cassert>
#include <utility>

#include "foundation/file_system.h"
#include "foundation/platform_thread.h"
#include "foundation/strings/byte_text.h"
#include "foundation/strings/number_text.h"
#include "memory/plain_account.h"
#include "memory/script_thread.h"

namespace {

// Both limits are tested before a read, so the last message may overshoot the bytes: a ring
// holding 16,777,215 still takes one more, whatever its size.
constexpr size_t kRingSize = 64, kRingBytes = 16 << 20;

}  // namespace

Mp4Player::Mp4Player(Container::Options options) : options_(options) {}

Mp4Player::~Mp4Player() {
    {
        // Set under the lock, or the thread could test its condition, miss the change and the
        // notification, and then sleep for good.
        const Lock lock(lock_);
        shutDown_ = true;
    }
    wake_.notify_one();
    // The thread uses this object, so the members must outlive it. A step that is under way is
    // completed first.
    if (thread_.joinable()) thread_.join();
}

// --- The bytes

void Mp4Player::setSource(std::unique_ptr<Mp4DataSource> source) {
    assert(script_thread::isCurrent());
    const Lock lock(lock_);
    source_ = std::move(source);
    // The new thread first takes the lock that is held here, so it does no work before thread_ and
    // the source are both in place.
    thread_ = tryThread(PlainAccount::sharing([this] { threadMain(); }));
    if (!thread_.joinable()) fail(kFailed);
}

void Mp4Player::fail(Status status) {
    report(status);
    hasFailed_ = true;
}

void Mp4Player::noteArrival() {
    const Lock lock(lock_);
    // Counted even when the thread is not waiting for bytes: it may be in a step that is about to
    // find too few, and must then try again.
    ++changes_;
    if (std::exchange(lacksBytes_, false)) wake_.notify_one();
}

void Mp4Player::openFile(std::unique_ptr<PlatformFileStream> file) {
    assert(script_thread::isCurrent());
    if (file) setSource(std::make_unique<Mp4FileSource>(std::move(file)));
    endDownload();
}

void Mp4Player::beginDownload(FileSystem& files, bool preferTempFile, uint64_t declaredLength) {
    assert(script_thread::isCurrent());
    constexpr uint64_t kMostInMemory = 1 << 30;
    // Exactly 1 GiB still goes to memory, one byte more to a temporary file. An unknown length
    // does not count as large. Without a file, memory serves for any length.
    const bool isLarge = declaredLength > kMostInMemory && declaredLength != Mp4DataSource::kUnknownLength;
    std::unique_ptr<PlatformFileStream> file(preferTempFile || isLarge ? files.createTempFile() : nullptr);
    std::unique_ptr<Mp4DataSource> source;
    if (file) {
        source = std::make_unique<Mp4FileSource>(std::move(file));
    } else {
        source = std::make_unique<Mp4MemorySource>();
    }
    source->declareLength(declaredLength);
    setSource(std::move(source));
}

bool Mp4Player::addDownloaded(std::span<const uint8_t> data) {
    assert(script_thread::isCurrent());
    const bool isStored = source_->append(data);
    if (!isStored) {
        source_->finish();  // what is there still plays
        const Lock lock(lock_);
        // Only reported, not fail(): hasFailed_ would stop the thread, and what is stored could
        // not be read. The lock ends with this block because noteArrival() takes it again.
        report(kFailed);
    }
    noteArrival();
    return isStored;
}

void Mp4Player::endDownload() {
    assert(script_thread::isCurrent());
    if (!source_) {
        const Lock lock(lock_);
        // openFile() also gets here when it was given no file, since it then sets no source.
        return fail(kNotFound);
    }
    source_->finish();
    noteArrival();
}

uint64_t Mp4Player::bytesTotal() const {
    return source_ && source_->totalLength() != Mp4DataSource::kUnknownLength ? source_->totalLength() : 0;
}

// --- The stream's side

void Mp4Player::seek(int32_t timeMs) {
    assert(script_thread::isCurrent());
    const Lock lock(lock_);
    ring_.clear();
    ringBytes_ = 0;
    seekTime_ = timeMs;
    ++seeks_;
    ++changes_;
    // An end or a lack of bytes belonged to the old place. hasFailed_ stays, so a seek does not
    // revive a player that has failed.
    lacksBytes_ = hasEnded_ = hasFinished_ = false;
    wake_.notify_one();
}

void Mp4Player::pollStatus(Stream& stream) {
    assert(script_thread::isCurrent());
    static constexpr const char* kCodes[kStatusCount] = {"NetStream.Play.Start",
                                                         "NetStream.Play.StreamNotFound",
                                                         "NetStream.Play.Failed",
                                                         "NetStream.Seek.InvalidTime",
                                                         "NetStream.Seek.Notify",
                                                         "NetStream.Play.Stop",
                                                         "NetStream.Play.FileStructureInvalid",
                                                         "NetStream.Play.NoSupportedTrackFound"};
    const Lock lock(lock_);
    while (!ring_.empty() && stream.wantsMessages()) {
        ringBytes_ -= ring_.front().payload.size();
        stream.onMediaMessage(std::move(ring_.front()));
        ring_.pop_front();
    }
    // The thread is woken only below 32 messages, though it fills the ring up to 64, so it reads
    // in batches and does not wake for every message taken.
    if (ring_.size() < kRingSize / 2 && hasWork()) wake_.notify_one();

    if (hasEnded_ && ring_.empty() && !hasFinished_) {
        // The end of the file is not yet the end of playing: each poll flushes the stream until it
        // is empty, and only then is the stop reported, to be sent by the loop below.
        hasFinished_ = stream.isEmpty();
        hasFinished_ ? report(kStop) : stream.flushBuffer();
    }
    hasFinished_ |= hasFailed_;
    for (int status = 0; status < kStatusCount; ++status) {
        if (!(statuses_ & 1 << status)) continue;
        // Scripts get seconds: 2500 ms becomes 2.5. The other statuses carry no details.
        const OwnedText details(status == kInvalidTime ? numberToString(validSeekTime_ / 1000.0) : nullptr);
        stream.sendStatus(kCodes[status], details ? details.get() : "");
    }
    statuses_ = 0;
}

bool Mp4Player::isReading() const {
    const Lock lock(lock_);
    return hasWork() && ring_.size() < kRingSize / 2;
}

// --- The thread

bool Mp4Player::hasWork() const {
    const bool hasRoom = ring_.size() < kRingSize && ringBytes_ < kRingBytes;
    return source_ && !hasFailed_ && !lacksBytes_ && !hasEnded_ && hasRoom;
}

void Mp4Player::threadMain() {
    Lock lock(lock_);
    for (;;) {
        wake_.wait(lock, [this] { return shutDown_ || hasWork(); });
        if (shutDown_) return;
        const uint32_t changes = changes_;
        const bool hadBytes = !container_ ? openContainer(lock)
                              : seekTime_ ? performSeek(lock)
                                          : produce(lock);
        // If bytes or a seek came during the step, its finding is out of date, and the thread
        // tries again instead of sleeping. Both counters change under the lock, so nothing slips
        // in between.
        lacksBytes_ = !hadBytes && changes == changes_;
    }
}

bool Mp4Player::openContainer(Lock& lock) {
    Container::Opening opening;
    lock.unlock();
    container_ = Container::open(*source_, options_, opening);
    lock.lock();
    if (opening == Container::Opening::kOpen) report(kStart);
    if (opening == Container::Opening::kUnknownFormat) fail(kNotFound);
    if (opening == Container::Opening::kBroken) fail(kBroken);
    if (opening == Container::Opening::kNothingToPlay) fail(kNoTrack);
    return opening != Container::Opening::kNeedsData;
}

bool Mp4Player::performSeek(Lock& lock) {
    using enum Container::Seeking;
    const uint32_t seeks = seeks_;
    const int32_t time = *seekTime_;
    lock.unlock();
    const Container::Seeking result = container_->seek(time);
    lock.lock();
    // A newer seek leaves its own time in seekTime_, so resetting it here would lose that one. An
    // unfinished seek also keeps its time and goes on in the next turn, after a look at shutDown_.
    if (seeks != seeks_ || result == kUnfinished || result == kNeedsData) return result != kNeedsData;
    seekTime_.reset();
    if (result == kDone) report(kSeekNotify);
    if (result == kInvalidTime) {
        validSeekTime_ = container_->validSeekTime();
        report(Status::kInvalidTime);
    }
    return true;
}

bool Mp4Player::produce(Lock& lock) {
    const uint32_t seeks = seeks_;
    MediaMessage message;
    lock.unlock();
    const Container::Reading result = container_->next(message);
    lock.lock();
    // The message, or the end, comes from before the seek that has cleared the ring meanwhile, so
    // it is dropped.
    if (seeks != seeks_) return true;
    hasEnded_ = result == Container::Reading::kEnded;
    if (result == Container::Reading::kMessage) {
        ringBytes_ += message.payload.size();
        ring_.push_back(std::move(message));
    }
    return result != Container::Reading::kNeedsData;
}
