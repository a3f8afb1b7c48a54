/*
 * Chooses the reader for a media file by its first 8 bytes, and builds the video messages that
 * hide or show pictures.
 */
#include "media/pipeline/container/container.h"

#include "media/media_format.h"
#include "media/pipeline/container/mp4_container.h"
#include "media/pipeline/container/zms_container.h"
#include "media/video/video_format.h"

std::unique_ptr<Container> Container::open(MediaDataSource& source, Options options, Opening& opening) {
    uint8_t start[8];
    // Too few bytes mean kNeedsData only while more are expected; a complete file of 5 bytes is of
    // unknown format.
    const bool isToCome = !source.holds(0, sizeof start) && source.willHold(0, sizeof start);
    opening = isToCome ? Opening::kNeedsData : Opening::kUnknownFormat;
    if (isToCome || !source.read(0, start)) return nullptr;

    switch (mediaFormatOf(start)) {
        case MediaFormat::kZms:
            return ZmsContainer::open(source, options, opening);
        case MediaFormat::kMp4:
            return Mp4Container::open(source, options, opening);
        case MediaFormat::kUnknown:
            return nullptr;
    }
    return nullptr;
}

MediaMessage Container::pictureCommand(PictureCommand command, int32_t timeMs) {
    // The payload is two bytes: a format byte marking a command frame, then the command.
    return {.type = MediaMessage::kVideo,
            .timestamp = timeMs,
            .payload = {VideoFormat::of(VideoFormat::kCommandFrame, {}).word, uint8_t(command)}};
}
