/*
 * Blends eight pixels at a time over those below, with short cuts for groups that are wholly clear
 * or wholly opaque.
 */
#include <immintrin.h>

#include "bitmap/data/pixel_rows.h"

void rowOverAvx2(const uint32_t* source, uint32_t* below, int32_t count) {
    const __m256i alphas = _mm256_set1_epi32(int(0xFF000000)), even = _mm256_set1_epi16(255);
    const __m256i alphaToLanes = _mm256_broadcastsi128_si256(
        _mm_setr_epi8(3, -1, 3, -1, 7, -1, 7, -1, 11, -1, 11, -1, 15, -1, 15, -1));
    for (int32_t x = 0; x < count; x += 8) {
        auto* to = reinterpret_cast<__m256i*>(below + x);
        __m256i s = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(source + x));
        if (_mm256_testz_si256(s, alphas)) continue;
        if (!_mm256_testc_si256(s, alphas)) {
            // Each pixel's alpha fills two 16-bit lanes, one for each pair of channels that `low`
            // and `high` handle.
            const __m256i alpha = _mm256_shuffle_epi8(s, alphaToLanes);
            // Alpha 128 keeps 128/256 of what is below; alpha 0 keeps all.
            const __m256i factor = _mm256_sub_epi16(_mm256_set1_epi16(256), alpha);
            const __m256i d = _mm256_loadu_si256(to);
            const __m256i low = _mm256_srli_epi16(_mm256_mullo_epi16(_mm256_and_si256(d, even), factor), 8);
            const __m256i high =
                _mm256_andnot_si256(even, _mm256_mullo_epi16(_mm256_srli_epi16(d, 8), factor));
            // Clears colour that has no alpha, so such pixels add nothing.
            s = _mm256_andnot_si256(_mm256_cmpeq_epi16(alpha, _mm256_setzero_si256()), s);
            s = _mm256_adds_epu8(s, _mm256_or_si256(low, high));
        }
        _mm256_storeu_si256(to, s);
    }
}
