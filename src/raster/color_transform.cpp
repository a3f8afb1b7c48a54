/*
 * Recolours single colours, gradient stops and spans of pixels by a multiplier and an offset for
 * each channel, where a multiplier of 256 means 1. Transforms are first combined with compose();
 * for spans one is then turned into a ColorTransformLut, whose mode selects vector arithmetic,
 * lookup tables or a plain alpha factor. The flags steer all this: 0 means no change and ends most
 * paths early, so updateFlags() has to follow a change of the fields. Single colours are
 * transformed as they stand, while the tables convert premultiplied pixels to straight colours and
 * back.
 */
#include "raster/color_transform.h"

#include <emmintrin.h>

#include <algorithm>
#include <array>

#include "foundation/numbers.h"
#include "raster/fills/gradient.h"

namespace {

// Keeps the low 16 bits: 40000 becomes -25536.
int16_t wrap16(int32_t v) {
    return static_cast<int16_t>(v);
}

// The sum wraps in 16 bits first; only then is it brought into a channel's range.
uint8_t clampSum(int32_t sum) {
    int16_t s = wrap16(sum);
    // No high bits means the sum is already 0..255. Of the rest, 300 gives 255, while 40000 has
    // wrapped below 0 and gives 0.
    if ((s & 0xFF00) == 0) return static_cast<uint8_t>(s);
    return s > 0 ? 255 : 0;
}

// A channel of 200 with multiplier 128 and offset 30 gives 100 + 30 = 130.
uint8_t applyToChannel(int32_t c, int16_t multiplier, int16_t offset) {
    return clampSum(((multiplier * c) >> 8) + offset);
}

// The unsigned cast turns negative multipliers into large numbers, so one comparison admits just
// 0..256. applyAlphaScale() relies on that range.
bool isAlphaScaleOnly(const ColorTransform& t) {
    return static_cast<uint16_t>(t.alphaMultiplier) <= 256 && t.redMultiplier == 256 &&
           t.greenMultiplier == 256 && t.blueMultiplier == 256 && t.alphaOffset == 0 && t.redOffset == 0 &&
           t.greenOffset == 0 && t.blueOffset == 0;
}

void fillTables(ColorTransformLut* lut, const ColorTransform& t) {
    // Blue comes first because applyArithmetic() lays these arrays over the lanes of a ColorQuad.
    const int16_t multipliers[4] = {t.blueMultiplier, t.greenMultiplier, t.redMultiplier, t.alphaMultiplier};
    const int16_t offsets[4] = {t.blueOffset, t.greenOffset, t.redOffset, t.alphaOffset};
    std::copy(multipliers, multipliers + 4, lut->multipliers);
    std::copy(offsets, offsets + 4, lut->offsets);
    buildChannelTable(t.redMultiplier, t.redOffset, lut->redTable);
    buildChannelTable(t.greenMultiplier, t.greenOffset, lut->greenTable);
    buildChannelTable(t.blueMultiplier, t.blueOffset, lut->blueTable);
    buildChannelTable(t.alphaMultiplier, t.alphaOffset, lut->alphaTable);
    // A fully transparent pixel stays so whatever the alpha offset. applyTables() also depends on
    // this to leave before it needs a reciprocal for alpha 0.
    lut->alphaTable[0] = 0;
}

// The transform as one of the lookup record's modes; `mode` is kept unless one factor says it all.
std::unique_ptr<ColorTransformLut> makeLut(const ColorTransform& t, ColorTransformLut::Mode mode,
                                           bool allowAlphaScale) {
    auto lut = std::make_unique<ColorTransformLut>();
    lut->mode = mode;
    if (allowAlphaScale && isAlphaScaleOnly(t)) {
        lut->mode = ColorTransformLut::kAlphaScale;
        // This mode reads no other multiplier and no table, so none is filled.
        lut->multipliers[3] = t.alphaMultiplier;
    } else {
        fillTables(lut.get(), t);
    }
    return lut;
}

// Runs `op` on two quads at a time, and on a single last one.
template <typename Op>
void forQuadPairs(ColorQuad* quads, int count, Op op) {
    for (; count >= 2; count -= 2, quads += 2) {
        __m128i* p = reinterpret_cast<__m128i*>(quads);
        _mm_storeu_si128(p, op(_mm_loadu_si128(p)));
    }
    // The last quad is loaded and stored as 8 bytes, so nothing behind the span is touched.
    if (count > 0) {
        __m128i* p = reinterpret_cast<__m128i*>(quads);
        _mm_storel_epi64(p, op(_mm_loadl_epi64(p)));
    }
}

// Repeats the four lanes, one set for each of the two quads in a register.
__m128i twice(const int16_t lanes[4]) {
    __m128i v = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(lanes));
    return _mm_unpacklo_epi64(v, v);
}

// Multipliers of 16384 and more wrap when they are doubled: part of the result.
void applyArithmetic(const ColorTransformLut& lut, ColorQuad* quads, int count) {
    const __m128i doubled = _mm_slli_epi16(twice(lut.multipliers), 1);
    const __m128i offsets = twice(lut.offsets);
    const __m128i zero = _mm_setzero_si128(), full = _mm_set1_epi16(255);
    forQuadPairs(quads, count, [&](__m128i c) {
        // mulhi keeps the upper 16 bits of the product, and the shifts by 7 and 1 add up to 8, so
        // this is c * multiplier >> 8. Shifting c by all 8 would push 255 out of the signed range;
        // by 7 it is 32640. For c = 200 and multiplier 128: 25600 * 256 >> 16 = 100.
        __m128i scaled = _mm_mulhi_epi16(_mm_slli_epi16(c, 7), doubled);
        __m128i sum = _mm_adds_epi16(scaled, offsets);
        return _mm_min_epi16(_mm_max_epi16(sum, zero), full);
    });
}

void applyTables(const ColorTransformLut& lut, ColorQuad* quads, int count) {
    for (ColorQuad* q = quads; q != quads + count; ++q) {
        const uint32_t alpha = q->alpha;
        const uint32_t newAlpha = lut.alphaTable[alpha & 255];
        if (newAlpha == 0) {
            *q = ColorQuad();
            continue;
        }
        // Straight colours are what the tables expect.
        const uint32_t reciprocal = alpha >= 255 ? 256 : unpremultiplyReciprocals[alpha];
        // Divides by the old alpha, looks the colour up and multiplies by the new alpha. With
        // alpha 128 and c = 64 the reciprocal is 510 and the index 127; if the tables change
        // nothing, 127 * 129 >> 8 gives 63. The + 1 makes a new alpha of 255 a factor of exactly
        // 1.
        auto map = [&](uint16_t c, const uint8_t* table) {
            return static_cast<uint16_t>((table[((c * reciprocal) >> 8) & 255] * (newAlpha + 1)) >> 8);
        };
        q->blue = map(q->blue, lut.blueTable);
        q->green = map(q->green, lut.greenTable);
        q->red = map(q->red, lut.redTable);
        q->alpha = static_cast<uint16_t>(newAlpha);
    }
}

// Scales the colours along with alpha, as premultiplied pixels require. A product is at most 255 *
// 256 = 65280, which fits an unsigned lane; hence the logical shift.
void applyAlphaScale(const ColorTransformLut& lut, ColorQuad* quads, int count) {
    const __m128i factor = _mm_set1_epi16(lut.multipliers[3]);
    forQuadPairs(quads, count, [&](__m128i c) { return _mm_srli_epi16(_mm_mullo_epi16(c, factor), 8); });
}

constexpr std::array<uint32_t, 256> makeReciprocals() {
    std::array<uint32_t, 256> table{};
    // Entry a holds 255 / a in 8.8 fixed point. Entry 0 stays 0, which avoids a division by zero.
    for (uint32_t a = 1; a < 256; ++a) table[a] = 0xFF00 / a;
    return table;
}

}  // namespace

const std::array<uint32_t, 256> unpremultiplyReciprocals = makeReciprocals();

void ColorTransform::updateFlags() {
    const bool scales =
        alphaMultiplier != 256 || redMultiplier != 256 || greenMultiplier != 256 || blueMultiplier != 256;
    const bool shifts = alphaOffset != 0 || redOffset != 0 || greenOffset != 0 || blueOffset != 0;
    flags = (scales ? kMultipliers : 0u) | (shifts ? kOffsets : 0u);
}

// The result acts like inner followed by outer. It is built in a local, so out may be one of the
// inputs, as in concat().
void ColorTransform::compose(ColorTransform* out, const ColorTransform& outer, const ColorTransform& inner) {
    if (inner.flags == 0) {
        *out = outer;
        return;
    }
    if (outer.flags == 0) {
        *out = inner;
        return;
    }
    auto scale = [](int16_t a, int16_t b) { return wrap16((a * b) >> 8); };
    // What has faded far below 0, or grown, stays there within and around others.
    auto scaleAlpha = [](int16_t a, int16_t b) {
        return int16_t(std::clamp((a * b) >> 8, -kMostAlpha, kMostAlpha));
    };
    // The inner offset passes through the outer multiplier: 100 with multiplier 128 and outer
    // offset 10 gives 50 + 10 = 60.
    auto shift = [](int16_t innerOffset, int16_t outerMultiplier, int16_t outerOffset) {
        return wrap16(((innerOffset * outerMultiplier) >> 8) + outerOffset);
    };
    ColorTransform t;
    t.alphaMultiplier = scaleAlpha(outer.alphaMultiplier, inner.alphaMultiplier);
    t.redMultiplier = scale(outer.redMultiplier, inner.redMultiplier);
    t.greenMultiplier = scale(outer.greenMultiplier, inner.greenMultiplier);
    t.blueMultiplier = scale(outer.blueMultiplier, inner.blueMultiplier);
    t.alphaOffset = shift(inner.alphaOffset, outer.alphaMultiplier, outer.alphaOffset);
    t.redOffset = shift(inner.redOffset, outer.redMultiplier, outer.redOffset);
    t.greenOffset = shift(inner.greenOffset, outer.greenMultiplier, outer.greenOffset);
    t.blueOffset = shift(inner.blueOffset, outer.blueMultiplier, outer.blueOffset);
    t.updateFlags();
    *out = t;
}

void ColorTransform::concat(const ColorTransform& inner) {
    compose(this, *this, inner);
}

// Alpha is just a fourth channel here and the colours are not multiplied by it. Unlike
// applyToColors(), this uses the multipliers even when only kOffsets is set.
uint32_t ColorTransform::applyToColor(uint32_t argb) const {
    if (flags == 0) return argb;
    const uint32_t a = applyToChannel(argb >> 24, alphaMultiplier, alphaOffset);
    const uint32_t r = applyToChannel((argb >> 16) & 255, redMultiplier, redOffset);
    const uint32_t g = applyToChannel((argb >> 8) & 255, greenMultiplier, greenOffset);
    const uint32_t b = applyToChannel(argb & 255, blueMultiplier, blueOffset);
    return a << 24 | r << 16 | g << 8 | b;
}

void ColorTransform::applyToColors(ColorQuad* quads, int count) const {
    if (flags == 0) return;
    // A cleared flag counts even when the multipliers say otherwise.
    const bool scales = flags & kMultipliers;
    auto apply = [&](uint16_t c, int16_t multiplier, int16_t offset) -> uint16_t {
        return applyToChannel(static_cast<int16_t>(c), scales ? multiplier : int16_t{256}, offset);
    };
    for (ColorQuad* q = quads; q != quads + count; ++q) {
        q->blue = apply(q->blue, blueMultiplier, blueOffset);
        q->green = apply(q->green, greenMultiplier, greenOffset);
        q->red = apply(q->red, redMultiplier, redOffset);
        q->alpha = apply(q->alpha, alphaMultiplier, alphaOffset);
    }
}

void ColorTransform::applyToGradientStops(GradientRecord* gradient) const {
    if (flags == 0) return;
    // The count is cut for good, before it bounds the loop over the colours.
    gradient->count = std::min<uint8_t>(gradient->count, GradientRecord::kMaxStops);
    for (int i = 0; i < gradient->count; ++i) gradient->colors[i] = applyToColor(gradient->colors[i]);
}

constexpr double kUnitMultiplier = 256;

// Only multipliers are divided by 256; offsets stay in channel steps. The division is exact in a
// double, so stored() gets the same numbers back.
ColorFactors ColorFactors::of(const ColorTransform& t) {
    return {t.redMultiplier / kUnitMultiplier,
            t.greenMultiplier / kUnitMultiplier,
            t.blueMultiplier / kUnitMultiplier,
            t.alphaMultiplier / kUnitMultiplier,
            double(t.redOffset),
            double(t.greenOffset),
            double(t.blueOffset),
            double(t.alphaOffset)};
}

ColorTransform ColorFactors::stored() const {
    const auto cut = [](double value) { return int16_t(truncToInt(value)); };
    ColorTransform out;
    out.redMultiplier = cut(redMultiplier * kUnitMultiplier);
    out.greenMultiplier = cut(greenMultiplier * kUnitMultiplier);
    out.blueMultiplier = cut(blueMultiplier * kUnitMultiplier);
    out.alphaMultiplier = cut(alphaMultiplier * kUnitMultiplier);
    out.redOffset = cut(redOffset);
    out.greenOffset = cut(greenOffset);
    out.blueOffset = cut(blueOffset);
    out.alphaOffset = cut(alphaOffset);
    out.updateFlags();
    return out;
}

void buildChannelTable(int32_t multiplier, int32_t offset, uint8_t table[256]) {
    // Runs in 8.8 fixed point, adding the multiplier once per entry. With multiplier 128 and
    // offset 10, entry 100 is (2560 + 12800) >> 8 = 60. Sums out of range are clamped, not wrapped
    // as in clampSum().
    int64_t sum = int64_t{offset} * 256;
    for (int i = 0; i < 256; ++i, sum += multiplier) {
        table[i] = static_cast<uint8_t>(std::clamp<int64_t>(sum, 0, 65535) >> 8);
    }
}

void ColorTransformLut::applyToSpan(ColorQuad* quads, int count) const {
    switch (mode) {
        case kArithmetic:
            return applyArithmetic(*this, quads, count);
        case kTables:
            return applyTables(*this, quads, count);
        case kAlphaScale:
            return applyAlphaScale(*this, quads, count);
    }
}

// Null means that the group's colours need no change.
std::unique_ptr<ColorTransformLut> ColorTransformLut::forBlendGroup(const ColorTransform& transform) {
    if (transform.flags == 0) return nullptr;
    return makeLut(transform, kTables, true);
}

std::unique_ptr<ColorTransformLut> buildColorTransformLut(int movieVersion, const ColorTransform& transform,
                                                          bool fillIsTranslucent) {
    if (transform.flags == 0) return nullptr;
    const bool version7Rules = movieVersion > 6;
    if (version7Rules) {
        // The stored flags may disagree with the fields. Recomputing them on a copy finds
        // transforms that change nothing; for versions up to 6 the stored flags decide alone.
        ColorTransform actual = transform;
        actual.updateFlags();
        if (actual.flags == 0) return nullptr;
    }
    // At alpha 255 premultiplied and straight colours are equal, so the arithmetic can work on the
    // pixels directly. When alpha may be lower, the tables are needed for their division by alpha.
    const bool staysOpaque =
        transform.alphaMultiplier > 255 && transform.alphaOffset >= 0 && !fillIsTranslucent;
    return makeLut(transform, staysOpaque ? ColorTransformLut::kArithmetic : ColorTransformLut::kTables,
                   version7Rules);
}
