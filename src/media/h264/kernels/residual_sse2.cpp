/*
 * Adds residual blocks to 8-bit samples with SSE2. Coefficients are loaded as vectors of four and
 * transposed, so that one transform over the vectors handles four rows at once; a second transpose
 * and transform do the columns. The results are rounded, narrowed with saturation and added to the
 * samples. Both block functions clear their coefficients at the end, while the DC function gets a
 * single value and has nothing to clear.
 */
#include <emmintrin.h>

#include "media/h264/kernels/residual.h"

// The transforms of residual.h for four rows or columns at a time.

namespace {

using Lanes = int32_t __attribute__((vector_size(16)));

Lanes load(const int32_t* from) {
    // This is an aligned load, so coefficient blocks must start at a multiple of 16 bytes.
    return Lanes(_mm_load_si128(reinterpret_cast<const __m128i*>(from)));
}

// Four vectors `step` apart.
void transpose(Lanes* rows, int step) {
    __m128i a = __m128i(rows[0]), b = __m128i(rows[step]);
    __m128i c = __m128i(rows[2 * step]), d = __m128i(rows[3 * step]);
    // `low` becomes a0 b0 a1 b1 and `lowNext` c0 d0 c1 d1; their lower halves together make the
    // first row, a0 b0 c0 d0.
    __m128i low = _mm_unpacklo_epi32(a, b), lowNext = _mm_unpacklo_epi32(c, d);
    __m128i high = _mm_unpackhi_epi32(a, b), highNext = _mm_unpackhi_epi32(c, d);
    rows[0] = Lanes(_mm_unpacklo_epi64(low, lowNext));
    rows[step] = Lanes(_mm_unpackhi_epi64(low, lowNext));
    rows[2 * step] = Lanes(_mm_unpacklo_epi64(high, highNext));
    rows[3 * step] = Lanes(_mm_unpackhi_epi64(high, highNext));
}

// Rounds 4 or 8 results and adds them to samples.
__m128i sum(__m128i samples, Lanes left, Lanes right) {
    // Both packing steps saturate, which replaces an explicit clip: 250 + 20 is stored as 255.
    __m128i residual = _mm_packs_epi32(__m128i((left + 32) >> 6), __m128i((right + 32) >> 6));
    __m128i wide = _mm_unpacklo_epi8(samples, _mm_setzero_si128());
    wide = _mm_adds_epi16(wide, residual);
    return _mm_packus_epi16(wide, wide);
}

void addRow4(uint8_t* to, Lanes row) {
    int32_t samples;
    // Copying exactly four bytes works at any address and leaves the neighbours alone.
    memcpy(&samples, to, 4);
    samples = _mm_cvtsi128_si32(sum(_mm_cvtsi32_si128(samples), row, row));
    memcpy(to, &samples, 4);
}

}  // namespace

void h264AddBlock4x4(uint8_t* to, ptrdiff_t stride, int32_t* c, int) {
    Lanes rows[4] = {load(c), load(c + 4), load(c + 8), load(c + 12)};
    transpose(rows, 1);
    h264Transform4(rows, 1);
    transpose(rows, 1);
    h264Transform4(rows, 1);
    for (int y = 0; y < 4; y++) addRow4(to + y * stride, rows[y]);
    memset(c, 0, 16 * sizeof *c);
}

void h264AddBlock8x8(uint8_t* to, ptrdiff_t stride, int32_t* c, int) {
    Lanes left[8], right[8];  // halves of the rows
    // Each round transforms four whole rows, 0 to 3 and then 4 to 7, in two vectors per row.
    for (int half = 0; half < 8; half += 4) {
        Lanes columns[8];
        for (int y = 0; y < 4; y++) {
            columns[y] = load(c + (half + y) * 8);
            columns[4 + y] = load(c + (half + y) * 8 + 4);
        }
        transpose(columns, 1);
        transpose(columns + 4, 1);
        h264Transform8(columns, 1);
        // Turned back, the first four vectors are the left halves of these rows and the last four
        // the right halves.
        transpose(columns, 1);
        transpose(columns + 4, 1);
        for (int y = 0; y < 4; y++) {
            left[half + y] = columns[y];
            right[half + y] = columns[4 + y];
        }
    }
    h264Transform8(left, 1);
    h264Transform8(right, 1);
    for (int y = 0; y < 8; y++) {
        __m128i* row = reinterpret_cast<__m128i*>(to + y * stride);
        _mm_storel_epi64(row, sum(_mm_loadl_epi64(row), left[y], right[y]));
    }
    memset(c, 0, 64 * sizeof *c);
}

void h264AddDc4x4(uint8_t* to, ptrdiff_t stride, int32_t dc, int) {
    // With only the DC present, the transform would give this value everywhere. The rounding is
    // still to come: 100 adds (100 + 32) >> 6 = 2.
    Lanes row = {dc, dc, dc, dc};
    for (int y = 0; y < 4; y++) addRow4(to + y * stride, row);
}
