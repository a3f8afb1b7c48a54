/*
 * Converts between the values that scripts use and those that filters store, bringing numbers into
 * the stored range on the way in. Most functions are plain conversions; those for gradients write
 * the stops and then rebuild the ramp, from which the colours are taken. setColors() sets the
 * number of stops that setAlphas() and setRatios() go by, so it has to come first.
 */
#include "bitmap/filters/filter_settings.h"

#include <algorithm>
#include <numbers>

#include "bitmap/filters/convolution_filter.h"
#include "bitmap/filters/shadow_filters.h"
#include "foundation/numbers.h"

namespace filter_settings {

namespace {

constexpr uint32_t kRgb = 0xFFFFFF;
constexpr int32_t kUnitStrength = 256;

// Fractions are cut off, and NaN or a negative number gives 0.
void setAlphaByte(uint32_t* color, double in255ths) {
    *color = (*color & kRgb) | uint32_t(in255ths > 0 ? std::min(in255ths, 255.0) : 0) << 24;
}

}  // namespace

double blur(double pixels) {
    return std::clamp(pixels, 0.0, 255.0);
}

int32_t quality(int32_t passes) {
    return std::clamp(passes, 0, 15);
}

int32_t matrixSide(int32_t count) {
    return std::clamp(count, 0, ConvolutionFilter::kLargestSide);
}

float mapScale(double pixels) {
    constexpr float kLargest = 65535;
    const auto scale = float(pixels);
    // NaN fails the comparison and so becomes 65535.
    return scale <= kLargest ? std::max(scale, -kLargest) : kLargest;
}

int32_t strength(double factor) {
    // 1.5 is stored as 384; the most is 65280, a strength of 255.
    return std::clamp(truncToInt(factor * kUnitStrength), 0, 255 * kUnitStrength);
}

double strengthOf(int32_t stored) {
    return double(stored) / kUnitStrength;
}

double angle(double degrees) {
    // Whole turns are dropped first: 450 degrees become 90, stored as about 1.5708.
    return double(static_cast<long double>(safeFmod(degrees, 360)) * std::numbers::pi / 180);
}

double degreesOf(double radians) {
    return 180 * radians / std::numbers::pi;
}

void setRgb(uint32_t* color, uint32_t rgb) {
    *color = (*color & ~kRgb) | (rgb & kRgb);
}

void setAlpha(uint32_t* color, double alpha) {
    // Rounds down, unlike setAlphas(): 0.5 gives 127 here and 128 there.
    setAlphaByte(color, alpha * 255);
}

uint32_t rgbOf(uint32_t color) {
    return color & kRgb;
}

double alphaOf(uint32_t color) {
    return (color >> 24) / 255.0;
}

void setType(DropShadowFilter& filter, std::string_view name) {
    filter.inner = name == "inner";
    filter.onTop = !filter.inner && name != "outer";
}

const char* typeOf(const DropShadowFilter& filter) {
    // A movie can set both flags; onTop then wins.
    return filter.onTop ? "full" : filter.inner ? "inner" : "outer";
}

void setColors(GradientFilter& filter, std::span<const double> colors) {
    GradientRecord& stops = filter.stops;
    stops.count = uint8_t(std::min<size_t>(colors.size(), GradientRecord::kMaxStops));
    // Only the RGB part changes, so a stop keeps the alpha it had.
    for (int i = 0; i < stops.count; ++i) setRgb(&stops.colors[i], doubleToInt32(colors[i]));
    filter.buildRamp();
}

void setAlphas(GradientFilter& filter, std::span<const double> alphas) {
    GradientRecord& stops = filter.stops;
    for (size_t i = 0; i < stops.count; ++i)
        setAlphaByte(&stops.colors[i], (i < alphas.size() ? alphas[i] : 1) * 255 + 0.5);
    filter.buildRamp();
}

void setRatios(GradientFilter& filter, std::span<const double> ratios) {
    GradientRecord& stops = filter.stops;
    // Never raises the count: 5 colours with 3 ratios leave 3 stops, and with 8 ratios 5.
    stops.count = uint8_t(std::min<size_t>(ratios.size(), stops.count));
    for (int i = 0; i < stops.count; ++i)
        stops.ratios[i] = uint8_t(std::clamp(doubleToInt32(ratios[i]), 0, 255));
    filter.buildRamp();
}

}  // namespace filter_settings
