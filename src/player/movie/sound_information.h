#pragma once

#include <cstdint>

class TagReader;

// How an event sound is started.
struct SoundInformation {
    enum SyncFlag : uint8_t {
        kStartOnce = 1,  // only when it is not playing
        kStop = 2,       // stop it instead
    };
    static constexpr int kMaxPoints = 8;
    struct EnvelopePoint {
        uint32_t position44 = 0;       // frames at 44100 Hz
        uint16_t left = 0, right = 0;  // 32768 is full
    };

    void read(TagReader& reader);

    uint8_t syncFlags = 0;
    bool hasInPoint = false, hasOutPoint = false, hasPlays = false;
    uint32_t inPoint44 = 0, outPoint44 = 0;  // frames at 44100 Hz
    uint16_t plays = 1;
    int pointCount = 0;
    EnvelopePoint points[kMaxPoints];
};

// The stream sound of a timeline: what its blocks have in common.
struct SoundStreamHead {
    void read(TagReader& reader);

    uint8_t format = 0;
    uint16_t sampleCount = 0;  // of a block, at the format's rate
    uint16_t latency = 0;      // MP3: samples to pass over
};
