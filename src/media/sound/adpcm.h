#pragma once

#include "media/sound/decoder.h"

// The movie format's ADPCM: two bits that give the size of a code, then blocks of 4096 frames. A block's
// first frame holds each channel's sample and step index, every other one a code for each channel.
class AdpcmAudioDecoder final : public AudioDecoder {
  public:
    void begin(const SoundBufferInfo& source, bool restart) override;
    int32_t decode(void* output, int32_t frames) override;

  private:
    struct Channel {
        int32_t predictor = 0;
        int32_t stepIndex = 0;
    };

    uint32_t readBits(int count);  // at most 16; they must be there
    size_t bitsLeft() const { return data_.size() * 8 - position_; }
    int32_t skipBlocks(int32_t frames);
    bool readFrame();
    void applyCode(Channel& channel, uint32_t code) const;

    std::span<const uint8_t> data_;
    size_t position_ = 0;  // bits
    int channelCount_ = 1;
    int codeBits_ = 2;
    int frameInBlock_ = 0;
    Channel channels_[2];
};
