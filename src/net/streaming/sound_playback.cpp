/*
 * Turns queued sound messages into samples for a mixer channel and tells the time from what that
 * channel has played. add() queues messages; decodeAhead() pops those that are due, and play()
 * decodes them into blocks, which Feed hands to the mixer. framesGiven_ counts what goes in and
 * framesTaken what the mixer took, while marks_ ties frame numbers to timestamps, so that
 * heardTime() can turn a frame back into a time. Samples is shared with the feed and needs the
 * player's sound lock.
 */
#include "net/streaming/sound_playback.h"

#include <algorithm>
#include <cassert>
#include <mutex>

#include "foundation/player_globals.h"
#include "media/pipeline/container/track_distance.h"
#include "media/sound/mixer/mixer.h"
#include "media/sound/mixer/voice_rate.h"
#include "media/video/video_format.h"
#include "memory/script_thread.h"
#include "player/core/player.h"
#include "player/movie/movie.h"

namespace {

constexpr int32_t kBlockFrames = 1024;  // a pause lets the mixer finish its block
// In milliseconds. While sound is playing, a message that starts up to this much late is joined on
// without silence.
constexpr int32_t kLongestClosedGap = 100;

SoundFormat soundFormatOf(const MediaMessage& message) {
    return {message.payload[0]};
}

// Builds a format byte: the codec in the high four bits, then two bits of rate, one of sample size
// and one of channels. A rate shift of 1 with mono one-byte samples gives 2 << 2 = 8 in the low
// four.
SoundFormat decodedFormat(SoundFormat format) {
    format = mixedFormat(format);
    return {uint8_t(SoundFormat::kRawLittleEndian << 4 | (3 - format.rateShift()) << 2 |
                    (format.sampleBytes() - 1) << 1 | (format.channels() - 1))};
}

}  // namespace

// Under the sound lock.
struct SoundPlayback::Samples {
    std::deque<std::vector<uint8_t>> blocks;
    // Counted when a block is handed over, which may be before it is heard.
    int64_t framesTaken = 0;
    bool isPaused = false;
};

class SoundPlayback::Feed final : public StreamFeed {
  public:
    Feed(std::shared_ptr<Samples> samples, SoundFormat format)
        : samples_(std::move(samples)), format_(format) {}

    Result next(Block* block) override {
        // No lock is taken here, so the caller has to hold it. A pause looks like starvation, and
        // the blocks stay where they are.
        if (samples_->isPaused || samples_->blocks.empty()) return kStarved;
        // The block given out only points to these bytes, so they are kept until the next call.
        current_ = std::move(samples_->blocks.front());
        samples_->blocks.pop_front();
        *block = {.data = current_, .frames = int32_t(current_.size()) / format_.frameBytes()};
        samples_->framesTaken += block->frames;
        return kBlock;
    }

  private:
    const std::shared_ptr<Samples> samples_;
    const SoundFormat format_;
    std::vector<uint8_t> current_;
};

// --- Decoding

bool SoundPlayback::isAac(const MediaMessage& message) {
    return !message.payload.empty() && soundFormatOf(message).codec() == SoundFormat::kAac;
}

void SoundPlayback::add(MediaMessage message) {
    assert(script_thread::isCurrent());
    // So whatever is queued has a format byte and something after it, which soundFormatOf() and
    // begin() rely on.
    if (message.payload.size() < 2) return;  // silence
    codecId = soundFormatOf(message).codec();
    queue_.push(std::move(message));
}

void SoundPlayback::restart() {
    while (!queue_.empty()) {
        // Configurations still go to their decoder, as the sound that follows may depend on them.
        if (const MediaMessage message = queue_.pop(); TrackDistance::isSoundConfiguration(message))
            begin(message);
    }
    // AAC keeps its configuration; the others would only bring along the end of the old sound.
    std::erase_if(decoders_, [](const auto& each) { return each.first != SoundFormat::kAac; });
    for (const auto& [codec, decoder] : decoders_) {
        if (decoder) decoder->begin({}, true);
    }
    dropSamples();
}

void SoundPlayback::skipTo(int32_t time) {
    // Unlike restart(), this leaves messages that are not yet due in the queue and does not reset
    // the decoders.
    while (queue_.isDue(time)) {
        if (const MediaMessage message = queue_.pop(); TrackDistance::isSoundConfiguration(message))
            begin(message);
    }
    dropSamples();
}

AudioDecoder* SoundPlayback::begin(const MediaMessage& message) {
    const SoundFormat format = soundFormatOf(message);
    std::unique_ptr<AudioDecoder>& decoder = decoders_[format.codec()];
    // If none can be made the slot stays null: play() gives up this message, and the next one of
    // the codec tries again.
    if (!decoder) decoder = createMixedDecoder(format);
    if (decoder) decoder->begin({.format = format, .data = std::span(message.payload).subspan(1)}, false);
    return decoder.get();
}

void SoundPlayback::decodeAhead(int32_t clock, int32_t leadMs, SecurityContext* owner) {
    assert(script_thread::isCurrent());
    // Timestamps alone would let a file have all of its sound decoded at once.
    auto hasEnough = [&] { return framesWaiting() * 1000 > int64_t(2) * leadMs * format_.rate(); };
    // Enough is twice the lead: with 500 ms at 44100 Hz, decoding stops once more than 44100
    // frames wait.
    while (queue_.isDue(clock + leadMs) && !hasEnough()) {
        // play() drops the old samples when the format changes, so a message in another format
        // waits until they have been played.
        if (isSounding(clock) && decodedFormat(soundFormatOf(queue_.front())) != format_) break;
        play(queue_.pop(), clock);
    }
    // A channel without an origin is no longer ours to use; the samples left over go to a new one.
    if (channel_ && !channel_->origin) channel_.reset();
    if (samples_ && !channel_) startChannel(owner);
}

bool SoundPlayback::hasRunDry() const {
    if (queue_.empty() || isPaused_ || !samples_ || !channel_) return false;
    const std::lock_guard guard(player_.globals->soundLock);
    // framesWaiting() takes the sound lock again, so that lock has to be recursive. A longer gap
    // before the next message is silence that belongs to the stream.
    return channel_->starved && !framesWaiting() && queue_.front().timestamp - endTime() <= kLongestClosedGap;
}

std::optional<int32_t> SoundPlayback::nextTime(int32_t clock) const {
    if (isSounding(clock)) return clock;
    return queue_.empty() ? std::nullopt : std::optional(queue_.front().timestamp);
}

void SoundPlayback::play(const MediaMessage& message, int32_t clock) {
    AudioDecoder* const decoder = begin(message);
    if (!decoder) return;
    const SoundFormat format = decodedFormat(soundFormatOf(message));
    if (format != format_) dropSamples();
    format_ = format;

    // With the clock at 1000 and sound until 1200, a message at 1250 is joined on directly. One at
    // 1400 leaves a gap of 200 ms, at 44100 Hz 8820 frames of silence: eight full blocks and one
    // of 628.
    const int32_t end = samples_ && endTime() - clock > 0 ? endTime() : clock, gap = message.timestamp - end;
    if (gap > (isSounding(clock) ? kLongestClosedGap : 0)) {
        mark(end);
        const uint8_t silence = format.sampleBytes() == 1 ? 128 : 0;
        for (int64_t left = int64_t(gap) * format.rate() / 1000; left > 0; left -= kBlockFrames) {
            give(std::vector(size_t(std::min<int64_t>(left, kBlockFrames) * format.frameBytes()), silence));
        }
    }
    mark(message.timestamp);
    // A short block ends the message: 2500 frames come as 1024, 1024 and 452. After exactly 2048,
    // one more call returns 0 and nothing is added.
    for (int32_t frames = kBlockFrames; frames == kBlockFrames;) {
        std::vector<uint8_t> block(size_t(kBlockFrames * format.frameBytes()));
        frames = decoder->decode(block.data(), kBlockFrames);
        block.resize(size_t(frames * format.frameBytes()));
        if (frames) give(std::move(block));
    }
}

void SoundPlayback::mark(int32_t timestamp) {
    // A message that gave no frames leaves its mark at the same frame; the newer one replaces it.
    if (!marks_.empty() && marks_.back().frame == framesGiven_) marks_.pop_back();
    marks_.push_back({framesGiven_, timestamp});
}

void SoundPlayback::give(std::vector<uint8_t> samples) {
    const std::lock_guard guard(player_.globals->soundLock);
    if (!samples_) samples_ = std::make_shared<Samples>(Samples{.blocks = {}, .isPaused = isPaused_});
    framesGiven_ += int64_t(samples.size()) / format_.frameBytes();
    samples_->blocks.push_back(std::move(samples));
}

// --- The channel

// When the mixer has no room the sound is lost, and the pictures go on by the player's clock.
void SoundPlayback::startChannel(SecurityContext* owner) {
    auto channel = std::make_shared<SoundChannel>();
    channel->origin = std::make_unique<SoundOrigin>(*player_.rootMovie, nullptr);
    channel->origin->securityContext = owner;
    channel->origin->followsClips = false;
    channel->transform = transform_;
    channel->sound.format = format_;
    channel->streamFeed = std::make_unique<Feed>(samples_, format_);
    channel->movieVersion = movieVersion_;
    // A new channel counts what it has heard from 0. If 4096 frames were taken before it and it
    // has heard 100, heardTime() looks for frame 4196. Read before the start, as the feed then
    // moves framesTaken on.
    framesBeforeChannel_ = samples_->framesTaken;
    if (SoundMixer::of(*player_.globals).startChannel(channel)) {
        channel_ = std::move(channel);
    } else {
        dropSamples();
    }
}

void SoundPlayback::dropSamples() {
    if (channel_ && channel_->origin) {
        SoundMixer::of(*player_.globals).stopChannels([&](const auto& each) {
            return &each == channel_.get();
        });
    }
    channel_.reset();
    samples_.reset();
    marks_.clear();
    // The next Samples begin with framesTaken at 0, so both counts have to start together or
    // framesWaiting() would be wrong.
    framesGiven_ = 0;
}

void SoundPlayback::setPaused(bool paused) {
    const std::lock_guard guard(player_.globals->soundLock);
    // Kept here as well, for samples that give() makes later.
    isPaused_ = paused;
    if (samples_) samples_->isPaused = paused;
}

void SoundPlayback::setTransform(const SoundTransformRecord& transform) {
    const std::lock_guard guard(player_.globals->soundLock);
    transform_ = transform;
    if (channel_) channel_->transform = transform;
}

// --- The time

int64_t SoundPlayback::framesWaiting() const {
    const std::lock_guard guard(player_.globals->soundLock);
    return samples_ ? framesGiven_ - samples_->framesTaken : 0;
}

int32_t SoundPlayback::timeOf(int64_t frame, const Mark& mark) const {
    // At 44100 Hz, 22050 frames after a mark at 500 ms is 1000 ms.
    return mark.timestamp + int32_t((frame - mark.frame) * 1000 / format_.rate());
}

std::optional<int32_t> SoundPlayback::heardTime() {
    assert(script_thread::isCurrent());
    const std::lock_guard guard(player_.globals->soundLock);
    if (!channel_ || !channel_->origin || channel_->starved) return std::nullopt;
    // Marks already passed are dropped until the first is the latest at or before this frame. One
    // always stays, since endTime() needs it.
    const int64_t heard = framesBeforeChannel_ + channel_->heardSamples();
    while (marks_.size() > 1 && marks_[1].frame <= heard) marks_.pop_front();
    return timeOf(heard, marks_.front());
}
