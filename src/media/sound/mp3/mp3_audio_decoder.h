#pragma once

#include <vector>

#include "media/sound/decoder.h"
#include "media/sound/mp3/mp3_decoder.h"
#include "media/sound/resampler.h"

// MP3 data at the rate and with the channels that the sound's format declares, whatever its frames have.
//
// Passing over frames only notes them; the next real request walks there, decoding no more than it must. It
// then gets exactly the samples that decoding everything would have given.
class Mp3AudioDecoder final : public AudioDecoder {
  public:
    void begin(const SoundBufferInfo& source, bool restart) override;
    int32_t decode(void* output, int32_t frames) override;

  private:
    int32_t drain(int16_t* output, int32_t frames);
    bool decodeNextFrame();
    void takeFormat(const Mp3FrameHeader& header);

    SoundFormat format_;
    std::span<const uint8_t> rest_;
    std::vector<uint8_t> joined_;  // of a stream: what the last block left, and the next
    Mp3FrameFinder finder_;
    Mp3Decoder engine_;
    int64_t pendingSkip_ = 0;

    int decodedRate_ = 0;
    bool skipsDelay_ = false,
         owesEnd_ = false;   // a sound that may loop is heard from its first to its last frame
    bool converts_ = false;  // the frames go through the resampler; else they wait here
    Resampler resampler_;
    int16_t samples_[Mp3Decoder::kMaxSamples];
    int32_t nextFrame_ = 0, frameCount_ = 0;
};
