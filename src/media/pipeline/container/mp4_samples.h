#pragma once

#include "media/pipeline/container/mp4_movie.h"

struct Mp4Sample {
    bool isPicture() const {
        using enum Mp4SampleKind;
        return kind == kVp6Video || kind == kVp6AlphaVideo || kind == kAvcVideo;
    }

    uint64_t offset = 0;  // in the file
    uint32_t size = 0;
    int32_t timeMs = 0;               // when it is decoded
    int32_t compositionOffsetMs = 0;  // how much later it is shown
    Mp4SampleKind kind = Mp4SampleKind::kNone;
    uint8_t trackIndex = 0;
    uint8_t vp6Crop = 0;
    bool isKey = false;  // no sample of a track without a table of them is
};

// The samples of all tracks that play, by their times. A decoder's configuration stands before the samples
// that need it, and the end of H.264 video where its last picture has been shown. A track whose tables
// disagree ends there.
std::vector<Mp4Sample> listSamples(const Mp4Movie& movie, uint64_t fileLength);

// When a track that plays has ended, in seconds of the movie.
double endOf(const Mp4Movie& movie, const Mp4Track& track);
