/*
 * Measures how far the sound and the pictures of a film lie apart, from its messages in the order
 * of the file. follow() notes the newest time of each track. Until both have come, the distance
 * can grow with the pictures; from then on it widens by how far a message lags behind the other
 * track.
 */
#include "media/pipeline/container/track_distance.h"

#include "media/sound/sound_format.h"
#include "media/video/video_format.h"

namespace {

bool isAvc(const MediaMessage& message, Mpeg4Packet packet) {
    if (message.type != MediaMessage::kVideo || message.payload.size() < 2) return false;
    const VideoFormat format{message.payload[0]};
    return format.codec() == VideoCodec::kAvc && format.frameType() != VideoFormat::kCommandFrame &&
           Mpeg4Packet(message.payload[1]) == packet;
}

}  // namespace

bool TrackDistance::isEndOfPictures(const MediaMessage& message) {
    return isAvc(message, Mpeg4Packet::kEndOfSequence);
}

bool TrackDistance::isPictureConfiguration(const MediaMessage& message) {
    return isAvc(message, Mpeg4Packet::kConfiguration);
}

bool TrackDistance::isSoundConfiguration(const MediaMessage& message) {
    return message.type == MediaMessage::kAudio && message.payload.size() > 1 &&
           SoundFormat{message.payload[0]}.codec() == SoundFormat::kAac &&
           Mpeg4Packet(message.payload[1]) == Mpeg4Packet::kConfiguration;
}

bool TrackDistance::follow(const MediaMessage& message) {
    if (isEndOfPictures(message)) return false;
    // Its own description: the flags in a file's header often name sound that it has not.
    if (message.isData())
        speaksOfSound_ |= asText(message.payload).find("audiocodecid") != std::string_view::npos;
    if (message.type != MediaMessage::kAudio && message.type != MediaMessage::kVideo) return true;
    if (isSoundConfiguration(message)) return true;
    const int track = message.type == MediaMessage::kVideo;
    last[track] = message.timestamp;
    if (!start_) start_ = message.timestamp;
    if (!hasBoth()) {
        const int32_t waited = message.timestamp - *start_;
        // When sound is announced, pictures at 0, 40 and 80 give 80; from 3000 on the sound is
        // given up and this is 0 again.
        awaited_ = speaksOfSound_ && last[1] && waited < kFurthestMs ? waited : 0;
        return true;
    }
    // With pictures up to 2000, a first sound at 500 is 1500 late. A message that is ahead gives a
    // negative number, and widen() then keeps at least 0.
    const int32_t late = *last[1 - track] - message.timestamp;
    if (late < kFurthestMs) widen(late);
    return late < kFurthestMs;
}
