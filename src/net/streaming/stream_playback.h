#pragma once

#include "media/pipeline/container/track_distance.h"
#include "net/streaming/sound_playback.h"
#include "net/streaming/video_playback.h"

// Plays the messages of a stream in time, wherever they come from.
//
// It fills its buffer, plays until that is empty, and fills again: sound that comes in scraps would crackle.
// The clock stands while it fills or is paused; else it is the time of the sound that is heard, and without
// sound it follows the player's. It never steps back while the stream plays. The *span* is how far the
// messages reach beyond the clock; in a file, where sound and pictures may lie apart, as far as there are
// both.
//
// A *live* stream cannot be asked for more: whenever it fills, the clock begins anew with what has come, and
// it does not wait longer than the buffer time. What a stall of the network has held back then comes at once:
// the clock jumps over what is more than the buffer needs, and over long gaps. With a buffer time of 0 it has
// no buffer at all: everything is due when it arrives, and its sound does not pass through here. Only AAC
// needs one. Data never wait for more data: without sound and pictures a live stream has no buffer either.
class StreamPlayback {
  public:
    class Listener {
      public:
        virtual void fillBuffer() = 0;  // with the messages that are at hand and wanted
        virtual void onBufferStatus(const char* code) = 0;
        virtual void onDataDue(MediaMessage message) = 0;
        virtual void onLiveSound(const MediaMessage& message) = 0;  // to be heard at once; or it pauses

      protected:
        ~Listener() = default;
    };

    StreamPlayback(Player& player, int movieVersion) : sound(player, movieVersion), player_(player) {}

    // --- Filling
    bool wantsMessages() const;
    void noteDistance(int32_t ms) { tracks_.widen(ms); }  // of sound and pictures, in what comes next
    void add(MediaMessage message, Listener& listener);
    bool takeSoundEarly(const MediaMessage& sound);          // of a message that will be added without it
    void flush() { isFlushing_ = true; }                     // no more will come,
    void endFlush() { isFlushing_ = isFlushTold_ = false; }  // or more comes after all
    bool isOverfull() const;
    bool isEmpty() const { return isFilling_ && !hasMessages(); }
    void restart();  // empty, for messages of another time; the picture stays

    void service(Listener& listener, SecurityContext* owner);  // `owner`: of the pixels and samples

    void setPaused(bool paused);
    bool isPaused() const { return isPaused_; }
    bool hasStarted() const { return hasStarted_; }
    int32_t time() const { return clock_; }
    void rewind() { clock_ = 0; }
    int32_t span() const;

    void setLive(bool isLive);
    bool isLive() const { return isLive_; }

    int32_t bufferTimeMs = 100;
    VideoPlayback video;
    SoundPlayback sound;

  private:
    void followPublisher(const MediaMessage& message, Listener& listener);
    void noteTime(const MediaMessage& message);
    bool hasRunDry() const;
    void runDry(Listener& listener);
    int32_t lead() const;
    int32_t soundLead() const;
    int32_t earliness() const;  // by which pictures may show before their time
    int32_t bufferTarget() const { return std::max(bufferTimeMs, 100); }
    bool hasMedia() const { return !video.isEmpty() || !sound.isEmpty(clock_); }
    bool hasMessages() const { return hasMedia() || (!isLive_ && !data_.empty()); }  // that make a buffer
    bool isUnbuffered() const { return isLive_ && !needsBuffer_ && bufferTimeMs == 0; }
    bool isFull() const;
    bool hasWaited() const;
    void advanceClock();
    void skipGap();
    void catchUp();

    Player& player_;
    MessageQueue data_;
    int32_t clock_ = 0;
    uint64_t clockReadAt_ = 0;                    // microseconds of the player's clock
    uint64_t decodedAheadAt_ = 0;                 // the same
    std::optional<int32_t> newest_;               // timestamp since the restart
    TrackDistance tracks_;                        // the same; a live stream has no distance
    bool hasStarted_ = false, hasMedia_ = false;  // since the restart
    bool isLive_ = false, needsBuffer_ = false;   // the second: AAC
    uint64_t fillingSince_ = 0;                   // microseconds; when the first message came, 0: not yet
    std::optional<int32_t> leastSpan_;            // of a live stream that plays, since it is watched
    uint64_t watchedSince_ = 0;                   // microseconds
    bool isFilling_ = true, isPaused_ = false, isFlushing_ = false, isFlushTold_ = false;
};
