#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>

#include "raster/color_transform.h"

// Colour stops and the ramp that every gradient reads its colours from: fills index it by a pixel's position,
// filters by a pixel's strength.

struct GradientRecord {
    static constexpr int kMaxStops = 16;

    uint8_t count = 0;
    std::array<uint8_t, kMaxStops> ratios{};   // places of the stops on the ramp, not decreasing
    std::array<uint32_t, kMaxStops> colors{};  // 0xAARRGGBB, not premultiplied

    auto operator<=>(const GradientRecord&) const = default;
};

// Entry i is the colour at place i, 0xAARRGGBB, premultiplied; the last entry lies behind ratio 255.
using GradientRamp = std::array<uint32_t, 257>;

enum GradientInterpolation { kInterpolatePlain = 0, kInterpolateLinearLight = 1 };

// Values of `interpolation` other than kInterpolateLinearLight are plain.
void buildGradientRamp(GradientRamp* ramp, const GradientRecord& record, int interpolation);

uint32_t srgbToLinear(uint32_t argb);  // alpha is kept

// From the drawing commands of scripts: alphas in percent, 0 to 100.
void buildGradientRecord(GradientRecord* record, int count, const uint32_t* ratios, const uint32_t* colors,
                         const float* alphaPercents);

// The ramp in the renderer's working colours.
using GradientColors = std::array<ColorQuad, 257>;

// Equal gradients share their colours for as long as some fill uses them. Not for several threads.
class GradientColorCache {
  public:
    std::shared_ptr<const GradientColors> get(const GradientRecord& record, int interpolation);

  private:
    struct Key {
        GradientRecord record;
        bool linearLight;
        auto operator<=>(const Key&) const = default;
    };
    std::map<Key, std::weak_ptr<const GradientColors>> entries_;
    size_t purgeAt_ = 64;  // entries that nobody uses any more are dropped at this size
};
