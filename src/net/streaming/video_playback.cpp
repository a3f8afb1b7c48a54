#include "net/streaming/video_playback.h"

#include <algorithm>
#include <utility>

#include "foundation/clock.h"
#include "media/pipeline/container/track_distance.h"

namespace {

VideoFormat videoFormatOf(const MediaMessage& message) {
    return {message.payload[0]};
}

bool isCommand(const MediaMessage& message) {
    return videoFormatOf(message).frameType() == VideoFormat::kCommandFrame;
}

void obeyCommand(const MediaMessage& message, bool& isInSeekMode) {
    if (message.payload.size() > 1 && message.payload[1] <= 1) isInSeekMode = message.payload[1] == 0;
}

}  // namespace

bool VideoPlayback::isConfiguration(const MediaMessage& message) {
    return message.payload.size() > 1 && videoFormatOf(message).codec() == VideoCodec::kAvc &&
           !isCommand(message) && Mpeg4Packet(message.payload[1]) == Mpeg4Packet::kConfiguration;
}

void VideoPlayback::add(MediaMessage message) {
    if (message.payload.empty()) return;
    if (isCommand(message)) {
        obeyCommand(message, arrivesInSeekMode_);
    } else if (dropsUntilKeyFrame && !isConfiguration(message)) {
        if (videoFormatOf(message).frameType() != VideoFormat::kKeyFrame) return;
        dropsUntilKeyFrame = false;
    }
    queue_.push(std::move(message));
}

void VideoPlayback::restart() {
    while (!queue_.empty()) {
        if (const MediaMessage message = queue_.pop(); isConfiguration(message)) decode(message);
    }
    if (decoder_) decoder_->flushPictures();
    awaitsFirstPicture_ = isDrained_ = true;
    isInSeekMode_ = arrivesInSeekMode_ = false;
    shownFrom_.reset();
}

void VideoPlayback::skipTo(int32_t time) {
    size_t needless = 0;
    for (size_t i = 0; i < queue_.size() && queue_[i].timestamp - time <= 0; ++i) {
        if (videoFormatOf(queue_[i]).frameType() == VideoFormat::kKeyFrame && !isConfiguration(queue_[i]))
            needless = i;
    }
    // Else what follows could build on pictures from before the gap.
    if (needless && decoder_) decoder_->flushPictures();
    while (needless--) {
        const MediaMessage message = queue_.pop();
        if (isConfiguration(message) || isCommand(message)) decode(message);
    }
}

std::optional<int32_t> VideoPlayback::nextTime() const {
    const std::optional<int32_t> waiting = decoder_ ? decoder_->nextPictureTime() : std::nullopt;
    const std::optional<int32_t> kept = decoder_ ? decoder_->keptBackTime() : std::nullopt;
    if (waiting || kept || queue_.empty()) return waiting ? waiting : kept;
    return queue_.front().timestamp;
}

void VideoPlayback::advance(int32_t clock, bool isLast, SecurityContext* owner, int32_t early) {
    picturesDue_ = 0;
    while (decodeNext(picturesDue_ ? clock : clock + early, isLast)) continue;
    if (!picturesDue_) return;
    statistics.droppedFrames += picturesDue_ - 1;
    ++statistics.shownFrames;
    decoder_->showDecoded();
    source.show(decoder_, owner);
    showingTimes_.erase(showingTimes_.begin(), showingTimes_.end() - currentFps());
    showingTimes_.push_back(readMicroseconds());
}

// False: nothing more is to be done at this time.
bool VideoPlayback::decodeNext(int32_t clock, bool isLast) {
    const bool isWantedAtOnce = awaitsFirstPicture_ || isInSeekMode_;
    if (const std::optional<int32_t> time = decoder_ ? decoder_->nextPictureTime() : std::nullopt) {
        if (!isWantedAtOnce && *time - clock > 0) return false;
        decoder_->takePicture();
        notePicture(*time);
        return true;
    }
    if (queue_.empty() && isLast) {
        if (std::exchange(isDrained_, true)) return false;
        decoder_->drain();
        return true;
    }
    if (queue_.empty() || !isNextWanted(clock)) return bringForward(clock);
    // What is due is shown before the decoder goes on to pictures that nobody is to see.
    if (picturesDue_ && isCommand(queue_.front())) return false;
    decode(queue_.pop());
    return true;
}

// H.264 pictures come out late, so they go in early once the first one shows. Their end waits until the last
// one has had its time.
bool VideoPlayback::isNextWanted(int32_t clock) const {
    if (queue_.isDue(clock) || isInSeekMode_) return true;
    const MediaMessage& next = queue_.front();
    if (TrackDistance::isEndOfPictures(next)) return false;
    return awaitsFirstPicture_ ? isPaused
                               : videoFormatOf(next).codec() == VideoCodec::kAvc && !isCommand(next);
}

// Where pictures are rare, none may follow for long. Messages come by the time at which they are decoded, so
// a picture that is due has all its predecessors.
bool VideoPlayback::bringForward(int32_t clock) {
    const std::optional<int32_t> time = decoder_ ? decoder_->keptBackTime() : std::nullopt;
    if (!time || isInSeekMode_ || (!awaitsFirstPicture_ && *time - clock > 0)) return false;
    decoder_->bringForward();
    return decoder_->nextPictureTime().has_value();
}

void VideoPlayback::decode(const MediaMessage& message) {
    if (isCommand(message)) {
        obeyCommand(message, isInSeekMode_);
        if (isInSeekMode_) source.holdPicture();
        shownFrom_ = message.timestamp;
        return;
    }
    const VideoCodec codec = videoFormatOf(message).codec();
    statistics.codecId = int(codec);
    if (!decoder_ || !decoder_->handles(codec)) {
        std::shared_ptr<VideoDecoder> other = createVideoDecoder(codec);
        awaitsFirstPicture_ &=
            other != nullptr;  // else all of the stream would be run through in search of one
        if (!other) return;
        decoder_ = std::move(other);
        statistics.droppedFrames += std::exchange(picturesDue_, 0);
    }
    isDrained_ = false;
    decoder_->setDeblocking(source.deblocking());
    if (decoder_->decodeMessage(message)) notePicture(message.timestamp);
}

// A decoder gives pictures late: those from before the place where the film is to show nobody misses.
void VideoPlayback::notePicture(int32_t time) {
    if (isInSeekMode_) return;
    awaitsFirstPicture_ = false;
    const bool isHidden = shownFrom_ && time - *shownFrom_ <= 0;
    picturesDue_ = isHidden ? 1 : picturesDue_ + 1;
}

int VideoPlayback::currentFps() const {
    const uint64_t now = readMicroseconds();
    return int(
        std::ranges::count_if(showingTimes_, [=](uint64_t time) { return now - time < kTicksPerSecond; }));
}
