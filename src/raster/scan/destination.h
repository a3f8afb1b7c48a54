#pragma once

#include <algorithm>
#include <array>

#include "raster/color_transform.h"
#include "raster/kernels/lanes.h"

class BandPainter;
class Raster;

// Access to the target's pixels in the working colours, for x0 to x1 - 1 of the painter's row.
struct DestinationProcs {
    void (*store)(const BandPainter& painter, int x0, int x1, const ColorQuad* colors, bool opaque) = nullptr;
    void (*fetch)(const BandPainter& painter, int x0, int x1, ColorQuad* colors) = nullptr;
};

// `fetch` reads the target, or gives the colour that the paint starts from.
DestinationProcs chooseDestination(const Raster& raster);

// Stores one pixel. `cover`: how much of it the colour is for, 255 all; the rest stays as it is.
void storePixel(const BandPainter& painter, int x, ColorQuad color, int cover);

// A 5-bit channel as 8 bits.
inline constexpr auto expand5 = [] {
    std::array<uint8_t, 32> table{};
    for (int i = 1; i < 32; ++i) table[i] = uint8_t(i * 8 + 7);
    return table;
}();

uint16_t packPixel15(ColorQuad color);
inline uint32_t packPixel32(ColorQuad color) {
    const __m128i lanes = loadLanes(color);
    return uint32_t(_mm_cvtsi128_si32(_mm_packus_epi16(lanes, lanes)));
}
ColorQuad unpackPixel15(uint16_t pixel);
ColorQuad unpackPixel32(uint32_t pixel);

// At least one pixel. Most runs are short, of lengths that cannot be foreseen: they end no loop.
inline void fillPixels(uint32_t* pixels, int count, uint32_t pixel) {
    constexpr int kAtOnce = 8;
    if (count <= kAtOnce) {
#pragma GCC unroll 8
        for (int i = 0; i < kAtOnce; ++i) pixels[unsigned(i * count) / kAtOnce] = pixel;
        return;
    }
    const __m128i four = _mm_set1_epi32(int(pixel));
    auto store = [=](int i) {
        _mm_storeu_si128(reinterpret_cast<__m128i*>(pixels + i), four);
        _mm_storeu_si128(reinterpret_cast<__m128i*>(pixels + i + 4), four);
    };
    for (int i = 0; i + kAtOnce < count; i += kAtOnce) store(i);
    store(count - kAtOnce);
}
