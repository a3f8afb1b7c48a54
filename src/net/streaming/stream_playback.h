#pragma once

#include "net/streaming/sound_playback.h"
#include "net/streaming/video_playback.h"

// Plays the messages of a stream in time, wherever they come from.
//
// It fills its buffer, plays until that is empty, and fills again. The clock stands while it fills or is
// paused; else it is the time of the sound that is heard, and without sound it follows the player's. It never
// steps back while the stream plays. The *span* is how far the messages reach beyond the clock.
class StreamPlayback {
  public:
    class Listener {
      public:
        virtual void fillBuffer() = 0;  // with the messages that are at hand and wanted
        virtual void onBufferStatus(const char* code) = 0;
        virtual void onDataDue(MediaMessage message) = 0;

      protected:
        ~Listener() = default;
    };

    explicit StreamPlayback(Player& player) : sound(player), player_(player) {}

    // --- Filling
    bool wantsMessages() const;
    void add(MediaMessage message);
    void flush() { isFlushing_ = true; }  // no more will come
    bool isEmpty() const { return isFilling_ && !hasMessages(); }
    void restart();  // empty, for messages of another time; the picture stays

    void service(Listener& listener, SecurityContext* owner);  // `owner`: of the pixels and samples

    void setPaused(bool paused);
    bool isPaused() const { return isPaused_; }
    bool hasStarted() const { return hasStarted_; }
    int32_t time() const { return clock_; }
    void rewind() { clock_ = 0; }
    int32_t span() const { return newest_ ? std::max(*newest_ - clock_, 0) : 0; }

    int32_t bufferTimeMs = 100;
    VideoPlayback video;
    SoundPlayback sound;

  private:
    int32_t lead() const;
    int32_t bufferTarget() const { return std::max(bufferTimeMs, 100); }
    bool hasMessages() const { return !video.isEmpty() || !sound.isEmpty(clock_) || !data_.empty(); }
    bool isOverfull() const;
    bool isFull() const;
    void advanceClock();

    Player& player_;
    MessageQueue data_;
    int32_t clock_ = 0;
    uint64_t clockReadAt_ = 0;                    // microseconds of the player's clock
    std::optional<int32_t> newest_;               // timestamp since the restart
    bool hasStarted_ = false, hasMedia_ = false;  // since the restart
    bool isFilling_ = true, isPaused_ = false, isFlushing_ = false, isFlushTold_ = false;
};
