#include "net/streaming/stream_playback.h"

#include <utility>

#include "foundation/clock.h"
#include "player/core/player.h"
#include "player/movie/movie.h"

// How far ahead of the clock work must be done, for it to last until after the next frame.
int32_t StreamPlayback::lead() const {
    constexpr double kSlackMs = 200, kLongestPeriod = 2000;
    return int32_t(2 * std::min(player_.rootMovie->framePeriod, kLongestPeriod) + kSlackMs);
}

// Sound also lasts through a frame in which a large photo appears, if so much of the file is at hand.
int32_t StreamPlayback::soundLead() const {
    constexpr int32_t kLargePhotoMs = 300;
    return lead() + (isLive_ ? 0 : kLargePhotoMs);
}

// Frames show what is due. A picture that is due at the very moment of one would come with it or with the
// next by chance, and of a film that has the movie's own rate some pictures would never show.
int32_t StreamPlayback::earliness() const {
    constexpr double kLongest = 20;  // milliseconds, which nobody sees
    return isFilling_ || isPaused_ ? 0 : int32_t(std::min(player_.rootMovie->framePeriod / 2, kLongest));
}

// --- Filling

int32_t StreamPlayback::span() const {
    return newest_ ? std::max(*newest_ - clock_ - (isFlushing_ ? 0 : tracks_.ms()), 0) : 0;
}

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
           span() >= bufferTarget() + kEnoughExtraMs || isFlushing_ || isOverfull() || hasWaited();
}

bool StreamPlayback::hasWaited() const {
    return isLive_ && fillingSince_ && readMicroseconds() - fillingSince_ >= uint64_t(bufferTarget()) * 1000;
}

void StreamPlayback::setLive(bool isLive) {
    isLive_ = isLive;
    video.dropsUntilKeyFrame = isLive;
}

// Those who join a live stream first get its configurations, and these and silence may have any time.
static bool tellsLiveTime(const MediaMessage& message) {
    if (TrackDistance::isEndOfPictures(message)) return false;
    if (message.type == MediaMessage::kVideo)
        return !message.payload.empty() && !VideoPlayback::isConfiguration(message);
    return message.type != MediaMessage::kAudio ||
           (message.payload.size() > 1 && !TrackDistance::isSoundConfiguration(message));
}

// When somebody publishes anew, the time begins anew too. Sound and pictures may overtake each other, but
// each comes in order.
void StreamPlayback::followPublisher(const MediaMessage& message, Listener& listener) {
    constexpr int32_t kFarBack = 500;  // further than pictures that are sent in another order than they show
    std::optional<int32_t>& last = tracks_.last[message.type == MediaMessage::kVideo];
    if (last && message.timestamp - *last <= -kFarBack) {
        // Else the new sound would seem to be seconds late, and wait for as much.
        if (isUnbuffered()) listener.onLiveSound({.timestamp = message.timestamp, .payload = {}});
        while (!data_.empty()) listener.onDataDue(data_.pop());
        restart();
    }
    last = message.timestamp;
}

void StreamPlayback::noteTime(const MediaMessage& message) {
    const bool isMedia = !message.isData();
    const bool isEarliest = isMedia ? !hasMedia_ || message.timestamp - clock_ < 0 : !newest_;
    if ((!hasStarted_ || (isLive_ && isFilling_)) && isEarliest) clock_ = message.timestamp;
    if (isMedia && !fillingSince_) fillingSince_ = readMicroseconds();
    hasMedia_ |= isMedia;
    if (!newest_ || message.timestamp - *newest_ > 0) newest_ = message.timestamp;
}

void StreamPlayback::add(MediaMessage message, Listener& listener) {
    const bool isMedia = message.type == MediaMessage::kAudio || message.type == MediaMessage::kVideo;
    const bool isTimed = isLive_ ? tellsLiveTime(message) : tracks_.follow(message);
    if (isLive_ && isMedia && isTimed) followPublisher(message, listener);
    if (message.type == MediaMessage::kAudio) needsBuffer_ |= SoundPlayback::isAac(message);
    if (isUnbuffered() && message.type == MediaMessage::kAudio) {
        if (isTimed) noteTime(message);
        if (!isPaused_) listener.onLiveSound(message);
        return;
    }
    if (!isMedia && !message.isData()) return;
    if (isTimed) noteTime(message);

    if (message.isData()) {
        data_.push(std::move(message));
    } else if (message.type == MediaMessage::kVideo) {
        video.add(std::move(message));
    } else if (!video.arrivesInSeekMode()) {
        sound.add(std::move(message));
    }
}

// The buffer does not grow by it: scripts go by its length, and by when the end comes into it.
bool StreamPlayback::takeSoundEarly(const MediaMessage& message) {
    const bool isWanted = !isFilling_ && !video.arrivesInSeekMode() && !isOverfull();
    if (!isWanted || message.timestamp - clock_ > soundLead()) return false;
    sound.add(message);
    return true;
}

void StreamPlayback::restart() {
    video.restart();
    sound.restart();
    data_ = {};
    newest_.reset();
    tracks_ = {};
    isFilling_ = true;
    fillingSince_ = 0;
    hasStarted_ = hasMedia_ = isFlushing_ = isFlushTold_ = needsBuffer_ = false;
    video.dropsUntilKeyFrame = isLive_;
}

// --- Playing

bool StreamPlayback::hasRunDry() const {
    const bool wasBusy = readMicroseconds() - decodedAheadAt_ >= uint64_t(lead()) * 1000;
    return !isFilling_ && !isFlushing_ && !wasBusy && span() < bufferTarget() && sound.hasRunDry();
}

void StreamPlayback::runDry(Listener& listener) {
    sound.dropSamples();
    isFilling_ = true;
    fillingSince_ = hasMedia() ? readMicroseconds() : 0;
    if (isLive_ && !hasMedia()) {
        hasMedia_ = false;
        newest_.reset();
    }
    listener.onBufferStatus("NetStream.Buffer.Empty");
}

void StreamPlayback::setPaused(bool paused) {
    if (paused == isPaused_) return;
    advanceClock();
    isPaused_ = video.isPaused = paused;
    sound.setPaused(paused);
    if (isLive_ && !paused) restart();
}

// Time in which the player itself stood still does not count.
void StreamPlayback::advanceClock() {
    const uint64_t elapsedMs = (readMicroseconds() - clockReadAt_) / 1000;
    clockReadAt_ += elapsedMs * 1000;
    if (isFilling_ || isPaused_) return;
    const std::optional<int32_t> heard = sound.heardTime();
    clock_ += heard ? std::max(*heard - clock_, 0) : int32_t(std::min<uint64_t>(elapsedMs, uint64_t(lead())));
}

constexpr int32_t kToleratedMs = 200;  // that a live stream lies behind what its buffer needs

// Who publishes anew may go on with a later time. Nobody waits for it once what was before has been played.
void StreamPlayback::skipGap() {
    if (!isLive_ || isFilling_ || isPaused_) return;
    std::optional<int32_t> gap;
    for (const std::optional<int32_t> next : {video.nextTime(), sound.nextTime(clock_)})
        if (next) gap = std::min(gap.value_or(INT32_MAX), *next - clock_);
    if (gap && *gap > std::max(bufferTarget(), lead()) + kToleratedMs) clock_ += *gap;
}

// Messages come in bursts, so only what was never needed for a while is too much.
void StreamPlayback::catchUp() {
    constexpr uint64_t kWatchedFor = 2 * kTicksPerSecond;
    if (!isLive_ || isFilling_ || isPaused_ || isFlushing_) {
        leastSpan_.reset();
        return;
    }
    if (!leastSpan_) watchedSince_ = readMicroseconds();
    leastSpan_ = std::min(leastSpan_.value_or(INT32_MAX), span());
    if (readMicroseconds() - watchedSince_ < kWatchedFor) return;
    const int32_t excess = *std::exchange(leastSpan_, std::nullopt) - std::max(bufferTarget(), lead());
    if (excess <= kToleratedMs) return;
    clock_ += excess;
    video.skipTo(clock_);
    sound.skipTo(clock_);
}

void StreamPlayback::service(Listener& listener, SecurityContext* owner) {
    if (isUnbuffered()) {
        if (isPaused_) return;
        clock_ = newest_.value_or(clock_);
        fillingSince_ = 0;
        video.advance(clock_, isFlushing_, owner);
        while (!data_.empty()) listener.onDataDue(data_.pop());
        return;
    }
    advanceClock();
    skipGap();
    catchUp();
    listener.fillBuffer();
    if (hasRunDry()) runDry(listener);
    // The first picture shows before the buffer is full, and only the decoder can tell how full that is.
    if (isFilling_) video.advance(clock_, isFlushing_, owner);
    const bool hasBegun = isLive_ ? hasMedia_ : newest_.has_value();
    if (isFilling_ && (hasMessages() || (!hasStarted_ && hasBegun)) && isFull()) {
        isFilling_ = false;
        hasStarted_ = true;
        clockReadAt_ = readMicroseconds();  // the first picture may have taken long
        listener.onBufferStatus("NetStream.Buffer.Full");
    }
    if (!isFilling_ && isFlushing_ && !std::exchange(isFlushTold_, true)) {
        listener.onBufferStatus("NetStream.Buffer.Flush");
    }
    if (!isFilling_ && !isPaused_) sound.decodeAhead(clock_, soundLead(), owner);
    decodedAheadAt_ = readMicroseconds();
    video.advance(clock_, isFlushing_, owner, earliness());
    const bool hasOnlyData = isLive_ && !hasMedia();
    if (hasOnlyData && isFilling_ && !hasMedia_) clock_ = newest_.value_or(clock_);
    while (data_.isDue(clock_) || (hasOnlyData && !data_.empty())) listener.onDataDue(data_.pop());
    if (isFilling_ || isPaused_ || hasMessages()) return;
    listener.fillBuffer();
    if (!hasMessages()) runDry(listener);
}
