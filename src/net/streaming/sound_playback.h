#pragma once

#include <map>
#include <optional>

#include "media/sound/mixer/channel.h"
#include "net/streaming/message_queue.h"

// The sound of a stream. It is decoded on the script thread, a little ahead of the clock, and the samples
// feed one channel of the mixer; what that has played tells the time. Long gaps between messages become
// silence.
class SoundPlayback {
  public:
    // `movieVersion`: of the movie that plays it. The mixer has less room for old ones.
    SoundPlayback(Player& player, int movieVersion) : player_(player), movieVersion_(movieVersion) {}
    ~SoundPlayback() { dropSamples(); }

    static bool isAac(const MediaMessage& message);
    void add(MediaMessage message);
    void restart();  // what is queued or decoded is dropped
    void skipTo(int32_t time);
    void dropSamples();  // only what is decoded; the mixer has its channel back
    void decodeAhead(int32_t clock, int32_t leadMs, SecurityContext* owner);
    // It has fallen silent where it should go on. What comes next has come late, or the player was busy for
    // longer than it had decoded ahead.
    bool hasRunDry() const;
    void setPaused(bool paused);
    void setTransform(const SoundTransformRecord& transform);

    std::optional<int32_t> heardTime();  // nothing while no sound plays
    bool isEmpty(int32_t clock) const { return queue_.empty() && !isSounding(clock); }
    std::optional<int32_t> nextTime(int32_t clock) const;  // when there is something to hear; maybe now
    size_t bytes() const { return queue_.bytes(); }

    double codecId = 0;  // of the last message; scripts may set it to any number

  private:
    struct Samples;
    class Feed;
    struct Mark {
        int64_t frame;  // counted through all that was given to the channel
        int32_t timestamp;
    };

    int64_t framesWaiting() const;  // for the mixer
    bool isSounding(int32_t clock) const { return samples_ && (endTime() - clock > 0 || framesWaiting()); }
    int32_t timeOf(int64_t frame, const Mark& mark) const;
    int32_t endTime() const { return timeOf(framesGiven_, marks_.back()); }
    AudioDecoder* begin(const MediaMessage& message);
    void play(const MediaMessage& message, int32_t clock);
    void mark(int32_t timestamp);  // of what is given next
    void give(std::vector<uint8_t> samples);
    void startChannel(SecurityContext* owner);

    Player& player_;
    const int movieVersion_;
    MessageQueue queue_;
    std::map<SoundFormat::Codec, std::unique_ptr<AudioDecoder>> decoders_;  // each keeps its state

    SoundFormat format_;                // of the samples
    std::shared_ptr<Samples> samples_;  // null: none have been given
    std::deque<Mark> marks_;
    int64_t framesGiven_ = 0;
    std::shared_ptr<SoundChannel> channel_;
    int64_t framesBeforeChannel_ = 0;  // a script that stops all sounds takes the channel away
    SoundTransformRecord transform_;
    bool isPaused_ = false;
};
