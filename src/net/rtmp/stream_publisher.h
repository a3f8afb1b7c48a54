#pragma once

#include <deque>
#include <memory>
#include <mutex>

#include "net/rtmp/media_message.h"

class RtmpChannel;

// What a stream sends of its devices. They keep a share of it and call it from any thread; nothing goes out
// while the stream does not publish.
class StreamPublisher {
  public:
    // `startTime`: on the player's clock, like all times here
    void begin(std::shared_ptr<RtmpChannel> channel, uint32_t streamId, int32_t startTime);
    void end();
    bool isPublishing() const;

    void queueOutgoing(MediaMessage message);
    void noteAudioTime(int32_t time);  // of the latest sound; the pictures do not fall behind it

    bool canSendVideo() const;   // false: frames would only wait
    void noteDroppedVideo();     // for that reason
    int32_t videoTimestamp();    // for the next picture
    double elapsedTime() const;  // milliseconds since the start
    int droppedVideos() const;   // since the start
    int videosPerSecond() const;

  private:
    mutable std::mutex lock_;
    std::shared_ptr<RtmpChannel> channel_;
    uint32_t streamId_ = 0;
    int32_t startTime_ = 0, latestTime_ = 0;
    int droppedVideos_ = 0;
    std::deque<int32_t> videoTimes_;  // of those that went out in the last second
};
