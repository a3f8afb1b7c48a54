#pragma once

#include <emmintrin.h>

#include <cstdint>
#include <cstring>

#include "raster/bitmap_surface.h"
#include "raster/scan/compositing.h"

// Single pixels of bitmaps, for the inner loops of samplers: no position is checked.

inline uint32_t load32(const void* p) {
    uint32_t v;
    std::memcpy(&v, p, sizeof v);
    return v;
}

inline uint16_t load16(const void* p) {
    uint16_t v;
    std::memcpy(&v, p, sizeof v);
    return v;
}

inline __m128i widen(uint32_t argb) {
    return _mm_unpacklo_epi8(_mm_cvtsi32_si128(argb), _mm_setzero_si128());
}
inline void storeQuad(ColorQuad* quad, __m128i lanes) {
    _mm_storel_epi64(reinterpret_cast<__m128i*>(quad), lanes);
}

// How the pixels of each format become 0xAARRGGBB. 15-bit channels are widened in two ways: kWide maps 0 to 0
// and 31 to 255, kWideOld fills the low bits with ones.
enum TexelKind { kIndexed, kWide, kWideOld, kFull };

template <TexelKind kind>
uint32_t texel(const BitmapSurface& s, const uint8_t* row, int64_t x) {
    if constexpr (kind == kFull) return load32(row + x * 4);
    if constexpr (kind == kIndexed) return s.palette->colors[row[x]];
    const uint32_t p = load16(row + x * 2);
    const uint32_t r = p >> 10 & 31, g = p >> 5 & 31, b = p & 31;
    if constexpr (kind == kWide) return 0xFF000000 | expand5[r] << 16 | expand5[g] << 8 | expand5[b];
    return 0xFF070707 | r << 19 | g << 11 | b << 3;
}

inline const uint8_t* rowAt(const BitmapSurface& s, int64_t y) {
    return s.lockedPixels + y * s.rowBytes;
}
