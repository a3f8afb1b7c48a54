/*
 * Stands between the devices of a stream and its channel, from begin() to end(). It stamps
 * messages with the stream's id and start time, keeps picture times from running behind the sound,
 * and counts pictures sent and dropped. All state is under lock_, which is held while the
 * channel's own lock is taken, so the channel must not call back into it.
 */
#include "net/rtmp/stream_publisher.h"

#include <algorithm>

#include "foundation/clock.h"
#include "net/rtmp/rtmp_channel.h"

static bool isRecent(int32_t time) {
    constexpr int32_t kSecond = 1000;
    return elapsedMilliseconds(time, Moment::now().timestamp()) < kSecond;
}

void StreamPublisher::begin(std::shared_ptr<RtmpChannel> channel, uint32_t streamId, int32_t startTime) {
    const std::lock_guard guard(lock_);
    channel_ = std::move(channel);
    streamId_ = streamId;
    startTime_ = latestTime_ = startTime;
    droppedVideos_ = 0;
    videoTimes_.clear();
}

void StreamPublisher::end() {
    const std::lock_guard guard(lock_);
    channel_.reset();
}

bool StreamPublisher::isPublishing() const {
    const std::lock_guard guard(lock_);
    return channel_ != nullptr;
}

void StreamPublisher::queueOutgoing(MediaMessage message) {
    const std::lock_guard guard(lock_);
    if (!channel_) return;
    message.streamId = streamId_;
    // The time of queueing, not the message's timestamp, since videosPerSecond() measures the
    // actual rate.
    if (message.type == MediaMessage::kVideo) videoTimes_.push_back(Moment::now().timestamp());
    while (!videoTimes_.empty() && !isRecent(videoTimes_.front())) videoTimes_.pop_front();
    channel_->sendMessage(std::move(message), startTime_);
}

void StreamPublisher::noteAudioTime(int32_t time) {
    const std::lock_guard guard(lock_);
    // Only forward, and by difference, so that it also holds when the clock wraps.
    if (elapsedMilliseconds(latestTime_, time) > 0) latestTime_ = time;
}

bool StreamPublisher::canSendVideo() const {
    constexpr size_t kMostWaiting = 4;
    const std::lock_guard guard(lock_);
    return channel_ && channel_->unsentVideos(streamId_) < kMostWaiting;
}

void StreamPublisher::noteDroppedVideo() {
    const std::lock_guard guard(lock_);
    if (channel_) ++droppedVideos_;
}

int StreamPublisher::droppedVideos() const {
    const std::lock_guard guard(lock_);
    return droppedVideos_;
}

int StreamPublisher::videosPerSecond() const {
    const std::lock_guard guard(lock_);
    // Counted anew, because old times are removed only when something is queued.
    return int(std::ranges::count_if(videoTimes_, isRecent));
}

int32_t StreamPublisher::videoTimestamp() {
    const int32_t now = Moment::now().timestamp();
    const std::lock_guard guard(lock_);
    // If the latest sound is at 5200 and the clock at 5150, the picture gets 5200; at 5230 it gets
    // 5230.
    if (elapsedMilliseconds(latestTime_, now) > 0) latestTime_ = now;
    return latestTime_;
}

double StreamPublisher::elapsedTime() const {
    const std::lock_guard guard(lock_);
    return channel_ ? std::max(elapsedMilliseconds(startTime_, Moment::now().timestamp()), 0) : 0;
}
