/*
 * Paints bitmaps, repeating or clipped, by walking through texel coordinates in 16.16 fixed point.
 * prepare() must come first: it picks the half-size level, the sampler, the colour table and the
 * procedures that later calls rely on. A run then goes through forRun(), which cuts it into
 * stretches that a sampler can read without leaving the bitmap and hands single pixels at clipped
 * sides to sampleClamped(). The results are stored directly, left as colours, or composited over
 * what is there. setBitmapFill() fills in a record for drawing commands.
 */
#include "raster/fills/bitmap_fill.h"

#include <emmintrin.h>

#include <algorithm>
#include <cmath>
#include <cstring>

#include "foundation/numbers.h"
#include "raster/scan/band_painter.h"
#include "raster/scan/compositing.h"
#include "raster/scan/cover.h"

namespace {

constexpr int32_t kOne = 1 << 16;

bool isClipped(const BitmapFillData& data) {
    return data.type & BitmapFillData::kClippedBit;
}

// The % operator keeps the sign of v, so -1 with a period of 10 gives -1 and is lifted to 9.
int64_t floorModulo(int64_t v, int64_t period) {
    v %= period;
    return v < 0 ? v + period : v;
}

SamplePosition stepped(SamplePosition at, SamplePosition step, int64_t count) {
    return {at.u + step.u * count, at.v + step.v * count};
}

void transform(const BitmapFillData& data, ColorQuad* colors, int count) {
    if (data.lut) data.lut->applyToSpan(colors, count);
}

// One coordinate of a repeating bitmap. The period lacks the last fraction of a texel, so pictures drift by
// that much with each turn. Running down, 0 counts as the far end.
struct RepeatingAxis {
    int64_t step, period;

    // With a negative step, 0 must become the period: pixelsInside(0) would be 0, and
    // forRepeating() would make no progress.
    int64_t wrap(int64_t v) const {
        v = floorModulo(v, period);
        return v == 0 && step < 0 ? period : v;
    }
    // How many pixels fit before the coordinate leaves, rounded up. Period 10, v 4, step 3 gives
    // (10 - 4 + 2) / 3 = 2, for 4 and 7. Running down from 7 by 3 gives 3, for 7, 4 and 1.
    int64_t pixelsInside(int64_t v) const {
        if (step == 0) return kSpanPixels;
        return step > 0 ? (period - v + step - 1) / step : (v - step - 1) / -step;
    }
};

// Calls interior(i, position, count) for stretches of at most kSpanPixels in which no coordinate wraps.
template <typename Interior>
void forRepeating(const BitmapSampling& sampling, SamplePosition at, int count, Interior interior) {
    const SamplePosition step = sampling.step();
    const RepeatingAxis u{step.u, int64_t{sampling.surface->width} * kOne - 1};
    const RepeatingAxis v{step.v, int64_t{sampling.surface->height} * kOne - 1};
    for (int i = 0; i < count;) {
        at = {u.wrap(at.u), v.wrap(at.v)};
        // The axis that wraps first ends the stretch. Since wrap() leaves at least one pixel on
        // both axes, n is at least 1 and the loop ends.
        const int n = static_cast<int>(std::min<int64_t>(
            {u.pixelsInside(at.u), v.pixelsInside(at.v), int64_t{count - i}, int64_t{kSpanPixels}}));
        interior(i, at, n);
        at = stepped(at, step, n);
        i += n;
    }
}

// Splits a run of a clipped bitmap: edge(i, position) is for the pixels at both ends that lie outside, or so
// close to the side that a sampler could read beyond it.
template <typename Interior, typename Edge>
void forClipped(const BitmapSampling& sampling, SamplePosition at, int count, Interior interior, Edge edge) {
    const SamplePosition step = sampling.step();
    // For a bitmap 10 texels wide the interior is columns 1 to 8 under version 8 rules, 0 to 8 for
    // older smoothed ones, and 0 to 9 otherwise.
    const int low = sampling.version8Rules ? 1 : 0;
    const int margin = sampling.version8Rules || sampling.smooth ? 1 : 0;
    const int64_t width = sampling.surface->width - margin, height = sampling.surface->height - margin;
    auto isInside = [&](SamplePosition p) {
        const int64_t x = p.u >> 16, y = p.v >> 16;
        return x >= low && x < width && y >= low && y < height;
    };
    // Testing from both ends is enough: positions lie on a straight line and the inside is a
    // rectangle, so everything between two inside positions is inside too. A run that misses the
    // bitmap is used up by the first loop.
    int first = 0, end = count;
    for (; first < end; ++first) {
        const SamplePosition p = stepped(at, step, first);
        if (isInside(p)) break;
        edge(first, p);
    }
    // Up to version 7 the right end shows what belongs one pixel further.
    const int shift = sampling.version8Rules ? 1 : 0;
    for (; end > first; --end) {
        const SamplePosition p = stepped(at, step, end - shift);
        if (isInside(p)) break;
        edge(end - 1, p);
    }
    // Cut into pieces because bitmapSpan() has a buffer of just kSpanPixels colours.
    for (int i = first; i < end; i += kSpanPixels)
        interior(i, stepped(at, step, i), std::min(end - i, kSpanPixels));
}

template <typename Interior, typename Edge>
void forRun(const BitmapFillData& data, const BandPainter& painter, int x0, int x1, Interior interior,
            Edge edge) {
    // Only the first position is computed from the matrix; the others follow by adding the step.
    // The callbacks get their index counted from x0.
    const SamplePosition at = data.sampling.positionAt(x0, painter.destY);
    if (isClipped(data)) {
        forClipped(data.sampling, at, x1 - x0, interior, edge);
    } else {
        forRepeating(data.sampling, at, x1 - x0, interior);
    }
}

// Writes a run straight to the destination. A surface that cannot be read leaves the destination
// as it was.
void bitmapSpan(FillColorRecord& fill, const BandPainter& painter, int x0, int x1) {
    const auto& data = fill.data<BitmapFillData>();
    if (!isReadable(data.sampling.surface)) return;
    const int pixelBytes = painter.raster.pixelFormat() == kPixels15 ? 2 : 4;
    auto interior = [&](int i, SamplePosition at, int count) {
        const int x = x0 + i;
        // Set by prepare() only when there is neither smoothing nor a colour table, so pixels can
        // skip the detour through ColorQuad. Pixels at clipped sides still take storeSpan().
        if (data.directCopy) {
            data.directCopy(data.sampling, at, count, painter.destRow + int64_t{x} * pixelBytes);
            return;
        }
        alignas(64) ColorQuad colors[kSpanPixels];
        data.sampler(data.sampling, at, count, colors);
        transform(data, colors, count);
        painter.storeSpan(x, x + count, colors, true);
    };
    forRun(data, painter, x0, x1, interior, [&](int i, SamplePosition at) {
        ColorQuad color = sampleClamped(data.sampling, at);
        transform(data, &color, 1);
        painter.storeSpan(x0 + i, x0 + i + 1, &color, true);
    });
}

void bitmapColorRun(FillColorRecord& fill, const BandPainter& painter, int x0, int x1, ColorQuad* colors) {
    const auto& data = fill.data<BitmapFillData>();
    if (!isReadable(data.sampling.surface)) {
        // The caller uses the whole run whatever happens here, and its buffer may be
        // uninitialised, so it is made transparent.
        std::fill_n(colors, std::max(x1 - x0, 0), ColorQuad());
        return;
    }
    auto interior = [&](int i, SamplePosition at, int count) {
        data.sampler(data.sampling, at, count, colors + i);
    };
    forRun(data, painter, x0, x1, interior,
           [&](int i, SamplePosition at) { colors[i] = sampleClamped(data.sampling, at); });
    // Once over the whole run, after both interior and edge pixels are in place; doing it in the
    // callbacks as well would transform colours twice.
    transform(data, colors, x1 - x0);
}

// The pixels of an unscaled 32-bit bitmap for the run, or null when it is none, or leaves the bitmap.
const uint8_t* unscaledPixels(const FillColorRecord& fill, const BandPainter& painter, int x0, int x1) {
    const auto& data = fill.data<BitmapFillData>();
    const BitmapSurface& s = *data.sampling.surface;
    // With a equal to one and b zero, a pixel to the right is exactly one texel to the right in
    // the same row. The other two factors do not matter, as a run stays in one row.
    const bool isPlain = fill.blendMode == kBlendNormal && s.format == kSurface32 && !data.sampling.smooth &&
                         !data.lut && data.sampling.inverse.a == kOne && data.sampling.inverse.b == 0;
    if (!isPlain || !isReadable(&s)) return nullptr;
    const SamplePosition at = data.sampling.positionAt(x0, painter.destY);
    const int64_t x = at.u >> 16, y = at.v >> 16;
    // The whole run must fit: in a width of 100, a run from 90 may have 10 pixels but not 11.
    // Repeating bitmaps that would wrap take the general way.
    if (x < 0 || x + (x1 - x0) > s.width || y < 0 || y >= s.height) return nullptr;
    return s.lockedPixels + y * s.rowBytes + x * 4;
}

void overFromPixels(const uint8_t* pixels, ColorQuad* colors, int count) {
    const __m128i zero = _mm_setzero_si128(), whole = _mm_set1_epi16(256);
    for (int i = 0; i < count; ++i) {
        uint32_t argb;
        std::memcpy(&argb, pixels + i * 4, sizeof argb);
        if (argb < 0x00FFFFFF) continue;
        auto* color = reinterpret_cast<__m128i*>(colors + i);
        // Widens the bytes to 16-bit lanes, which come out as blue, green, red, alpha, the order
        // of ColorQuad.
        const __m128i source = _mm_unpacklo_epi8(_mm_cvtsi32_si128(argb), zero);
        // The shuffle copies alpha into all four colour lanes, giving 256 - alpha for each.
        const __m128i below = _mm_sub_epi16(whole, _mm_shufflelo_epi16(source, 0xFF));
        // At most 255 * 256 = 65280, which fits 16 unsigned bits; hence the logical shift. With
        // alpha 128, a source lane of 100 over 200 gives 100 + (200 * 128 >> 8) = 200.
        const __m128i rest = _mm_srli_epi16(_mm_mullo_epi16(_mm_loadl_epi64(color), below), 8);
        _mm_storel_epi64(color, _mm_add_epi16(source, rest));
    }
}

// Pictures of boxes are opaque nearly everywhere, though not in their round corners. The rows of many lie
// side by side in the window but far apart in memory, so the next one is fetched meanwhile.
const uint32_t* pixelsIfOpaque(const FillColorRecord& fill, const BandPainter& painter, int x0, int x1) {
    const auto* const pixels = reinterpret_cast<const uint32_t*>(unscaledPixels(fill, painter, x0, x1));
    if (!pixels) return nullptr;
    const BitmapSurface& surface = *fill.data<BitmapFillData>().sampling.surface;
    const int count = x1 - x0;
    constexpr int kFetched = 16;  // pixels at once
    // A prefetch does not fault, so the last row needs no exception although nothing may follow
    // it.
    for (int i = 0; i < count; i += kFetched)
        __builtin_prefetch(reinterpret_cast<const uint8_t*>(pixels + i) + surface.rowBytes);
    int i = 0;
    // Pixels are joined by AND, so an alpha byte remains 255 only if it was 255 in every pixel.
    // Both accumulators start with all bits set, so whichever one a short or even run leaves
    // unused passes the test.
    __m128i four = _mm_set1_epi32(-1);
    for (; i + 4 <= count; i += 4)
        four = _mm_and_si128(four, _mm_loadu_si128(reinterpret_cast<const __m128i*>(pixels + i)));
    uint32_t all = ~0u;
    for (; i < count; ++i) all &= pixels[i];
    // The mask has one bit for each byte; these four belong to the alpha bytes of the four pixels,
    // and the colour bytes are ignored.
    constexpr int kAlphas = 0x8888;
    const bool isOpaque = all >> 24 == 255 &&
                          (_mm_movemask_epi8(_mm_cmpeq_epi8(four, _mm_set1_epi32(-1))) & kAlphas) == kAlphas;
    return isOpaque ? pixels : nullptr;
}

void bitmapColorRunBlended(FillColorRecord& fill, const BandPainter& painter, int x0, int x1,
                           ColorQuad* colors) {
    if (const uint8_t* pixels = unscaledPixels(fill, painter, x0, x1)) {
        overFromPixels(pixels, colors, x1 - x0);
        return;
    }
    // Holds kSpanPixels colours, so a run that gets here must not be longer than that.
    alignas(64) ColorQuad source[kSpanPixels];
    bitmapColorRun(fill, painter, x0, x1, source);
    compositeRun(fill, source, colors, x1 - x0);
}

void bitmapColorAt(FillColorRecord& fill, const BandPainter& painter, int x) {
    const auto& data = fill.data<BitmapFillData>();
    const BitmapSurface* surface = data.sampling.surface;
    fill.color = ColorQuad();
    if (!isReadable(surface)) return;
    SamplePosition at = data.sampling.positionAt(x, painter.destY);
    if (isClipped(data)) {
        fill.color = sampleClamped(data.sampling, at);
    } else {
        // The period is the full width and height here, without the missing fraction that
        // forRepeating() has, so a pixel far from the origin can differ slightly from the same one
        // in a run.
        at = {floorModulo(at.u, int64_t{surface->width} * kOne),
              floorModulo(at.v, int64_t{surface->height} * kOne)};
        data.sampler(data.sampling, at, 1, &fill.color);
    }
    transform(data, &fill.color, 1);
}

// Small drawings read half-size copies: while a pixel covers two texels or more in every direction.
BitmapSurface* chooseLevel(BitmapSurface* level, BitmapSampling* sampling) {
    SampleMatrix& m = sampling->inverse;
    const double cover =
        std::min({pixelCover(m.a, m.c), pixelCover(m.b, m.d), pixelCover(m.c, m.d), pixelCover(m.a, m.b)});
    // A cover of 5 texels is 327680, then 163840, then 81920, which is below the limit: two
    // halvings, and the bitmap is read at a quarter of its size.
    for (int64_t reduction = static_cast<int64_t>(cover); reduction > 2 * kOne - 1; reduction >>= 1) {
        level->buildHalfLevel();
        // Without a smaller copy the last level stays in use, and the matrix still fits it because
        // it is halved only after this test.
        if (!level->halfLevel) break;
        sampling->level = level->halfLevel;
        level = level->halfLevel.get();
        // A half-size copy has half as many texels along each axis, so the offsets shrink together
        // with the factors.
        for (int64_t* v : {&m.a, &m.b, &m.c, &m.d, &m.tx, &m.ty}) *v /= 2;
    }
    return level;
}

// A bitmap in its own size at whole pixels needs no smoothing; before version 8 fractions of a pixel were cut
// off.
bool needsSmoothing(const SampleMatrix& inverse, bool version8Rules) {
    // Factors from 15 below to 16 above 65536 count as unscaled, and the absolute value lets
    // mirrored bitmaps pass too.
    const int64_t a = std::abs(inverse.a);
    const bool isUnscaled = a >= 65521 && a <= 65552 && inverse.b == 0 && inverse.c == 0;
    // The OR has low bits as soon as either offset has a fraction: a tx of 0x18000 is one and a
    // half texels and asks for smoothing.
    return !isUnscaled || (version8Rules && ((inverse.tx | inverse.ty) & 0xFFFF) != 0);
}

// Where in a pixel the nearest texel is taken, from version 8 on: in the middle.
int64_t nearestSampleOffset(int64_t alongX, int64_t alongY) {
    // On an axis that runs backwards the pixel reaches down from its position, so the start moves
    // to the lowest value before half the cover is added.
    return std::min({int64_t{0}, alongX, alongY}) + roundToInt(pixelCover(alongX, alongY) * 0.5);
}

bool prepare(FillColorRecord& fill) {
    auto& data = fill.data<BitmapFillData>();
    BitmapSurface* surface = data.surface;
    if (!isDrawable(surface)) {
        // The record itself becomes a transparent solid fill, and the solid kind prepares it from
        // here on.
        fill.setKind(kSolidFill);
        fill.color = ColorQuad();
        fill.blendMode = kBlendNormal;
        return solidFill.prepare(fill);
    }
    const Raster& raster = *fill.owner;
    const int version = raster.movieVersion();
    BitmapSampling& sampling = data.sampling;
    // Starts from defaults, since the level and the offsets below are set only in some cases and
    // would otherwise survive from an earlier call.
    sampling = BitmapSampling();
    // A copy, because chooseLevel() halves it; data.inverse stays whole for the next prepare().
    sampling.inverse = data.inverse;
    sampling.clipped = isClipped(data);
    sampling.version8Rules = version > 7;
    sampling.skipTransparent = fill.blendMode == kBlendOpaque;
    const bool hasLevels =
        surface->format == kPalette8 || surface->format == kSurface15 || surface->format == kSurface32;
    if (version > 8 && hasLevels) surface = chooseLevel(surface, &sampling);
    // Comes after the choice of level, so that the surface which is really read is the one locked.
    surface->lock();  // for good: who holds the surface releases it
    sampling.surface = surface;
    // Already scaled to the chosen level: covers and offsets below count that level's texels.
    const SampleMatrix& m = sampling.inverse;
    auto cover = [](int64_t p, int64_t q) { return saturateToInt32(std::max(std::abs(p), std::abs(q))); };
    sampling.coverU = cover(m.a, m.c);
    sampling.coverV = cover(m.b, m.d);
    const double area = std::fabs(double(m.a) * double(m.d) - double(m.b) * double(m.c));
    // Compares the box around a pixel's footprint with the footprint itself. A shear with a = d =
    // 1, b = 0 and c = 10 has a box of 10 for an area of 1, more than four times, and gets
    // kFewRead.
    const bool isReadOnce = sampling.clipped && double(sampling.coverU) * sampling.coverV <= 4 * area;
    sampling.mostRead = isReadOnce ? Cover::kMostRead : Cover::kFewRead;
    sampling.smooth = surface->format != kSurfaceAttached && (raster.qualityFlags & Raster::kSmoothBitmaps) &&
                      !(data.type & BitmapFillData::kNoSmoothingBit) &&
                      needsSmoothing(m, sampling.version8Rules);
    if (sampling.version8Rules) {
        const auto offset = sampling.smooth ? smoothSampleOffset : nearestSampleOffset;
        sampling.offsetU = offset(m.a, m.c);
        sampling.offsetV = offset(m.b, m.d);
    }

    data.lut = buildColorTransformLut(version, data.colorTransform, fill.blendMode != kBlendOpaque);
    // Cleared first, as an earlier prepare() may have set it under other conditions; a leftover
    // would bypass smoothing or the colour table.
    data.directCopy = nullptr;
    if (sampling.smooth) {
        data.sampler = smoothSampler(sampling, raster.qualityFlags & Raster::kHighQualityReduction);
    } else {
        data.sampler = nearestSampler(*sampling.surface);
        if (!data.lut) data.directCopy = directCopy(*sampling.surface, raster.pixelFormat());
    }
    fill.spanProc = bitmapSpan;
    // An opaque fill replaces the colours of the run, while the blended version needs those below
    // it already in `colors`.
    fill.colorRunProc = fill.blendMode == kBlendOpaque ? bitmapColorRun : bitmapColorRunBlended;
    return true;
}

// Drops what prepare() derived. Surface, matrices, type and colour transform stay, so prepare()
// can build it again.
void releaseCache(FillColorRecord& fill) {
    auto& data = fill.data<BitmapFillData>();
    data.lut.reset();
    data.sampling = BitmapSampling();
}

}  // namespace

const FillKind bitmapFill = {
    .newData = [](const Raster&) -> std::unique_ptr<FillData> { return std::make_unique<BitmapFillData>(); },
    .prepare = prepare,
    .releaseCache = releaseCache,
    .copyForWorker = nullptr,
    .colorAt = bitmapColorAt,
    .blendedRun = bitmapColorRunBlended,
    .opaquePixels = pixelsIfOpaque,
};

// Leaves `inverse` alone: it has to be computed from the matrix before prepare() copies it.
void setBitmapFill(FillColorRecord& fill, const ColorTransform& transform, BitmapSurface* surface,
                   const Matrix& matrix, bool clipped, bool smooth) {
    fill.blendMode = kBlendNormal;
    fill.color = ColorQuad();
    if (!surface) {
        fill.setKind(kSolidFill);
        return;
    }
    fill.setKind(kBitmapFill);
    auto& data = fill.data<BitmapFillData>();
    data.matrix = matrix;
    data.surface = surface;
    data.type = BitmapFillData::kRepeating | (clipped ? BitmapFillData::kClippedBit : 0) |
                (smooth ? 0 : BitmapFillData::kNoSmoothingBit);
    data.colorTransform = transform;
    // An alpha of 255 must stay 255. A multiplier of 256 does that, but 255 gives 255 * 255 >> 8 =
    // 254, and a negative offset would lower it as well.
    const bool staysOpaque =
        transform.flags == 0 || (transform.alphaMultiplier > 255 && transform.alphaOffset >= 0);
    // Opaque fills can hide what lies below: EdgeTable::prepare() gives them kCovers when they are
    // unclipped. A bitmap with alpha must therefore stay kBlendNormal.
    fill.blendMode = !surface->hasAlpha && staysOpaque ? kBlendOpaque : kBlendNormal;
}
