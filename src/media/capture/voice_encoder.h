#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "media/sound/sound_format.h"

// Packs what a microphone records: Nellymoser, or Speex after its filters for noise and reverberation.
class VoiceEncoder {
  public:
    static std::unique_ptr<VoiceEncoder> create(SoundFormat format);  // or null
    virtual ~VoiceEncoder() = default;

    // Appends to the payload. The packet is whole blocks of the codec, and may be changed. Only Speex knows a
    // quality, from 0 to 10.
    virtual bool encode(std::span<int16_t> packet, int quality, std::vector<uint8_t>& payload) = 0;
};
