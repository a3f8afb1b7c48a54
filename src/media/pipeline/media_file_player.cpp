/*
 * Plays a media file from disk or from a download, with a thread of its own between the bytes and
 * the stream. The script thread supplies bytes, asks for seeks and calls deliverTo(); the other
 * thread opens the container, searches in it and fills `ring_`. `lock_` guards what both use and
 * is released while the container works, so counters tell the thread afterwards what has changed.
 * A player starts with openFile() or beginDownload(), and statuses are collected until deliverTo()
 * sends them.
 */
#include "media/pipeline/media_file_player.h"

#include <cassert>
#include <utility>

#include "foundation/file_system.h"
#include "foundation/platform_thread.h"
#include "foundation/strings/byte_text.h"
#include "foundation/strings/number_text.h"
#include "memory/plain_account.h"
#include "memory/script_thread.h"

namespace {

constexpr size_t kRingSize = 64, kRingBytes = 16 << 20;
constexpr std::chrono::milliseconds kPatience{250};  // a disk at work has answered by then

}  // namespace

MediaFilePlayer::MediaFilePlayer(Container::Options options) : options_(options) {}

// Its thread shares it, but ends with the owner's last pointer.
std::shared_ptr<MediaFilePlayer> MediaFilePlayer::make(Container::Options options) {
    // There are two separate counts. The thread shares `shared`, while the caller's pointer has
    // its own count, whose deleter calls end(). So a running thread does not keep the owner's last
    // pointer from ending the player.
    std::shared_ptr<MediaFilePlayer> shared(new MediaFilePlayer(options));
    MediaFilePlayer* const player = shared.get();
    return {player, [shared = std::move(shared)](MediaFilePlayer*) mutable {
                std::exchange(shared, nullptr)->end();
            }};
}

void MediaFilePlayer::end() {
    Lock lock(lock_);
    shutDown_ = true;
    wake_.notify_one();
    // A thread stuck in a slow read is not waited for any longer. It holds its own share of the
    // player and leaves when it sees `shutDown_`.
    news_.wait_for(lock, kPatience, [this] { return !hasThread_; });
}

// --- The bytes

void MediaFilePlayer::startThread(Open open) {
    const Lock lock(lock_);
    const bool opensFile = open != nullptr;
    // The lock is held until the flags below are set: threadMain() begins by taking it, so it
    // cannot clear them too early.
    std::thread thread = tryThread(PlainAccount::sharing(
        [self = shared_from_this(), open = std::move(open)] { self->threadMain(open); }));
    hasThread_ = thread.joinable();
    isOpening_ = hasThread_ && opensFile;
    hasThread_ ? thread.detach() : fail(kFailed);
}

void MediaFilePlayer::fail(Status status) {
    report(status);
    hasFailed_ = true;
}

void MediaFilePlayer::noteArrival() {
    const Lock lock(lock_);
    ++changes_;
    // Without a thread that lacks bytes there is nobody to wake. One that is just reading learns
    // of the arrival from `changes_`.
    if (std::exchange(lacksBytes_, false)) wake_.notify_one();
}

void MediaFilePlayer::openFile(Open open) {
    assert(script_thread::isCurrent());
    startThread(std::move(open));
    Lock lock(lock_);
    // A file that opens quickly is there when this returns; a slow one goes on opening behind it.
    news_.wait_for(lock, kPatience, [this] { return !isOpening_; });
}

void MediaFilePlayer::beginDownload(FileSystem& files, bool preferTempFile, uint64_t declaredLength) {
    assert(script_thread::isCurrent());
    constexpr uint64_t kMostInMemory = 1 << 30;
    const bool isLarge = declaredLength > kMostInMemory && declaredLength != MediaDataSource::kUnknownLength;
    // Where no temporary file can be made, the download is kept in memory after all.
    std::unique_ptr<PlatformFileStream> file(preferTempFile || isLarge ? files.createTempFile() : nullptr);
    if (file) {
        source_ = std::make_unique<MediaFileSource>(std::move(file));
    } else {
        source_ = std::make_unique<MediaMemorySource>();
    }
    source_->declareLength(declaredLength);
    startThread(nullptr);
}

bool MediaFilePlayer::addDownloaded(std::span<const uint8_t> data) {
    assert(script_thread::isCurrent());
    const bool isStored = source_->append(data);
    if (!isStored) {
        source_->finish();  // what is there still plays
        const Lock lock(lock_);
        // Only reports, unlike fail(), which would stop the thread from reading the rest.
        report(kFailed);
    }
    noteArrival();
    return isStored;
}

void MediaFilePlayer::endDownload() {
    assert(script_thread::isCurrent());
    if (!source_) {
        // No source means that the download never began.
        const Lock lock(lock_);
        return fail(kNotFound);
    }
    source_->finish();
    noteArrival();
}

uint64_t MediaFilePlayer::bytesLoaded() const {
    const Lock lock(lock_);
    return source_ ? source_->size() : 0;
}

uint64_t MediaFilePlayer::bytesTotal() const {
    const Lock lock(lock_);
    return source_ && source_->totalLength() != MediaDataSource::kUnknownLength ? source_->totalLength() : 0;
}

// --- The stream's side

void MediaFilePlayer::seek(int32_t timeMs) {
    assert(script_thread::isCurrent());
    const Lock lock(lock_);
    ring_.clear();
    ringBytes_ = 0;
    tracks_ = {};
    isAtNewPlace_ = isHeldBack_ = true;
    seekTime_ = timeMs;
    // A search or a read that runs right now sees the new count and drops its result, which
    // belongs to the old place. `changes_` keeps it from marking the player as lacking bytes.
    ++seeks_;
    ++changes_;
    lacksBytes_ = hasEnded_ = hasFinished_ = false;
    wake_.notify_one();
}

void MediaFilePlayer::deliverTo(Stream& stream) {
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
    if (tracks_.known()) stream.noteDistance(*tracks_.known());
    // While messages are held back, data at the front still goes out, but nothing behind the first
    // sound or picture.
    while (!ring_.empty() && (!isHeldBack_ || ring_.front().isData()) && stream.wantsMessages()) {
        ringBytes_ -= ring_.front().weight();
        stream.onMediaMessage(std::move(ring_.front()));
        ring_.pop_front();
    }
    for (MediaMessage& message : ring_) {
        if (message.type != MediaMessage::kAudio || message.payload.size() < 2) continue;
        if (!stream.takeSoundEarly(message)) break;
        ringBytes_ -= message.weight();
        // With one byte left it also fails the size test above, so it is not offered twice. Its
        // weight is taken off and added again because it shrinks in between.
        message.payload.resize(1);  // its format: it is silent when its time comes
        ringBytes_ += message.weight();
    }
    // Waking at half the ring lets the thread fill it in batches, not once for each message.
    if (ring_.size() < kRingSize / 2 && hasWork()) wake_.notify_one();

    if (hasEnded_ && ring_.empty() && !hasFinished_) {
        // The stop waits until the stream has played what it holds. Until then each call asks it
        // to flush, and `hasFinished_` keeps the stop from being reported again.
        hasFinished_ = stream.isEmpty();
        hasFinished_ ? report(kStop) : stream.flushBuffer();
    }
    hasFinished_ |= hasFailed_;
    for (int status = 0; status < kStatusCount; ++status) {
        // Statuses go out in the order of their numbers, not in that of their reports, and one
        // reported twice goes out once.
        if (!(statuses_ & 1 << status)) continue;
        const OwnedText details(status == kInvalidTime ? numberToString(validSeekTime_ / 1000.0) : nullptr);
        stream.sendStatus(kCodes[status], details ? details.get() : "");
    }
    statuses_ = 0;
}

bool MediaFilePlayer::isReading() const {
    const Lock lock(lock_);
    return isOpening_ || (hasWork() && (ring_.size() < kRingSize / 2 || isAtNewPlace_));
}

// --- The thread

bool MediaFilePlayer::hasWork() const {
    // At a new place the count may pass 64, since the other track may begin far behind; the limit
    // on bytes still holds.
    const bool hasRoom = (ring_.size() < kRingSize || isAtNewPlace_) && ringBytes_ < kRingBytes;
    return source_ && !hasFailed_ && !lacksBytes_ && !hasEnded_ && hasRoom;
}

void MediaFilePlayer::openSource(Lock& lock, const Open& open) {
    // Opening may take long, and the script thread needs the lock meanwhile. The file is there as
    // a whole, so its source is finished at once.
    lock.unlock();
    std::unique_ptr<PlatformFileStream> file = open();
    std::unique_ptr<MediaDataSource> source(file ? new MediaFileSource(std::move(file)) : nullptr);
    if (source) source->finish();
    lock.lock();
    source_ = std::move(source);
    if (!source_) fail(kNotFound);
    isOpening_ = false;
    news_.notify_one();
}

void MediaFilePlayer::threadMain(const Open& open) {
    Lock lock(lock_);
    if (open) openSource(lock, open);
    for (;;) {
        wake_.wait(lock, [this] { return shutDown_ || hasWork(); });
        if (shutDown_) break;
        // Taken before the lock is released. If bytes arrive during a read that falls short,
        // noteArrival() finds `lacksBytes_` still false and wakes nobody; the changed count then
        // makes the loop try again instead of sleeping.
        const uint32_t changes = changes_;
        const bool hadBytes = !container_ ? openContainer(lock)
                              : seekTime_ ? performSeek(lock)
                                          : produce(lock);
        lacksBytes_ = !hadBytes && changes == changes_;
    }
    hasThread_ = false;
    news_.notify_one();
}

bool MediaFilePlayer::openContainer(Lock& lock) {
    Container::Opening opening;
    lock.unlock();
    container_ = Container::open(*source_, options_, opening);
    lock.lock();
    if (opening == Container::Opening::kOpen) report(kStart);
    if (opening == Container::Opening::kUnknownFormat) fail(kNotFound);
    if (opening == Container::Opening::kBroken) fail(kBroken);
    if (opening == Container::Opening::kNothingToPlay) fail(kNoTrack);
    // After kNeedsData the container is opened anew when more has come.
    return opening != Container::Opening::kNeedsData;
}

bool MediaFilePlayer::performSeek(Lock& lock) {
    using enum Container::Seeking;
    const uint32_t seeks = seeks_;
    const int32_t time = *seekTime_;
    lock.unlock();
    const Container::Seeking result = container_->seek(time);
    lock.lock();
    // `seekTime_` stays set here, so the loop searches again: for the newer time, or further on
    // for the same one. Between two such steps the lock is free for a new seek.
    if (seeks != seeks_ || result == kUnfinished || result == kNeedsData) return result != kNeedsData;
    seekTime_.reset();
    if (result == kDone) report(kSeekNotify);
    if (result == kInvalidTime) {
        validSeekTime_ = container_->validSeekTime();
        // Needs its full name, since the plain one means the container's result here.
        report(Status::kInvalidTime);
    }
    return true;
}

bool MediaFilePlayer::produce(Lock& lock) {
    const uint32_t seeks = seeks_;
    MediaMessage message;
    lock.unlock();
    const Container::Reading result = container_->next(message);
    lock.lock();
    // The message was read at the old place, and seek() has already emptied the ring.
    if (seeks != seeks_) return true;
    hasEnded_ = result == Container::Reading::kEnded;
    if (result == Container::Reading::kMessage) {
        if (container_->isInOrder()) tracks_.widen(0);  // however late its sound begins
        tracks_.follow(message);
        ringBytes_ += message.weight();
        ring_.push_back(std::move(message));
        // The new place counts as reached once both tracks have come, the bytes are full or the
        // ring spans 3000 ms. Only a seek can set the flag again.
        isAtNewPlace_ &= !container_->isInOrder() && !tracks_.hasBoth() && ringBytes_ < kRingBytes &&
                         ring_.back().timestamp - ring_.front().timestamp < TrackDistance::kFurthestMs;
    }
    // Many encoders write sound at once, and its pictures later.
    const bool awaitsPictures = container_->hasPictures() && !tracks_.last[1];
    // When bytes run out, a film with pictures that has shown only sound so far stays held back;
    // one whose pictures have come is let go.
    isHeldBack_ &= isAtNewPlace_ && !hasEnded_ && (result == Container::Reading::kMessage || awaitsPictures);
    return result != Container::Reading::kNeedsData;
}
