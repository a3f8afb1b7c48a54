/*
 * Reads colours for bitmap fills along a line of 16.16 positions. nearestSampler(),
 * smoothSampler() and directCopy() choose a run function by surface format, version rules and
 * reduction, and templates fix the texel reader of its inner loop. Samplers yield ColorQuads with
 * 16-bit lanes, while direct copies write finished destination pixels. The run loops advance
 * without bounds checks, so a run must stay inside the bitmap. areaAverage() maps the places
 * around its position back into the bitmap itself, and sampleClamped() serves single places.
 */
#include "raster/fills/bitmap_sampler.h"

#include <emmintrin.h>

#include <algorithm>

#include "raster/kernels/bilinear_weights.h"
#include "raster/kernels/smooth_texels.h"
#include "raster/kernels/texel.h"
#include "raster/scan/cover.h"

namespace {

constexpr int64_t kOnePixel = 1 << 16;

// The run stays in one row and takes one texel after the other.
bool isUnitStep(SamplePosition at, SamplePosition step, int count) {
    // Compares the place one step past the run with the start. The drift from an exact pace of one
    // texel only grows along a run, and in one direction, so if the end shows none, no place
    // before it does. With u = 16384, a step of 65600 and 100 pixels, the end is 6576384 >> 16 =
    // 100: a unit run, although the step is not exactly 65536.
    return step.v == 0 && (at.u + step.u * count) >> 16 == (at.u >> 16) + count;
}

// Calls put(i, texel) for the nearest texels of a run.
template <TexelKind kind, typename Put>
void forNearest(const BitmapSampling& sampling, SamplePosition at, int count, Put put) {
    const BitmapSurface& s = *sampling.surface;
    const SamplePosition step = sampling.step();
    // A unit run needs one row lookup and no fractions, and gives the same texels as the general
    // loop.
    if (isUnitStep(at, step, count)) {
        const uint8_t* row = rowAt(s, at.v >> 16);
        const int64_t x = at.u >> 16;
        for (int i = 0; i < count; ++i) put(i, texel<kind>(s, row, x + i));
        return;
    }
    for (int i = 0; i < count; ++i, at.u += step.u, at.v += step.v)
        put(i, texel<kind>(s, rowAt(s, at.v >> 16), at.u >> 16));
}

// Pictures of a decoder come row by row: one row that covers the run, or single pixels where it is turned.
template <typename Put>
void forAttached(const BitmapSampling& sampling, SamplePosition at, int count, Put put) {
    constexpr int64_t kMostColumns = 1024;
    PixelSource& source = *sampling.surface->attachment;
    const SamplePosition step = sampling.step();
    const int first = static_cast<int>(at.u >> 16);
    // Counts the columns from the first to the last texel, skipped ones included: a step of 2.0
    // from column 0 over 512 pixels gives 1022 - 0 + 1 = 1023, which still fits the buffer.
    const int64_t columns = ((at.u + step.u * (count - 1)) >> 16) - first + 1;
    // A single fetch needs one row, ascending columns, so that no index falls below 0, and a span
    // within the stack buffer. Otherwise each pixel costs a fetch of its own.
    if (step.v == 0 && step.u >= 0 && columns <= kMostColumns) {
        uint32_t row[kMostColumns];
        source.fetchRow(first, static_cast<int>(at.v >> 16), static_cast<int>(columns), row);
        for (int i = 0; i < count; ++i, at.u += step.u) put(i, row[(at.u >> 16) - first]);
        return;
    }
    for (int i = 0; i < count; ++i, at.u += step.u, at.v += step.v) {
        uint32_t pixel;
        source.fetchRow(static_cast<int>(at.u >> 16), static_cast<int>(at.v >> 16), 1, &pixel);
        put(i, pixel);
    }
}

template <TexelKind kind>
void sampleNearestRun(const BitmapSampling& sampling, SamplePosition at, int count, ColorQuad* colors) {
    forNearest<kind>(sampling, at, count, [&](int i, uint32_t argb) { storeQuad(colors + i, widen(argb)); });
}

void sampleAttachedRun(const BitmapSampling& sampling, SamplePosition at, int count, ColorQuad* colors) {
    forAttached(sampling, at, count, [&](int i, uint32_t argb) { storeQuad(colors + i, widen(argb)); });
}

// Formats without a texel reader in this table of kinds are read through the surface, one call for
// each pixel.
void samplePackedRun(const BitmapSampling& sampling, SamplePosition at, int count, ColorQuad* colors) {
    const SamplePosition step = sampling.step();
    for (int i = 0; i < count; ++i, at.u += step.u, at.v += step.v)
        colors[i] =
            sampling.surface->sampleNearest(static_cast<int>(at.u >> 16), static_cast<int>(at.v >> 16));
}

// A texel with its right, lower and lower right neighbours; at the last column and row those are the first
// ones.
struct Texels {
    uint32_t t00, t10, t01, t11;
};

template <TexelKind kind>
Texels texelsAt(const BitmapSurface& s, SamplePosition at) {
    const int64_t x = at.u >> 16, y = at.v >> 16;
    // In a bitmap one texel wide, column 0 is also the last, so the texel becomes its own right
    // neighbour; one row is treated alike.
    const int64_t right = x == s.width - 1 ? 0 : x + 1;
    const uint8_t* row = rowAt(s, y);
    const uint8_t* below = y == s.height - 1 ? s.lockedPixels : row + s.rowBytes;
    return {texel<kind>(s, row, x), texel<kind>(s, row, right), texel<kind>(s, below, x),
            texel<kind>(s, below, right)};
}

// The weighted sum of four texels in lanes 0 to 3; it must fit into 16 bits.
__m128i weigh(const Texels& t, int w00, int w10, int w01, int w11) {
    // Spreads two pixels over eight 16-bit lanes, the left one in the low half; weights() below
    // must keep the same order.
    auto pair = [](uint32_t left, uint32_t right) {
        const __m128i both = _mm_unpacklo_epi32(_mm_cvtsi32_si128(left), _mm_cvtsi32_si128(right));
        return _mm_unpacklo_epi8(both, _mm_setzero_si128());
    };
    auto weights = [](int left, int right) {
        return _mm_unpacklo_epi64(_mm_set1_epi16(static_cast<int16_t>(left)),
                                  _mm_set1_epi16(static_cast<int16_t>(right)));
    };
    // Only the low 16 bits of each product are kept. Weights that add up to 256 give at most 255 *
    // 256 = 65280, so nothing is lost.
    const __m128i sum = _mm_add_epi16(_mm_mullo_epi16(pair(t.t00, t.t10), weights(w00, w10)),
                                      _mm_mullo_epi16(pair(t.t01, t.t11), weights(w01, w11)));
    // The upper half holds the right column's products. Folding it down completes lanes 0 to 3;
    // the upper lanes then hold nothing of use.
    return _mm_add_epi16(sum, _mm_unpackhi_epi64(sum, sum));
}

// Up to version 7: fractions in eighths.
template <TexelKind kind>
void sampleEighths(const BitmapSampling& sampling, SamplePosition at, int count, ColorQuad* colors) {
    const SamplePosition step = sampling.step();
    for (int i = 0; i < count; ++i, at.u += step.u, at.v += step.v) {
        // The top three bits of each fraction pick the weights: one half is 32768, and 32768 >> 13
        // = 4. The mask drops the whole texel number.
        const BilinearWeights& w = kBilinearWeights[at.u >> 13 & 7][at.v >> 13 & 7];
        const __m128i sum = weigh(texelsAt<kind>(*sampling.surface, at), w[0], w[1], w[2], w[3]);
        storeQuad(colors + i, _mm_srli_epi16(sum, 3));
    }
}

// From version 8: fractions of 8 bits.
template <TexelKind kind>
void sampleSmooth(const BitmapSampling& sampling, SamplePosition at, int count, ColorQuad* colors) {
    const SamplePosition step = sampling.step();
    for (int i = 0; i < count; ++i, at.u += step.u, at.v += step.v) {
        const int fx = at.u >> 8 & 255, fy = at.v >> 8 & 255;
        // Three weights are rounded down and the fourth takes the rest, so they add up to exactly
        // 256 and an even area keeps its colour. With fx = fy = 1 they are 254, 0, 0 and 2.
        const int w00 = (256 - fx) * (256 - fy) >> 8, w10 = fx * (256 - fy) >> 8, w01 = (256 - fx) * fy >> 8;
        const __m128i sum =
            weigh(texelsAt<kind>(*sampling.surface, at), w00, w10, w01, 256 - w00 - w10 - w01);
        storeQuad(colors + i, _mm_srli_epi16(sum, 8));
    }
}

// 32-bit bitmaps of ordinary size, from version 8: fractions of 7 bits, all in 16-bit lanes.
struct alignas(16) LanePair {
    int16_t left[4], right[4];
};

// Entry f holds 128 - f four times for the left pixel and f four times for the right one, in the
// order of two unpacked neighbours. The aligned load in sampleSmooth32() relies on the alignment
// of LanePair.
constexpr auto kColumnWeights = [] {
    std::array<LanePair, 128> table{};
    for (int16_t f = 0; f < 128; ++f) {
        for (int lane = 0; lane < 4; ++lane) {
            table[f].left[lane] = static_cast<int16_t>(128 - f);
            table[f].right[lane] = f;
        }
    }
    return table;
}();

void sampleSmooth32(const BitmapSampling& sampling, SamplePosition at, int count, ColorQuad* colors) {
    const BitmapSurface& s = *sampling.surface;
    const SamplePosition step = sampling.step();
    const int64_t lastColumn = s.width - 1, lastRow = s.height - 1;
    for (int i = 0; i < count; ++i, at.u += step.u, at.v += step.v) {
        const int64_t x = at.u >> 16, y = at.v >> 16;
        const uint8_t* row = rowAt(s, y);
        const uint8_t* below = y == lastRow ? s.lockedPixels : row + s.rowBytes;
        __m128i upper, lower;
        // Eight bytes hold the texel and its right neighbour. In the last column they would reach
        // past the row's last texel, so the pair is put together from two loads, the second from
        // column 0.
        if (x != lastColumn) {
            upper = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(row + x * 4));
            lower = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(below + x * 4));
        } else {
            upper =
                _mm_unpacklo_epi32(_mm_cvtsi32_si128(load32(row + x * 4)), _mm_cvtsi32_si128(load32(row)));
            lower = _mm_unpacklo_epi32(_mm_cvtsi32_si128(load32(below + x * 4)),
                                       _mm_cvtsi32_si128(load32(below)));
        }
        const __m128i columns =
            _mm_load_si128(reinterpret_cast<const __m128i*>(&kColumnWeights[at.u >> 9 & 127]));
        // Splits each column weight between the rows. Taking the upper part as the remainder keeps
        // the four weights at exactly 128 * 128 = 16384. For fractions 32 across and 64 down, the
        // columns weigh 96 and 32, and each row gets 6144 and 2048.
        const __m128i lowerWeights = _mm_mullo_epi16(columns, _mm_set1_epi16(at.v >> 9 & 127));
        const __m128i upperWeights = _mm_sub_epi16(_mm_slli_epi16(columns, 7), lowerWeights);
        // A byte beside itself is the byte times 257.
        const __m128i sum = _mm_add_epi16(_mm_mulhi_epu16(_mm_unpacklo_epi8(upper, upper), upperWeights),
                                          _mm_mulhi_epu16(_mm_unpacklo_epi8(lower, lower), lowerWeights));
        // A byte of 255 becomes 65535, and at full weight 65535 * 16384 >> 16 = 16383, then 16383
        // >> 6 = 255. Rounding down four parts takes off less than 4, too little to turn 255 into
        // 254.
        storeQuad(colors + i, _mm_srli_epi16(_mm_add_epi16(sum, _mm_unpackhi_epi64(sum, sum)), 6));
    }
}

// Four pixels at once, where the right and lower neighbours stand beside and below.
void sampleSmooth32ByFours(const BitmapSampling& sampling, SamplePosition at, int count, ColorQuad* colors) {
    const BitmapSurface& s = *sampling.surface;
    const SamplePosition step = sampling.step();
    // Moves position, output and remaining count together, so that either loop can continue where
    // the other stopped.
    auto pass = [&](int n) {
        at = {at.u + step.u * n, at.v + step.v * n};
        colors += n;
        count -= n;
    };
    while (count > 0) {
        pass(smoothTexelsAvx2({s.lockedPixels, s.rowBytes, s.width - 1, s.height - 1, int32_t(at.u),
                               int32_t(at.v), int32_t(step.u), int32_t(step.v), count},
                              colors));
        // The kernel reports how many pixels it did and may stop before the end. Up to four then
        // go one by one before it is tried again, so the loop advances even if the kernel did
        // none. With nothing left, this is 0 and the calls do nothing.
        const int others = std::min(count, 4);
        sampleSmooth32(sampling, at, others, colors);
        pass(others);
    }
}

// Averages the texels under one destination pixel, each weighted by its share in both directions,
// and reads only every down-th row and across-th column of large areas.
template <TexelKind kind>
ColorQuad areaAverage(const BitmapSampling& sampling, SamplePosition at) {
    const BitmapSurface& s = *sampling.surface;
    const Cover columns(at.u, sampling.coverU), rows(at.v, sampling.coverV);
    auto place = [&](int64_t i, int64_t size) {
        // As an unsigned number a negative place exceeds every size, so one comparison tests both
        // ends.
        if (static_cast<uint64_t>(i) < static_cast<uint64_t>(size)) return i;
        if (sampling.clipped) return std::clamp<int64_t>(i, 0, size - 1);
        // The remainder takes the sign of i: -1 % 10 is -1, which then becomes column 9.
        i %= size;
        return i < 0 ? i + size : i;
    };
    // Cover::stride keeps the sums within 32 bits.
    const __m128i zero = _mm_setzero_si128();
    __m128i sums = zero;
    uint32_t total = 0;
    const int64_t down = Cover::stride(rows.first, rows.last, sampling.mostRead),
                  across = Cover::stride(columns.first, columns.last, sampling.mostRead);
    for (int64_t y = rows.first; y <= rows.last; y += down) {
        const uint8_t* row = rowAt(s, place(y, s.height));
        for (int64_t x = columns.first; x <= columns.last; x += across) {
            const uint32_t argb = texel<kind>(s, row, place(x, s.width));
            // Skipped before its weight is counted, so a transparent texel does not thin out the
            // average of the others.
            if (argb >> 24 == 0 && sampling.skipTransparent) continue;
            const uint32_t weight = rows.weight(y, columns.weight(x, 256));
            // The product must fit into 16 bits, which holds for weights up to 257, as 255 * 257 =
            // 65535. Only the sums are 32 bits wide.
            const __m128i part = _mm_mullo_epi16(widen(argb), _mm_set1_epi16(static_cast<int16_t>(weight)));
            sums = _mm_add_epi32(sums, _mm_unpacklo_epi16(part, zero));
            total += weight;
        }
    }
    alignas(16) uint32_t lanes[4];
    _mm_store_si128(reinterpret_cast<__m128i*>(lanes), sums);
    // A sum of alpha above 0 means that some weight was counted, so the division by total is
    // sound.
    if (lanes[3] != 0) {
        // Up to a total of 65535 the average is a multiplication by a truncated reciprocal, which
        // can end one lower than a division. For total 768 the reciprocal is 21845, and an even
        // 255 gives 195840 * 21845 >> 24 = 254. Replacing either form by the other changes
        // pictures.
        const uint64_t reciprocal = 0x1000000 / total;
        auto average = [&](uint32_t sum) {
            return static_cast<uint16_t>(total > 65535 ? sum / total : sum * reciprocal >> 24);
        };
        return {average(lanes[0]), average(lanes[1]), average(lanes[2]), average(lanes[3])};
    }
    // Texels were weighed but all were transparent, so the result is empty. If none counted, or
    // transparent ones are to be left out, the first covered texel is used, clamped to the bitmap
    // even when it repeats.
    if (total != 0 && !sampling.skipTransparent) return {};
    ColorQuad color;
    storeQuad(&color, widen(texel<kind>(s, rowAt(s, std::clamp<int64_t>(rows.first, 0, s.height - 1)),
                                        std::clamp<int64_t>(columns.first, 0, s.width - 1))));
    return color;
}

template <TexelKind kind>
void sampleAverages(const BitmapSampling& sampling, SamplePosition at, int count, ColorQuad* colors) {
    const SamplePosition step = sampling.step();
    for (int i = 0; i < count; ++i, at.u += step.u, at.v += step.v)
        colors[i] = areaAverage<kind>(sampling, at);
}

// Keeps the top five bits of each colour and drops alpha: 0xFFFF8040 becomes 0x7C00 | 0x200 | 8 =
// 0x7E08.
uint16_t to15(uint32_t argb) {
    return static_cast<uint16_t>((argb >> 9 & 0x7C00) | (argb >> 6 & 0x3E0) | (argb >> 3 & 0x1F));
}

template <TexelKind kind>
void copy32(const BitmapSampling& sampling, SamplePosition at, int count, uint8_t* pixels) {
    auto* out = reinterpret_cast<uint32_t*>(pixels);
    // Alpha is forced to 255, whatever the texel holds.
    forNearest<kind>(sampling, at, count, [&](int i, uint32_t argb) { out[i] = argb | 0xFF000000; });
}

template <TexelKind kind>
void copy15(const BitmapSampling& sampling, SamplePosition at, int count, uint8_t* pixels) {
    auto* out = reinterpret_cast<uint16_t*>(pixels);
    forNearest<kind>(sampling, at, count, [&](int i, uint32_t argb) { out[i] = to15(argb); });
}

void copyAttached32(const BitmapSampling& sampling, SamplePosition at, int count, uint8_t* pixels) {
    auto* out = reinterpret_cast<uint32_t*>(pixels);
    // A unit run is fetched straight into the destination, without the stack buffer and its limit
    // on columns. Both ways leave the alpha as the source delivers it.
    if (isUnitStep(at, sampling.step(), count)) {
        return sampling.surface->attachment->fetchRow(int(at.u >> 16), int(at.v >> 16), count, out);
    }
    forAttached(sampling, at, count, [&](int i, uint32_t argb) { out[i] = argb; });
}

void copyAttached15(const BitmapSampling& sampling, SamplePosition at, int count, uint8_t* pixels) {
    auto* out = reinterpret_cast<uint16_t*>(pixels);
    forAttached(sampling, at, count, [&](int i, uint32_t argb) { out[i] = to15(argb); });
}

}  // namespace

// A view counts even without pixels of its own, and an attached surface needs only its source.
// isReadable() instead asks for locked pixels.
bool isDrawable(const BitmapSurface* s) {
    if (!s || s->width < 1 || s->height < 1) return false;
    return s->format == kSurfaceAttached ? s->attachment != nullptr : s->isView || s->pixels;
}

bool isReadable(const BitmapSurface* s) {
    if (!s || s->width < 1 || s->height < 1) return false;
    return s->format == kSurfaceAttached ? s->attachment != nullptr : s->lockedPixels != nullptr;
}

BitmapSampler nearestSampler(const BitmapSurface& surface) {
    switch (surface.format) {
        case kPalette8:
            return sampleNearestRun<kIndexed>;
        case kSurface15:
            return sampleNearestRun<kWide>;
        case kSurface32:
            return sampleNearestRun<kFull>;
        case kSurfaceAttached:
            return sampleAttachedRun;
        default:
            return samplePackedRun;
    }
}

// Old rules take eighths even for a reduced bitmap; averages need the new rules, high quality and
// a real reduction together.
BitmapSampler smoothSampler(const BitmapSampling& sampling, bool highQualityReduction, bool hasAvx2) {
    struct Family {
        BitmapSampler indexed, wide, full;
    };
    static constexpr Family kEighths{sampleEighths<kIndexed>, sampleEighths<kWideOld>, sampleEighths<kFull>};
    static constexpr Family kSmooth{sampleSmooth<kIndexed>, sampleSmooth<kWide>, sampleSmooth<kFull>};
    static constexpr Family kAverages{sampleAverages<kIndexed>, sampleAverages<kWide>, sampleAverages<kFull>};

    const BitmapSurface& s = *sampling.surface;
    // More than one texel under a destination pixel in either direction is enough.
    const bool reduces = sampling.coverU > kOnePixel || sampling.coverV > kOnePixel;
    const Family& family = !sampling.version8Rules           ? kEighths
                           : highQualityReduction && reduces ? kAverages
                                                             : kSmooth;
    switch (s.format) {
        case kPalette8:
            return family.indexed;
        case kSurface15:
            return family.wide;
        case kSurface32:
            // The 7-bit loops round differently from sampleSmooth, so these limits decide the
            // picture and not just the speed. abs() allows for a negative rowBytes. The AVX2
            // kernel takes 32-bit 16.16 positions, which reach texel 32767: rowBytes bounds the
            // columns at four bytes each, and the height has its own test.
            if (&family == &kSmooth && std::abs(s.rowBytes) <= 32767 && s.width > 1 && s.height > 1)
                return hasAvx2 && s.height <= 32767 ? sampleSmooth32ByFours : sampleSmooth32;
            return family.full;
        default:
            // Attached and other formats have no smooth loop, so they get nearest texels even when
            // smoothing is wanted.
            return nearestSampler(s);
    }
}

// Every destination other than kPixels15 gets 32-bit pixels. For a null result the caller has to
// go through a sampler.
DirectCopy directCopy(const BitmapSurface& surface, PixelFormat destination) {
    const bool is15 = destination == kPixels15;
    switch (surface.format) {
        case kPalette8:
            return is15 ? copy15<kIndexed> : copy32<kIndexed>;
        case kSurface15:
            return is15 ? copy15<kWide> : copy32<kWide>;
        case kSurface32:
            return is15 ? copy15<kFull> : copy32<kFull>;
        case kSurfaceAttached:
            return is15 ? copyAttached15 : copyAttached32;
        default:
            return nullptr;
    }
}

ColorQuad sampleClamped(const BitmapSampling& sampling, SamplePosition at) {
    const BitmapSurface& s = *sampling.surface;
    if (!sampling.smooth) {
        // The shift rounds down, so a place just left of the bitmap gives -1 and is clamped to
        // column 0.
        auto texel = [](int64_t v, int size) {
            return static_cast<int>(std::clamp<int64_t>(v >> 16, 0, size - 1));
        };
        return s.sampleNearest(texel(at.u, s.width), texel(at.v, s.height));
    }
    // Smooth places go on unclamped, and the surface gets the full fractions.
    if (!sampling.version8Rules) return s.sampleBilinear(at.u, at.v);
    return s.sampleFiltered(at.u, at.v, sampling.coverU, sampling.coverV, sampling.skipTransparent,
                            sampling.mostRead);
}
