#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "media/sound/sound_format.h"

// A sound, or one block of a stream. A frame is one sample for each channel.
struct SoundBufferInfo {
    // A packet of live sound, with the count of frames that `byteCount` bytes hold or, for 0, that a
    // microphone packs. MP3 packets must be counted: 0.
    static SoundBufferInfo packet(SoundFormat format, int32_t byteCount, int speexFrames = 2);

    // Lowers `sampleCount` to what the data holds.
    void computeSampleCount();

    SoundFormat format;
    int32_t sampleCount = 0;        // frames at the format's rate; 0: not declared
    std::span<const uint8_t> data;  // not owned
    int32_t seekSamples = 0;        // MP3: frames to pass over at the start
    bool isLast = false;            // no block follows: the sound has its end in this data
};

// Turns a sound's data into frames as SoundFormat describes them. One thread at a time. No decoder reads
// outside of the data, whatever it holds and however much is asked for.
class AudioDecoder {
  public:
    virtual ~AudioDecoder() = default;

    // Binds the data, which must stay until the next begin(). Without `restart` it is the next block of a
    // stream: what the last one left over comes first.
    virtual void begin(const SoundBufferInfo& source, bool restart) = 0;
    // The count of frames delivered: fewer only at the end of the data. A null output passes over them.
    virtual int32_t decode(void* output, int32_t frames) = 0;
    // Of a codec whose packets tell their length only by being decoded: about what decode() can deliver now.
    virtual int32_t framesWaiting() const { return 0; }
    // Makes up frames for a packet that was lost.
    virtual int32_t decodeFrame(int16_t* /*output*/, int32_t /*frames*/) { return 0; }
};

std::unique_ptr<AudioDecoder> createAudioDecoder(SoundFormat format);  // null: no decoder for that codec
