#pragma once

#include <emmintrin.h>

#include "raster/color_transform.h"

// Arithmetic on the four lanes of a working pixel at once.

inline __m128i loadLanes(const ColorQuad& c) {
    return _mm_loadl_epi64(reinterpret_cast<const __m128i*>(&c));
}

inline ColorQuad toQuad(__m128i lanes) {
    ColorQuad c;
    _mm_storel_epi64(reinterpret_cast<__m128i*>(&c), lanes);
    return c;
}

inline ColorQuad addQuads(const ColorQuad& a, const ColorQuad& b) {
    return toQuad(_mm_add_epi16(loadLanes(a), loadLanes(b)));
}

inline ColorQuad scaleQuad(const ColorQuad& c, int factor) {
    return toQuad(_mm_mullo_epi16(loadLanes(c), _mm_set1_epi16(short(factor))));
}

// Each lane shifted right and cut to 8 bits.
inline ColorQuad shiftQuad(const ColorQuad& c, int shift) {
    return toQuad(_mm_and_si128(_mm_srl_epi16(loadLanes(c), _mm_cvtsi32_si128(shift)), _mm_set1_epi16(255)));
}

// `source` over `below`.
inline ColorQuad overQuad(const ColorQuad& source, const ColorQuad& below) {
    const __m128i factor = _mm_set1_epi16(short(256 - source.alpha));
    const __m128i rest = _mm_srli_epi16(_mm_mullo_epi16(loadLanes(below), factor), 8);
    return toQuad(_mm_add_epi16(loadLanes(source), rest));
}
