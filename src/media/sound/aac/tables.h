#pragma once

#include <cstdint>
#include <span>

#include "media/prefix_code.h"

// The tables of the standard. All of its codes are complete: any bits begin with some word.

namespace aac {

using CodeWords = std::span<const PrefixCode::Word>;

// A symbol holds four values as digits to the base 3 (codebooks 1 to 4) or two to the base 17, the first
// highest.
constexpr int kSpectrumCodebooks = 11;
extern const CodeWords kSpectrumWords[kSpectrumCodebooks];

// The symbols of these are differences: to the band below or, for "time", to the same band before.
extern const CodeWords kScaleFactorWords;
extern const CodeWords kFineLevelTimeWords, kFineLevelFrequencyWords, kCoarseLevelTimeWords,
    kCoarseLevelFrequencyWords;
extern const CodeWords kFineBalanceTimeWords, kFineBalanceFrequencyWords, kCoarseBalanceTimeWords,
    kCoarseBalanceFrequencyWords;
extern const CodeWords kNoiseLevelTimeWords, kNoiseBalanceTimeWords;
extern const CodeWords kIidTimeWords, kIidFrequencyWords, kFineIidTimeWords, kFineIidFrequencyWords;
extern const CodeWords kIccTimeWords, kIccFrequencyWords;

struct BandLayout {
    int count() const { return int(edges.size()) - 1; }

    std::span<const uint16_t> edges;  // in lines; all are multiples of 4
    int mostShaped;                   // bands that temporal noise shaping reaches
};

struct RateTables {
    int32_t rate;
    BandLayout longBands, shortBands;
    int predictedBands;
};
constexpr int kRates = 12;
extern const RateTables kRateTables[kRates];  // by sampling frequency index

constexpr int kQmfTaps = 640, kQmfPrototypeScale = 1 << 23;
extern const int32_t kQmfPrototype[kQmfTaps / 2 + 1];  // the other taps mirror these

constexpr int kSbrNoiseLength = 512, kSbrNoiseScale = 32767;
extern const int16_t kSbrNoise[2 * kSbrNoiseLength];  // real, imaginary

}  // namespace aac
