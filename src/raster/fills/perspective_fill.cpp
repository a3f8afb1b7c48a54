/*
 * Paints a bitmap in perspective. u, v and t are linear in x and y, and dividing u and v by t
 * gives the place in the bitmap, so forPositions divides anew at each pixel. Preparation locks the
 * surface, builds the colour table and picks a sampler for the surface's format, so a change of
 * format or smoothing calls for a new one. The span, blended and single-pixel procedures all go
 * through perspectiveColorRun, which checks the bitmap, samples it and applies the table.
 */
#include "raster/fills/perspective_fill.h"

#include <xmmintrin.h>

#include <algorithm>

#include "raster/fills/bitmap_sampler.h"
#include "raster/kernels/texel.h"
#include "raster/scan/band_painter.h"
#include "raster/scan/compositing.h"

namespace {

// Where one side of the bitmap is read: a texel, and how far on to the next one, in 1/65536.
struct Place {
    int32_t texel, fraction, next;
};

int32_t positionOn(const TextureMapping::Side& side, int32_t v) {
    // Clamped sides count `v` in 1/65536 of a texel, repeating ones in 1/65536 of a whole repeat,
    // of which only the fraction matters. With a repeating limit of 63, 0x18000 keeps 0x8000 and
    // gives 31.5 texels. The product fits 32 bits for limits up to 32768.
    if (side.isClamped()) return std::clamp(v, 0, side.limit);
    return (v & 0xFFFF) * side.limit;
}

Place placeOn(const TextureMapping::Side& side, int32_t v) {
    const int32_t at = positionOn(side, v);
    // `next` is not wrapped: with a repeating limit of 63 the texel is at most 62 and `next` 63,
    // so the bitmap needs a texel at `limit` itself. With a limit of 0 the same texel is read
    // twice.
    return {at >> 16, at & 0xFFFF, (at >> 16) + (side.limit > 0 ? 1 : 0)};
}

// Calls put(i, u, v) with the texture position of each pixel.
template <typename Put>
void forPositions(const TextureMapping& m, float x, float y, int count, Put put) {
    // One addition moves u, v and t on together. Its rounding adds up along the run, which is why
    // long spans are better cut into pieces.
    __m128 at = _mm_setr_ps(m.u.at(x, y), m.v.at(x, y), m.t.at(x, y), 0);
    const __m128 step = _mm_setr_ps(m.u.perX, m.v.perX, m.t.perX, 0);
    for (int i = 0; i < count; ++i, at = _mm_add_ps(at, step)) {
        // The estimate of 1 / t, made better by one step.
        const __m128 t = _mm_shuffle_ps(at, at, _MM_SHUFFLE(2, 2, 2, 2));
        const __m128 r = _mm_rcp_ps(t);
        const __m128 inverse = _mm_sub_ps(_mm_add_ps(r, r), _mm_mul_ps(t, _mm_mul_ps(r, r)));
        // Where t is 0 the product is not a number. The conversion turns that, and values too
        // large for 32 bits, into the lowest int32, which positionOn maps to 0 on both kinds of
        // side.
        const __m128i position = _mm_cvttps_epi32(_mm_mul_ps(at, inverse));
        put(i, _mm_cvtsi128_si32(position), _mm_cvtsi128_si32(_mm_shuffle_epi32(position, 1)));
    }
}

// From one colour to another, the fraction in 1/65536; its lowest bit is lost.
__m128i between(__m128i from, __m128i to, int32_t fraction) {
    // The multiplication is signed, so the fraction is halved to stay positive and the difference
    // doubled to make up for it. Halfway from 0 to 255 this is 510 * 16384 >> 16 = 127.
    // Differences must stay within 16383 for the doubling to fit.
    const __m128i twice = _mm_slli_epi16(_mm_sub_epi16(to, from), 1);
    return _mm_add_epi16(from, _mm_mulhi_epi16(twice, _mm_set1_epi16(static_cast<int16_t>(fraction >> 1))));
}

template <TexelKind kind, bool smooth>
void sampleTexels(const PerspectiveFillData& data, float x, float y, int count, ColorQuad* colors) {
    const BitmapSurface& s = *data.surface;
    const TextureMapping& m = data.mapping;
    forPositions(m, x, y, count, [&](int i, int32_t u, int32_t v) {
        if constexpr (!smooth) {
            // Rounds to the nearest texel, an exact half going down: 0x28000 gives 2, 0x28001
            // gives 3.
            const int32_t column = (positionOn(m.width, u) + 0x7FFF) >> 16;
            const int32_t row = (positionOn(m.height, v) + 0x7FFF) >> 16;
            storeQuad(colors + i, widen(texel<kind>(s, rowAt(s, row), column)));
        } else {
            const Place column = placeOn(m.width, u), row = placeOn(m.height, v);
            auto pair = [&](int32_t y) {
                const uint8_t* texels = rowAt(s, y);
                return _mm_unpacklo_epi64(widen(texel<kind>(s, texels, column.texel)),
                                          widen(texel<kind>(s, texels, column.next)));
            };
            // A pair has the left texel in its low half and the right one in its high half, so one
            // call blends both columns between the rows; the second then blends the halves.
            const __m128i both = between(pair(row.texel), pair(row.next), row.fraction);
            storeQuad(colors + i, between(both, _mm_unpackhi_epi64(both, both), column.fraction));
        }
    });
}

// Decoded pictures and packed pixels, one by one.
void sampleOthers(const PerspectiveFillData& data, float x, float y, int count, ColorQuad* colors) {
    const TextureMapping& m = data.mapping;
    forPositions(m, x, y, count, [&](int i, int32_t u, int32_t v) {
        colors[i] = data.surface->sampleNearest((positionOn(m.width, u) + 0x7FFF) >> 16,
                                                (positionOn(m.height, v) + 0x7FFF) >> 16);
    });
}

template <TexelKind kind>
PerspectiveFillData::Sampler samplerFor(bool smooth) {
    return smooth ? sampleTexels<kind, true> : sampleTexels<kind, false>;
}

PerspectiveFillData::Sampler chooseSampler(SurfaceFormat format, bool smooth) {
    switch (format) {
        case kPalette8:
            return samplerFor<kIndexed>(smooth);
        case kSurface15:
            return samplerFor<kWide>(smooth);
        case kSurface32:
            return samplerFor<kFull>(smooth);
        default:
            // These formats show the nearest texel even when smoothing is asked for.
            return sampleOthers;
    }
}

// The mapping was made for a bitmap of a certain size.
bool fits(const TextureMapping& m, const BitmapSurface& s) {
    return m.width.lastTexel() < s.width && m.height.lastTexel() < s.height;
}

void perspectiveColorRun(FillColorRecord& fill, const BandPainter& painter, int x0, int x1,
                         ColorQuad* colors) {
    const auto& data = fill.data<PerspectiveFillData>();
    const int count = std::max(x1 - x0, 0);
    // Tested at each run and ahead of the sampler, which compares no position with the bitmap's
    // size.
    if (!isReadable(data.surface) || !fits(data.mapping, *data.surface)) {
        std::fill_n(colors, count, ColorQuad());
        return;
    }
    data.sampler(data, static_cast<float>(x0), static_cast<float>(painter.destY), count, colors);
    // Comes after sampling, so smoothing mixes texels that are not yet transformed.
    if (data.lut) data.lut->applyToSpan(colors, count);
}

void perspectiveSpan(FillColorRecord& fill, const BandPainter& painter, int x0, int x1) {
    alignas(64) ColorQuad colors[kSpanPixels];
    for (int x = x0; x < x1; x += kSpanPixels) {
        const int end = std::min(x + kSpanPixels, x1);
        perspectiveColorRun(fill, painter, x, end, colors);
        painter.storeSpan(x, end, colors, true);
    }
}

void perspectiveColorRunBlended(FillColorRecord& fill, const BandPainter& painter, int x0, int x1,
                                ColorQuad* colors) {
    // Holds kSpanPixels pixels, the most a caller may ask for in one run.
    alignas(64) ColorQuad source[kSpanPixels];
    perspectiveColorRun(fill, painter, x0, x1, source);
    compositeRun(fill, source, colors, x1 - x0);
}

void perspectiveColorAt(FillColorRecord& fill, const BandPainter& painter, int x) {
    perspectiveColorRun(fill, painter, x, x + 1, &fill.color);
}

bool preparePerspectiveFill(FillColorRecord& fill) {
    auto& data = fill.data<PerspectiveFillData>();
    if (!isDrawable(data.surface)) {
        // The kind changes here, so `data` must not be used afterwards, and solidFill has to
        // choose the procedures.
        fill.setKind(kSolidFill);  // in the colour that the record has
        return solidFill.prepare(fill);
    }
    const Raster& raster = *fill.owner;
    data.surface->lock();
    data.lut =
        buildColorTransformLut(raster.movieVersion(), data.colorTransform, fill.blendMode != kBlendOpaque);
    // Smoothing needs both the fill's permission and the raster's quality flag.
    data.sampler = chooseSampler(data.surface->format,
                                 data.allowsSmoothing && (raster.qualityFlags & Raster::kSmoothBitmaps));
    fill.spanProc = perspectiveSpan;
    fill.colorRunProc = fill.blendMode == kBlendOpaque ? perspectiveColorRun : perspectiveColorRunBlended;
    return true;
}

void releasePerspectiveCache(FillColorRecord& fill) {
    // A run without the table paints untransformed colours, so the fill has to be prepared again
    // first.
    fill.data<PerspectiveFillData>().lut.reset();
}

}  // namespace

const FillKind perspectiveFill = {
    .newData = [](const Raster&) -> std::unique_ptr<FillData> {
        return std::make_unique<PerspectiveFillData>();
    },
    .prepare = preparePerspectiveFill,
    .releaseCache = releasePerspectiveCache,
    .copyForWorker = nullptr,
    .colorAt = perspectiveColorAt,
    .blendedRun = perspectiveColorRunBlended,
};
