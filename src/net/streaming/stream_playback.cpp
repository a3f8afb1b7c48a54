#include "net/streaming/stream_playback.h"

#include <utility>

#include "foundation/clock.h"
#include "player/core/player.h"
#include "player/movie/movie_thread.h"

// How far ahead of the clock work must be done, for it to last until after the next frame.
int32_t StreamPlayback::lead() const {
    constexpr double kSlackMs = 200, kLongestPeriod = 2000;
    return int32_t(2 * std::min(player_.rootMovie->framePeriod, kLongestPeriod) + kSlackMs);
}

// --- Filling

bool StreamPlayback::isOverfull() const {
    constexpr size_t kMostBytes = 64 << 20;
    return video.bytes() + sound.bytes() + data_.bytes() >= kMostBytes;
}

bool StreamPlayback::wantsMessages() const {
    constexpr int32_t kMostExtraMs = 10000;
    if (isOverfull() || span() >= bufferTarget() + kMostExtraMs) return false;
    return span() <= bufferTarget() || span() < lead() || !video.hasFramesToStart();
}

bool StreamPlayback::isFull() const {
    constexpr int32_t kEnoughExtraMs = 3000;
    return (span() >= bufferTarget() && video.hasFramesToStart()) ||
           span() >= bufferTarget() + kEnoughExtraMs || isFlushing_ || isOverfull();
}

void StreamPlayback::add(MediaMessage message) {
    const bool isMedia = message.type == MediaMessage::kAudio || message.type == MediaMessage::kVideo;
    if (!isMedia && !message.isData()) return;
    const bool isEarliest = isMedia ? !hasMedia_ || message.timestamp - clock_ < 0 : !newest_;
    if (!hasStarted_ && isEarliest) clock_ = message.timestamp;
    hasMedia_ |= isMedia;
    if (!newest_ || message.timestamp - *newest_ > 0) newest_ = message.timestamp;

    if (message.isData()) {
        data_.push(std::move(message));
    } else if (message.type == MediaMessage::kVideo) {
        video.add(std::move(message));
    } else if (!video.arrivesInSeekMode()) {
        sound.add(std::move(message));
    }
}

void StreamPlayback::restart() {
    video.restart();
    sound.restart();
    data_ = {};
    newest_.reset();
    isFilling_ = true;
    hasStarted_ = hasMedia_ = isFlushing_ = isFlushTold_ = false;
}

// --- Playing

void StreamPlayback::setPaused(bool paused) {
    if (paused == isPaused_) return;
    advanceClock();
    isPaused_ = paused;
    sound.setPaused(paused);
}

// Time in which the player itself stood still does not count.
void StreamPlayback::advanceClock() {
    const uint64_t elapsedMs = (readMicroseconds() - clockReadAt_) / 1000;
    clockReadAt_ += elapsedMs * 1000;
    if (isFilling_ || isPaused_) return;
    const std::optional<int32_t> heard = sound.heardTime();
    clock_ += heard ? std::max(*heard - clock_, 0) : int32_t(std::min<uint64_t>(elapsedMs, uint64_t(lead())));
}

void StreamPlayback::service(Listener& listener, SecurityContext* owner) {
    advanceClock();
    listener.fillBuffer();
    // The first picture shows before the buffer is full, and only the decoder can tell how full that is.
    if (isFilling_) video.advance(clock_, isFlushing_, owner);
    if (isFilling_ && (hasMessages() || (!hasStarted_ && newest_)) && isFull()) {
        isFilling_ = false;
        hasStarted_ = true;
        clockReadAt_ = readMicroseconds();  // the first picture may have taken long
        listener.onBufferStatus("NetStream.Buffer.Full");
    }
    if (!isFilling_ && isFlushing_ && !std::exchange(isFlushTold_, true)) {
        listener.onBufferStatus("NetStream.Buffer.Flush");
    }
    if (!isFilling_ && !isPaused_) sound.decodeAhead(clock_, lead(), owner);
    video.advance(clock_, isFlushing_, owner);
    while (data_.isDue(clock_)) listener.onDataDue(data_.pop());
    if (isFilling_ || isPaused_ || hasMessages()) return;
    listener.fillBuffer();
    if (!hasMessages()) {
        isFilling_ = true;
        sound.dropSamples();
        listener.onBufferStatus("NetStream.Buffer.Empty");
    }
}
