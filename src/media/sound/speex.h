#pragma once

#include <speex/speex.h>

#include "media/sound/decoder.h"

constexpr int kSpeexFrameSamples = 320;

// Wideband Speex: mono at 16 kHz. The data is one packet of frames, or several packets in a row.
class SpeexAudioDecoder final : public AudioDecoder {
  public:
    SpeexAudioDecoder();
    ~SpeexAudioDecoder() override;
    SpeexAudioDecoder(const SpeexAudioDecoder&) = delete;
    SpeexAudioDecoder& operator=(const SpeexAudioDecoder&) = delete;

    void begin(const SoundBufferInfo& source, bool restart) override;
    int32_t decode(void* output, int32_t frames) override;
    int32_t decodeFrame(int16_t* output, int32_t frames) override;

  private:
    bool readFrame();

    void* state_;
    std::span<const uint8_t> data_;
    size_t bitPosition_ = 0;
    int16_t samples_[kSpeexFrameSamples] = {};
    int32_t position_ = kSpeexFrameSamples;
};
