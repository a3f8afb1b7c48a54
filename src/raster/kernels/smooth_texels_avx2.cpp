/*
 * Blends each pixel from four neighbouring texels, weighted by the fractions of its position, four
 * pixels per round. gather() fetches left and right texels from the upper row and from the one
 * below it, spread() lines the weights up with their channels, and weigh() adds the two rows.
 * Pixels 0 and 2 go through this apart from 1 and 3, since channels widened to 16 bits fill two
 * registers.
 */
#include "raster/kernels/smooth_texels.h"

#include <immintrin.h>

namespace {

// Spreads what belongs to the left and to the right texel of a pixel, 16 bits each, to their four lanes: of
// pixels 0 and 2, and of 1 and 3.
__m256i spread(__m256i pairs, int firstByte) {
    // Byte shuffles cannot cross the 128-bit halves, so the lower half takes pixel 0 from bytes 0
    // to 3 and the upper one pixel 2 from bytes 8 to 11. A `firstByte` of 4 moves both on to
    // pixels 1 and 3.
    const __m256i even = _mm256_setr_epi8(0, 1, 0, 1, 0, 1, 0, 1, 2, 3, 2, 3, 2, 3, 2, 3, 8, 9, 8, 9, 8, 9, 8,
                                          9, 10, 11, 10, 11, 10, 11, 10, 11);
    return _mm256_shuffle_epi8(pairs, _mm256_add_epi8(even, _mm256_set1_epi8(char(firstByte))));
}

// The texels at four places, each with its right neighbour. Some processors are very slow to gather by
// themselves.
__m256i gather(const uint8_t* pixels, __m128i places) {
    auto pair = [=](int first, int second) {
        const __m128i a = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(pixels + first));
        return _mm_castps_si128(
            _mm_loadh_pi(_mm_castsi128_ps(a), reinterpret_cast<const __m64*>(pixels + second)));
    };
    return _mm256_set_m128i(pair(_mm_extract_epi32(places, 2), _mm_extract_epi32(places, 3)),
                            pair(_mm_extract_epi32(places, 0), _mm_extract_epi32(places, 1)));
}

// The sum of upper and lower texels by weight. A byte beside itself is the byte times 257.
__m256i weigh(__m256i upper, __m256i lower, __m256i columns, __m256i down) {
    const __m256i lowerWeights = _mm256_mullo_epi16(columns, down);
    // This is columns * (128 - down), so the four weights of a pixel add up to 128 * 128 = 16384.
    const __m256i upperWeights = _mm256_sub_epi16(_mm256_slli_epi16(columns, 7), lowerWeights);
    return _mm256_add_epi16(_mm256_mulhi_epu16(upper, upperWeights), _mm256_mulhi_epu16(lower, lowerWeights));
}

}  // namespace

int smoothTexelsAvx2(const SmoothRun& run, ColorQuad* colors) {
    const __m128i numbers = _mm_setr_epi32(0, 1, 2, 3), fraction = _mm_set1_epi32(127);
    const __m128i stepU = _mm_set1_epi32(run.stepU), stepV = _mm_set1_epi32(run.stepV);
    const __m128i lastColumn = _mm_set1_epi32(run.lastColumn), lastRow = _mm_set1_epi32(run.lastRow);
    const __m128i rowBytes = _mm_set1_epi32(run.rowBytes);
    __m128i u = _mm_add_epi32(_mm_set1_epi32(run.u), _mm_mullo_epi32(stepU, numbers));
    __m128i v = _mm_add_epi32(_mm_set1_epi32(run.v), _mm_mullo_epi32(stepV, numbers));
    int done = 0;
    for (; done + 4 <= run.count; done += 4) {
        const __m128i x = _mm_srai_epi32(u, 16), y = _mm_srai_epi32(v, 16);
        // Equality is enough only while positions stay inside the bitmap: one beyond the last
        // column or row would be read.
        if (_mm_movemask_epi8(_mm_or_si128(_mm_cmpeq_epi32(x, lastColumn), _mm_cmpeq_epi32(y, lastRow))))
            break;
        const __m128i place = _mm_add_epi32(_mm_mullo_epi32(y, rowBytes), _mm_slli_epi32(x, 2));
        const __m256i upper = gather(run.pixels, place), lower = gather(run.pixels + run.rowBytes, place);

        // The upper seven bits of the fraction: u = 0x18000 gives x = 1 and a weight of 64 for
        // either side.
        const __m128i right = _mm_and_si128(_mm_srli_epi32(u, 9), fraction);
        const __m128i left = _mm_sub_epi32(_mm_set1_epi32(128), right);
        const __m128i below = _mm_and_si128(_mm_srli_epi32(v, 9), fraction);
        const __m256i columns = _mm256_broadcastsi128_si256(_mm_or_si128(left, _mm_slli_epi32(right, 16)));
        const __m256i down = _mm256_broadcastsi128_si256(_mm_or_si128(below, _mm_slli_epi32(below, 16)));

        const __m256i even = weigh(_mm256_unpacklo_epi8(upper, upper), _mm256_unpacklo_epi8(lower, lower),
                                   spread(columns, 0), spread(down, 0));
        const __m256i odd = weigh(_mm256_unpackhi_epi8(upper, upper), _mm256_unpackhi_epi8(lower, lower),
                                  spread(columns, 4), spread(down, 4));
        const __m256i sum =
            _mm256_add_epi16(_mm256_unpacklo_epi64(even, odd), _mm256_unpackhi_epi64(even, odd));
        // For four texels of 255 the exact sum is 65535 * 16384 / 65536 = 16383.75. Four roundings
        // down leave at least 16380, which still gives 255.
        _mm256_storeu_si256(reinterpret_cast<__m256i*>(colors + done), _mm256_srli_epi16(sum, 6));
        u = _mm_add_epi32(u, _mm_slli_epi32(stepU, 2));
        v = _mm_add_epi32(v, _mm_slli_epi32(stepV, 2));
    }
    return done;
}
