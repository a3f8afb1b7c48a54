#pragma once

#include <deque>
#include <vector>

#include "media/sound/aac/aac.h"
#include "media/sound/decoder.h"
#include "media/sound/resampler.h"

// AAC as 44100 Hz stereo, whatever the stream has. Each begin() brings one packet: a byte that tells a
// configuration from a frame, and its data. A frame is decoded at once, and its sound waits here; the first
// one of a stream gives none. Nothing sounds until a configuration has been accepted.
class AacAudioDecoder final : public AudioDecoder {
  public:
    static constexpr int32_t kRate = 44100;

    void begin(const SoundBufferInfo& source, bool restart) override;
    int32_t decode(void* output, int32_t frames) override;
    int32_t framesWaiting() const override;

  private:
    struct Sound {
        int32_t rate;
        std::vector<int16_t> samples;  // stereo
        size_t taken = 0;
    };

    void configure(std::span<const uint8_t> bytes, int32_t seekSamples);
    void addFrame(std::span<const uint8_t> bytes);
    int32_t deliver(int16_t* output, int32_t frames);

    AacDecoder engine_;
    bool configured_ = false;
    std::deque<Sound> waiting_;
    Resampler resampler_;
    int64_t pendingSkip_ = 0;
};
