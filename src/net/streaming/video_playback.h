#pragma once

#include "media/pipeline/video_view.h"
#include "net/streaming/message_queue.h"

// The pictures of a stream. Of those that are due only the last is shown; H.264 is decoded ahead, until the
// next picture waits in the decoder.
class VideoPlayback {
  public:
    struct Statistics {  // scripts may set them to any number
        double shownFrames = 0, droppedFrames = 0;
        double codecId = 0;  // of the last message
    };

    static bool isConfiguration(const MediaMessage& message);
    void add(MediaMessage message);
    void restart();  // what is queued is dropped, and the next picture is shown as soon as it is decoded
    // Drops what the last key frame before that time makes needless.
    void skipTo(int32_t time);
    // After a restart, when nothing follows.
    void freeBuffers() {
        if (decoder_) decoder_->freeBuffers();
    }
    // Shows the newest picture that is due; when there is none, one that is due so `early`. `isLast`: no
    // message follows those that are queued.
    void advance(int32_t clock, bool isLast, SecurityContext* owner, int32_t early = 0);

    bool isEmpty() const {
        return queue_.empty() && !(decoder_ && (decoder_->nextPictureTime() || decoder_->keptBackTime()));
    }
    std::optional<int32_t> nextTime() const;  // of the next picture, or of what it is decoded from
    bool hasFramesToStart() const { return !decoder_ || queue_.size() >= decoder_->bufferTargetFrames(); }
    bool arrivesInSeekMode() const { return arrivesInSeekMode_; }  // what arrives now is not to be played
    size_t bytes() const { return queue_.bytes(); }
    int currentFps() const;

    bool isPaused = false;            // then the first picture does not wait for its time
    bool dropsUntilKeyFrame = false;  // of what arrives; a live stream is joined anywhere
    VideoSource source;
    Statistics statistics;

  private:
    bool decodeNext(int32_t clock, bool isLast);
    bool isNextWanted(int32_t clock) const;
    bool bringForward(int32_t clock);
    void decode(const MediaMessage& message);
    void notePicture(int32_t time);

    MessageQueue queue_;
    std::shared_ptr<VideoDecoder> decoder_;
    bool awaitsFirstPicture_ = true, isDrained_ = true;
    bool isInSeekMode_ = false, arrivesInSeekMode_ = false;
    std::optional<int32_t> shownFrom_;   // where the last such mode has ended
    int picturesDue_ = 0;                // in this call of advance()
    std::deque<uint64_t> showingTimes_;  // microseconds; of the last second
};
