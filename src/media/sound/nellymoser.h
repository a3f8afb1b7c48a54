#pragma once

#include <cstdint>
#include <memory>

#include "media/sound/decoder.h"

// Nellymoser, a mono voice codec, by way of libavcodec. That library brings a hundred others with it and few
// movies need it, so it is loaded when the first coder is made. Without it there are no coders.

constexpr int kNellymoserBlockSamples = 256, kNellymoserBlockBytes = 64;

std::unique_ptr<AudioDecoder> createNellymoserDecoder();  // or null

class NellymoserEncoder {
  public:
    static std::unique_ptr<NellymoserEncoder> create();  // or null
    virtual ~NellymoserEncoder() = default;

    virtual bool encodeBlock(const int16_t* samples, uint8_t* block) = 0;
};
