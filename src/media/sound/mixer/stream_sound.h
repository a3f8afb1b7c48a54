#pragma once

#include <optional>

#include "media/sound/mixer/event_sound.h"
#include "player/movie/sound_information.h"

// The sound that lies in a timeline's frames, a block in each.
//
// The first block that a timeline meets starts a channel when it plays. From there on the channel reads the
// tags by itself, ahead of the timeline, up to its end or the next head; the timeline follows what is heard.
class StreamSound {
  public:
    explicit StreamSound(Timeline& timeline) : timeline_(timeline) {}
    ~StreamSound();

    void takeHead(const SoundStreamHead& head);
    void takeBlock(std::span<const uint8_t> block);  // in the timeline's bytes
    void stop();
    void releaseTimeline();  // from now on the sound does not keep it alive, and ends with it

    // In a movie that is still arriving the sound waits until some seconds of it are there, and again when it
    // has run out.
    bool isWaiting() const;
    void startWhenBuffered();
    void follow();                              // once a frame, while it plays
    std::optional<int64_t> heardFrame() const;  // nothing when no sound leads the timeline

  private:
    // What the blocks hold more than their head says, since the first ones. It names a whole number of
    // samples; MP3 blocks hold whole frames of that codec, and so keep the exact rate in the mean.
    class Excess {
      public:
        void note(double samples);  // in all blocks so far; once a frame
        double samples() const { return count_ < kMeanOf ? 0 : mean_ - first_; }

      private:
        static constexpr int kMeanOf = 64;

        int count_ = 0;
        double mean_ = 0, first_ = 0;
    };

    bool isBuffered(int32_t fromFrame) const;

    Timeline& timeline_;
    std::optional<SoundStreamHead> head_;
    std::unique_ptr<StreamFeed> waitingFeed_;
    int32_t firstFrame_ = 0;
    // Scripts that wait for something send the timeline back to the frame before theirs, again and again. Its
    // block would become a drone.
    int32_t stoppedAt_ = -1;
    std::shared_ptr<SoundChannel> channel_;
    Excess excess_;
    bool mayBePlaying_ = false;  // that one, or one before it
    bool isReleased_ = false;
};

// Holds the timeline while it is ahead of its stream sound, and runs the frames it has missed when it is
// behind. False: it takes an ordinary step.
bool followStreamSound(Timeline& timeline);
