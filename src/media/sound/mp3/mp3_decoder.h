#pragma once

#include <cstdint>
#include <span>

#include "media/sound/mp3/filter_banks.h"
#include "media/sound/mp3/frame_header.h"
#include "media/sound/mp3/granule.h"

// Decodes the Layer III frames of MPEG-1, 2 and 2.5, one after the other, each whole. It allocates nothing.
//
// A frame's main data may begin in the frames before it, which the reservoir keeps. When they are not there,
// or the frame's CRC is wrong, the frame is silent but for the fading of the one before.
class Mp3Decoder {
  public:
    static constexpr int kMaxSamples = 2 * 1152;
    // So many frames must be decoded after passOver() before the samples are right again.
    static constexpr int kSettlingFrames = 2;

    void restart();
    void decodeFrame(const Mp3FrameHeader& header, std::span<const uint8_t> frame, int16_t* samples);
    void passOver(const Mp3FrameHeader& header, std::span<const uint8_t> frame);

  private:
    struct Channel {
        mp3::Spectrum spectrum;
        mp3::HybridFilterBank hybrid;
        mp3::SynthesisFilterBank synthesis;
    };

    size_t fillReservoir(const Mp3FrameHeader& header, std::span<const uint8_t> frame);
    void readSpectra(const Mp3FrameHeader& header, mp3::Granule* granules, mp3::BitReader& bits);
    void synthesize(const Mp3FrameHeader& header, const mp3::Granule* granules, int16_t* samples);

    // 511 bytes and a frame; behind them room for all that four granules can read, whatever they claim.
    uint8_t reservoir_[6144] = {};
    size_t reservoirSize_ = 0;
    Channel channels_[2];
};
