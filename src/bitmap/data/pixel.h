#pragma once

#include <algorithm>
#include <cstdint>

#include "raster/color_transform.h"
#include "raster/raster_target.h"

// Arithmetic on one pixel, 0xAARRGGBB.
//
// Bitmaps store colours premultiplied by alpha; scripts see straight ones. Movies are compared to the last
// bit and several roundings are in use side by side, so each has a name here. An opaque bitmap always holds
// alpha 255. A transparent one may hold a colour above its alpha: results then stop at 255.

constexpr uint32_t kOpaque = 0xFF000000;

constexpr uint32_t alphaOf(uint32_t pixel) {
    return pixel >> 24;
}
constexpr uint32_t redOf(uint32_t pixel) {
    return pixel >> 16 & 255;
}
constexpr uint32_t greenOf(uint32_t pixel) {
    return pixel >> 8 & 255;
}
constexpr uint32_t blueOf(uint32_t pixel) {
    return pixel & 255;
}
constexpr uint32_t makePixel(uint32_t alpha, uint32_t red, uint32_t green, uint32_t blue) {  // each to 255
    return alpha << 24 | red << 16 | green << 8 | blue;
}

// Two channels are worked on at once, each in one half of a word.
constexpr uint32_t kEvenChannels = 0x00FF00FF;

// All four channels times alpha / 255: t = c * alpha + bias, (t + (t >> 8) + 1) >> 8.
template <uint32_t bias>
constexpr uint32_t scalePixelBy255ths(uint32_t pixel, uint32_t alpha) {
    auto scale = [alpha](uint32_t two) {
        const uint32_t t = (two & kEvenChannels) * alpha + bias * 0x10001;
        return (t + (t >> 8 & kEvenChannels) + 0x10001) >> 8 & kEvenChannels;
    };
    return scale(pixel) | scale(pixel >> 8) << 8;
}
constexpr uint32_t scalePixelAlpha(uint32_t pixel, uint32_t alpha) {  // to the nearest
    return scalePixelBy255ths<127>(pixel, alpha);
}
constexpr uint32_t scalePixelAlphaDown(uint32_t pixel, uint32_t alpha) {  // rounded down
    return scalePixelBy255ths<0>(pixel, alpha);
}

// All four channels: c * factor >> 8, for a factor of 0 to 256.
constexpr uint32_t scalePixelBy256ths(uint32_t pixel, uint32_t factor) {
    return ((pixel & kEvenChannels) * factor >> 8 & kEvenChannels) |
           ((pixel >> 8 & kEvenChannels) * factor & ~kEvenChannels);
}

constexpr uint32_t premultiplyPixel(uint32_t straight) {
    return scalePixelAlpha(straight | kOpaque, alphaOf(straight));
}

inline uint32_t unmultiplyPixel(uint32_t pixel) {
    const uint32_t alpha = alphaOf(pixel);
    if (alpha == 255) return pixel;
    const uint32_t reciprocal = unpremultiplyReciprocals[alpha];
    auto straight = [reciprocal](uint32_t c) { return std::min((c * reciprocal + 127) >> 8, 255u); };
    return makePixel(alpha, straight(redOf(pixel)), straight(greenOf(pixel)), straight(blueOf(pixel)));
}

// s + ((256 - alpha of s) * d >> 8) in every channel. A source of alpha 0 changes nothing.
constexpr uint32_t pixelOver(uint32_t source, uint32_t below) {
    if (alphaOf(source) == 0) return below;
    const uint32_t rest = scalePixelBy256ths(below, 256 - alphaOf(source));
    auto add = [](uint32_t a, uint32_t b) {
        const uint32_t sum = (a & kEvenChannels) + (b & kEvenChannels);
        return (sum | (sum >> 8 & 0x10001) * 255) & kEvenChannels;
    };
    return add(source, rest) | add(source >> 8, rest >> 8) << 8;
}

// --- Pixels of 32-bit targets

inline bool isTransparent(const RasterTarget& target) {
    return target.pixelFormat() == kPixels32Alpha;
}

// What the target stores for a straight colour.
inline uint32_t storedPixel(const RasterTarget& target, uint32_t straight) {
    return isTransparent(target) ? premultiplyPixel(straight) : straight | kOpaque;
}

inline uint32_t* pixelAddress(const RasterTarget& target, int32_t x, int32_t y) {
    return reinterpret_cast<uint32_t*>(target.pixels() + ptrdiff_t{y} * target.rowBytes()) + x;
}

inline Rect boundsOf(const RasterTarget& target) {
    return {0, target.width(), 0, target.height()};
}
