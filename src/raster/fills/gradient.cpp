#include "raster/fills/gradient.h"

#include <algorithm>
#include <cmath>

namespace {

// Calls `change` for each of the low `channels` bytes of a colour, blue first.
template <typename Change>
uint32_t mapChannels(uint32_t argb, int channels, Change change) {
    uint32_t out = argb;
    for (int shift = 0; shift < channels * 8; shift += 8) {
        const uint32_t c = static_cast<uint8_t>(change((argb >> shift) & 255));
        out = (out & ~(255u << shift)) | c << shift;
    }
    return out;
}

uint8_t channelToLinear(uint32_t c) {
    float v = c / 255.0f;
    v = v > 0.04045f ? static_cast<float>(std::pow((v + 0.055) / 1.055, 2.4)) : v / 12.92f;
    return static_cast<uint8_t>(v * 255.0f);
}

// The curve's value is kept in single precision: only so does white stay 255.
uint8_t channelToDisplay(uint32_t c) {
    float v = c / 255.0f;
    if (v <= 0.003130805f) {
        v *= 12.92f;
    } else {
        const float root = static_cast<float>(std::pow(v, 0.41666666666666667));
        v = static_cast<float>(root * 1.055 - 0.055);
    }
    return static_cast<uint8_t>(v * 255.0);
}

uint32_t premultiply(uint32_t argb) {
    const uint32_t alpha = argb >> 24;
    if (alpha == 255) return argb;
    if (alpha == 0) return 0;
    return mapChannels(argb, 3, [&](uint32_t c) { return (c * (alpha + 1)) >> 8; });
}

// Between two colours, `fromWeight` + `toWeight` being their whole distance. Stops out of order give weights
// below 0; the bytes then wrap.
uint32_t mix(uint32_t from, uint32_t to, int fromWeight, int toWeight) {
    const int whole = fromWeight + toWeight;
    if (whole < 1) return from;
    uint32_t out = 0;
    for (int shift = 0; shift < 32; shift += 8) {
        const int a = (from >> shift) & 255, b = (to >> shift) & 255;
        out |= (static_cast<uint32_t>((a * fromWeight + b * toWeight) / whole) & 255) << shift;
    }
    return out;
}

}  // namespace

uint32_t srgbToLinear(uint32_t argb) {
    return mapChannels(argb, 3, channelToLinear);
}

void buildGradientRamp(GradientRamp* ramp, const GradientRecord& record, int interpolation) {
    const bool linearLight = interpolation == kInterpolateLinearLight;
    const int count = std::min<int>(record.count, GradientRecord::kMaxStops);
    auto stop = [&](int k) { return linearLight ? srgbToLinear(record.colors[k]) : record.colors[k]; };

    // Between the places `left` and `right` the colour goes from `from` to `to`. A step takes one stop at
    // most, so of stops that share a place each shows for one entry.
    uint32_t from = stop(0), to = from;
    int left = 0, right = record.ratios[0], next = 1;
    for (int i = 0; i <= 256; ++i) {
        if (i > right) {
            from = to;
            left = right;
            if (next < count) {
                to = stop(next);
                right = record.ratios[next];
                ++next;
            } else {
                right = 256;
            }
        }
        uint32_t color = mix(from, to, right - i, i - left);
        if (linearLight) color = mapChannels(color, 3, channelToDisplay);
        (*ramp)[i] = premultiply(color);
    }
}

void buildGradientRecord(GradientRecord* record, int count, const uint32_t* ratios, const uint32_t* colors,
                         const float* alphaPercents) {
    record->count = static_cast<uint8_t>(std::clamp(count, 0, GradientRecord::kMaxStops));
    for (int i = 0; i < record->count; ++i) {
        // In this order NaN becomes 0.
        const double alpha = std::min(std::max(0.0, alphaPercents[i] / 100.0 * 255.0), 255.0);
        record->ratios[i] = static_cast<uint8_t>(ratios[i]);
        record->colors[i] = (colors[i] & 0xFFFFFF) | static_cast<uint32_t>(alpha) << 24;
    }
}

std::shared_ptr<const GradientColors> GradientColorCache::get(const GradientRecord& record,
                                                              int interpolation) {
    auto& entry = entries_[{record, interpolation == kInterpolateLinearLight}];
    if (auto colors = entry.lock()) return colors;

    GradientRamp ramp;
    buildGradientRamp(&ramp, record, interpolation);
    auto colors = std::make_shared<GradientColors>();
    std::transform(ramp.begin(), ramp.end(), colors->begin(), [](uint32_t argb) {
        return ColorQuad{static_cast<uint8_t>(argb), static_cast<uint8_t>(argb >> 8),
                         static_cast<uint8_t>(argb >> 16), static_cast<uint8_t>(argb >> 24)};
    });
    entry = colors;
    if (entries_.size() >= purgeAt_) {
        std::erase_if(entries_, [](const auto& e) { return e.second.expired(); });
        purgeAt_ = std::max<size_t>(64, entries_.size() * 2);
    }
    return colors;
}
