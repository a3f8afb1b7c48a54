#include "media/pipeline/container/track_distance.h"

#include "media/video/video_format.h"

bool TrackDistance::isEndOfPictures(const MediaMessage& message) {
    if (message.type != MediaMessage::kVideo || message.payload.size() < 2) return false;
    const VideoFormat format{message.payload[0]};
    return format.codec() == VideoCodec::kAvc && format.frameType() != VideoFormat::kCommandFrame &&
           Mpeg4Packet(message.payload[1]) == Mpeg4Packet::kEndOfSequence;
}

bool TrackDistance::follow(const MediaMessage& message) {
    if (isEndOfPictures(message)) return false;
    if (message.type != MediaMessage::kAudio && message.type != MediaMessage::kVideo) return true;
    const int track = message.type == MediaMessage::kVideo;
    last[track] = message.timestamp;
    const int32_t late = last[1 - track].value_or(message.timestamp) - message.timestamp;
    if (late < kFurthestMs) widen(late);
    return late < kFurthestMs;
}
