/*
 * Plays the sound blocks in a timeline's frames and keeps the timeline in step with them.
 * `takeHead` must come first; the next `takeBlock` then makes a feed, which waits in
 * `waitingFeed_` until enough of the movie is there and moves into a channel. From then on the
 * mixer pulls blocks out of the feed, so what the channel shares is read under the sound lock.
 * `followStreamSound` compares the frame that is heard with the current one and holds or advances
 * the timeline.
 */
#include "media/sound/mixer/stream_sound.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "display/action_queue.h"
#include "display/display_list.h"
#include "foundation/player_globals.h"
#include "media/sound/mixer/mixer.h"
#include "media/sound/mixer/timeline_sound.h"
#include "media/sound/mixer/voice_rate.h"
#include "player/calls/api.h"
#include "player/core/lifetime.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "player/movie/tags.h"

namespace {

// Reads the blocks out of a timeline's tags, as far as they have arrived.
class TimelineFeed final : public StreamFeed {
  public:
    TimelineFeed(const Timeline& timeline, const SoundStreamHead& head, std::span<const uint8_t> first)
        : bytes_(timeline.bytes),
          head_(head),
          first_(first),
          tags_(timeline.firstTag()),
          framesLeft_(timeline.frameCount - timeline.currentFrame) {
        // The first block lies in the timeline's own bytes, so reading goes on right behind it.
        tags_.position = uint32_t(first.data() + first.size() - tags_.data);
    }

    // It has met the end of what has arrived, and gives nothing before it is told to.
    bool isWaiting() const { return isWaiting_; }
    int32_t framesLeft() const { return framesLeft_; }
    void goOn() { isWaiting_ = false; }

    Result next(Block* block) override {
        if (isWaiting_) return kStarved;
        if (first_) return read(*std::exchange(first_, std::nullopt), block);
        while (framesLeft_ > 0) {
            const int code = tags_.readTagHeader(bytes_->size());
            isWaiting_ = code == TagReader::kIncomplete;
            if (isWaiting_) return kStarved;
            if (code <= kTagEnd || code == kTagSoundStreamHead1 || code == kTagSoundStreamHead2) break;
            const TagReader body = tags_.tagBody();
            // Moves past the tag before its body is used, so the next call begins at the following
            // one.
            tags_.position = tags_.tagEnd;
            if (code == kTagSoundStreamBlock) return read({body.here(), body.remaining()}, block);
            if (code != kTagShowFrame) continue;
            --framesLeft_;
            // A frame without a block yields silence of a block's length, or everything behind it
            // would be heard too early.
            if (std::exchange(frameHasBlock_, false)) continue;
            *block = {.data = {}, .frames = head_.sampleCount, .silent = true};
            return kBlock;
        }
        return kEnded;
    }

  private:
    Result read(std::span<const uint8_t> data, Block* block) {
        const SoundFormat format{head_.format};
        frameHasBlock_ = true;
        *block = {.data = data, .frames = head_.sampleCount};
        if (format.isNellymoser()) {
            // The length comes from the size of the packet, not from the head.
            block->frames =
                mixedFrames(format, SoundBufferInfo::packet(format, int32_t(data.size())).sampleCount);
        } else if (format.codec() == SoundFormat::kMp3) {
            TagReader fields(data.data(), 0, uint32_t(data.size()));
            // MP3 data begins with two 16-bit fields, a sample count and a seek, which are not for
            // the decoder. A count of 0 with a seek of -300 stands for 300 silent frames.
            block->frames = fields.readU16();
            const int32_t seek = fields.readI16();
            block->data = data.last(fields.remaining());
            block->silent = !block->frames && seek < 0;
            if (block->silent) block->frames = -seek;
        }
        return kBlock;
    }

    const std::shared_ptr<MovieBytes> bytes_;
    const SoundStreamHead head_;
    std::optional<std::span<const uint8_t>> first_;
    TagReader tags_;
    int32_t framesLeft_;
    bool frameHasBlock_ = false, isWaiting_ = false;
};

}  // namespace

StreamSound::~StreamSound() {
    // A channel that was released no longer holds the timeline, so the mixer has to hear that it
    // goes.
    if (isReleased_ && mayBePlaying_ && !timeline_.player->lifetime.onlyFinalizersLeft)
        SoundMixer::of(*timeline_.player->globals).ownerCollected(timeline_);
}

// Every way back in a timeline leads past its head. A channel that still plays then has come to its end, too:
// it is left to finish, so that a loop loses nothing.
void StreamSound::takeHead(const SoundStreamHead& head) {
    head_ = head;
    head_->format = mixedFormat({head.format}).word;
    // From here on the count is at the mixer's rate, as are the channel's sample counts that it is
    // compared with.
    head_->sampleCount = uint16_t(std::min(mixedFrames({head.format}, head.sampleCount), UINT16_MAX));
    waitingFeed_.reset();
    // Only the reference goes. `mayBePlaying_` stays set, so `stop` still reaches the old channel.
    channel_.reset();
}

void StreamSound::takeBlock(std::span<const uint8_t> block) {
    // True when a timeline that was stopped at frame 12 now stands still at frame 11.
    const bool isBackByOne =
        !(timeline_.state & Timeline::kPlaying) && timeline_.currentFrame == stoppedAt_ - 1;
    if (isBackByOne) return waitingFeed_.reset();
    if (!head_ || (waitingFeed_ && firstFrame_ == timeline_.currentFrame)) return;
    if (channel_) {
        const std::lock_guard guard(timeline_.player->globals->soundLock);
        // Only a channel that was stopped before its end is replaced by a new one from this frame.
        if (!channel_->stopped || channel_->completed) return;  // it has played this one
    }
    channel_.reset();
    waitingFeed_ = std::make_unique<TimelineFeed>(timeline_, *head_, block);
    firstFrame_ = timeline_.currentFrame;
    startWhenBuffered();
}

// Only the movie's main timeline waits for data. At 40 ms a frame and a buffer time of 5 seconds,
// 125 frames must have arrived beyond `fromFrame`.
bool StreamSound::isBuffered(int32_t fromFrame) const {
    const Movie& movie = *timeline_.movie;
    if (&movie != &timeline_ || movie.hasEnded()) return true;
    if (movie.framesLoaded() >= movie.frameCount) return true;
    return (movie.framesLoaded() - fromFrame) * movie.framePeriod >=
           timeline_.player->playback.soundBufferTime * 1000.0;
}

bool StreamSound::isWaiting() const {
    const Timeline::Playhead at = timeline_.playhead();
    return waitingFeed_ && (timeline_.state & Timeline::kPlaying) && at.frame == firstFrame_ &&
           at.awaitedFrame < 0;
}

void StreamSound::startWhenBuffered() {
    if (!isWaiting() || !isBuffered(firstFrame_)) return;
    const auto channel = std::make_shared<SoundChannel>();
    channel->origin = std::make_unique<SoundOrigin>(timeline_, nullptr);
    if (isReleased_) channel->origin->releaseTimelines();
    channel->sound.format = {head_->format};
    channel->sound.seekSamples = head_->latency;
    // The feed moves out here, so if the mixer refuses the channel, it is not tried again for this
    // block.
    channel->streamFeed = std::move(waitingFeed_);
    channel->movieVersion = getMovieVersion(timeline_.movie);
    if (!SoundMixer::of(*timeline_.player->globals).startChannel(channel)) return;
    channel_ = channel;
    excess_ = {};
    mayBePlaying_ = true;
}

void StreamSound::stop() {
    stoppedAt_ = timeline_.currentFrame;
    const bool isOnlySilenced = timeline_.state & Timeline::kPlaying;
    // While the timeline plays on, a waiting sound is given up. When the timeline itself has
    // stopped, it stays and can start once that plays again.
    if (isOnlySilenced) waitingFeed_.reset();
    if (!std::exchange(mayBePlaying_, false)) return;
    // Goes by owner instead of by `channel_`, which also catches a channel that an earlier head
    // left to finish.
    SoundMixer::of(*timeline_.player->globals).stopChannels([&](const SoundChannel& channel) {
        return channel.streamFeed && channel.origin->owner == &timeline_;
    });
    // The script of its first frame may stop it before any of it is heard.
    if (!isOnlySilenced && channel_ && channel_->blocksBefore < 0)
        waitingFeed_ = std::move(channel_->streamFeed);
    channel_.reset();
}

void StreamSound::releaseTimeline() {
    isReleased_ = true;
    if (mayBePlaying_) SoundMixer::of(*timeline_.player->globals).releaseStreams(timeline_);
}

// A plain mean for the first 64 notes; after that each one moves it by a 64th of its distance, 640
// off by 10. `first_` stays at the mean of the first 63, from which later drift is measured.
void StreamSound::Excess::note(double samples) {
    if (count_ < kMeanOf) ++count_;
    mean_ += (samples - mean_) / count_;
    if (count_ < kMeanOf) first_ = mean_;
}

void StreamSound::follow() {
    if (!channel_) return;
    const std::lock_guard guard(timeline_.player->globals->soundLock);
    auto& feed = static_cast<TimelineFeed&>(*channel_->streamFeed);
    // The frame that the feed has reached, not the one shown, decides whether enough has arrived
    // to go on.
    if (feed.isWaiting() && isBuffered(timeline_.frameCount - feed.framesLeft())) feed.goOn();
    // 10 blocks of 1225 by the head that held 12260 samples give an excess of 10.
    excess_.note(double(channel_->samplesBefore - channel_->blocksBefore * head_->sampleCount));
}

std::optional<int64_t> StreamSound::heardFrame() const {
    if (!channel_ || !head_->sampleCount) return {};
    if (timeline_.currentFrame < firstFrame_) return {};  // a loop has begun anew, and its head comes later
    const std::lock_guard guard(timeline_.player->globals->soundLock);
    if (channel_->stopped) return {};
    const int64_t samples = channel_->heardSamples() - std::llround(excess_.samples());
    // Rounds to the nearest frame: at 1000 samples a block, 2600 heard samples are 3 frames on and
    // 2400 are 2.
    return firstFrame_ + std::max<int64_t>(samples + head_->sampleCount / 2, 0) / head_->sampleCount;
}

bool followStreamSound(Timeline& timeline) {
    TimelineSound* sound = TimelineSound::find(timeline);
    if (!sound) return false;
    if (sound->stream.isWaiting()) {
        sound->stream.startWhenBuffered();
        return true;
    }
    sound->stream.follow();
    // The step may go one frame past the sound: else every wobble of the two clocks would show.
    const std::optional<int64_t> heard = sound->stream.heardFrame();
    // Without a leading sound the timeline steps as usual; when the sound is behind, it is held.
    if (!heard || *heard < timeline.currentFrame) return heard.has_value();

    Player& player = *timeline.player;
    // At frame 10 with 13 heard, this runs 11 and 12 and leaves 13 to the ordinary step.
    for (int32_t frame = timeline.currentFrame + 1; frame < *heard; ++frame) {
        // The scripts of a frame that is never shown may stop the timeline or send it elsewhere all the same.
        timeline.step();
        auto& queues = player.displayList.actions.actionQueues;
        queues[Ork1Actions::kMainQueue]->prependQueue(queues[Ork1Actions::kDeferredQueue]);
        player.runActions(false);
        if (timeline.state & Timeline::kAwaitsScript) api_calls::executeQueued(player);
        // Looked up again because the scripts may have changed it. If they moved the timeline or
        // ended the sound's lead, the target no longer counts, and the steps made suffice.
        sound = TimelineSound::find(timeline);
        if (timeline.currentFrame != frame || !sound || !sound->stream.heardFrame()) return true;
    }
    return false;
}
