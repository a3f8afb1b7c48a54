/*
 * Draws shadows, glows and bevels from the blurred alpha of the source. applyRect() blurs the part
 * of the alpha that maskRect() finds, samples it at the offset to get a level for each pixel, and
 * looks up that level's colour in a palette made by colorOf(). The row of colours goes into the
 * destination, where composite() joins it with the source. Bevels sample twice, on opposite sides,
 * and use the signed difference. The geometry methods share offset() and the box sizes, so that
 * the areas they report fit what is drawn.
 */
#include "bitmap/filters/shadow_filters.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "bitmap/data/for_rows.h"
#include "bitmap/data/pixel.h"
#include "bitmap/data/pixel_rows.h"
#include "bitmap/filters/box_blur.h"
#include "bitmap/filters/kernels/kernels.h"
#include "player/core/player.h"

// --- The kinds

GlowFilter::GlowFilter() : DropShadowFilter(kGlow) {
    color = 0xFFFF0000;
    blurX = blurY = 6;
    // In 256ths, so this doubles the level.
    strength = 512;
    angle = distance = 0;
}

BevelFilter::BevelFilter() : DropShadowFilter(kBevel) {
    color = 0xFFFFFFFF;
    inner = true;
}

GradientFilter::GradientFilter(bool isBevel) : DropShadowFilter(isBevel ? kGradientBevel : kGradientGlow) {
    inner = true;
}

bool GradientFilter::operator==(const GradientFilter& other) const {
    const GradientRecord &a = stops, &b = other.stops;
    // Entries past the count may be left over from a longer list and don't matter. The ramp
    // follows from the stops and needs no comparison.
    return DropShadowFilter::operator==(other) && a.count == b.count &&
           std::equal(a.colors.begin(), a.colors.begin() + a.count, b.colors.begin()) &&
           std::equal(a.ratios.begin(), a.ratios.begin() + a.count, b.ratios.begin());
}

// Has to run after each change to the stops, since colorOf() looks only at the ramp.
void GradientFilter::buildRamp() {
    buildGradientRamp(&ramp_, stops, kInterpolatePlain);
}

uint32_t GradientFilter::colorOf(int32_t level) const {
    // A bevel's levels have a sign and share the ramp: -255 falls on entry 0, 0 on 128 and 255 on
    // 255. A glow uses its level directly.
    return ramp_[std::clamp(isBevel() ? (level + 256) / 2 : level, 0, 255)];
}

uint32_t DropShadowFilter::colorOf(int32_t level) const {
    // The sign picks the colour and the size its opacity. A strength above 256 can push levels
    // past 255, where they are capped.
    return scalePixelAlpha(premultiplyPixel(level < 0 ? shadowColor : color), std::min(std::abs(level), 255));
}

// --- Geometry

// From the source to its shadow: whole pixels, rounded down, and 256ths.
struct DropShadowFilter::Offset {
    int32_t x, y;
    int32_t fractionX, fractionY;
};

DropShadowFilter::Offset DropShadowFilter::offset(FilterScale scale) const {
    constexpr double kQuarterTurn = 1.57079632, kFarthest = 32767, kBias = 65536;
    // NaN counts as no distance, and an infinite or NaN angle as 0, so the sums below stay finite.
    const double length = isNaN(distance) ? 0 : std::clamp(distance, -1e9, 1e9);
    const double turn = (std::isfinite(angle) ? angle : 0) + kQuarterTurn;
    // The quarter turn and the minus sign at `y` make angle 0 point right and 90 degrees down.
    // Each axis is scaled before length and direction are taken anew.
    const double dx = std::sin(turn) * length * scale.x, dy = std::cos(turn) * length * scale.y;
    const double scaled = std::sqrt(dx * dx + dy * dy), direction = std::atan2(dx, dy);
    auto in256ths = [&](double pixels) {
        return roundToInt(std::clamp(pixels, -kFarthest, kFarthest) * 256 + kBias) - int32_t(kBias);
    };
    const int32_t x = in256ths(std::sin(direction) * scaled), y = in256ths(-std::cos(direction) * scaled);
    // The shift rounds down for negative offsets too, so the fraction is never negative: -1.5
    // pixels are -384, which gives -2 and 128.
    return {x >> 8, y >> 8, x & 255, y & 255};
}

Point DropShadowFilter::blurReach(FilterScale scale) const {
    // Half the width that the box covers over all its passes.
    auto reach = [&](double size) { return roundToInt((size * blurQualityFactor(quality) + 1) * 0.5); };
    return {reach(boxSize(blurX, scale.x)), reach(boxSize(blurY, scale.y))};
}

Rect DropShadowFilter::generateFilterRect(const Rect& bounds, const Rect& source, int32_t unit,
                                          FilterScale scale) const {
    const Offset by = offset(scale);
    const Point reach = blurReach(scale);
    auto side = [&](int32_t blur, int32_t towards) {
        // With a reach of 6 and an offset of 4 to the right, a shadow adds 2 on the left and 10 on
        // the right; a bevel adds 10 on both. The limit of 0 keeps a far shadow from cutting off
        // the source's own area.
        return int64_t{std::max(blur + (isBevel() ? std::abs(towards) : towards), 0)} * unit;
    };
    Rect out =
        grown(source, side(reach.x, -by.x), side(reach.x, by.x), side(reach.y, -by.y), side(reach.y, by.y));
    // An inner effect shows only within the picture, so it needs no room outside.
    if (inner) out.intersect(bounds, &out);
    return out;
}

Rect DropShadowFilter::influence(const Rect& changed, FilterScale scale) const {
    // Goes equally far both ways, which covers shadow and light alike; the extra pixel is for the
    // fraction of the offset.
    const Offset by = offset(scale);
    return grown(changed, std::abs(by.x) + 1 + Box::mostReach(boxSize(blurX, scale.x), quality),
                 std::abs(by.y) + 1 + Box::mostReach(boxSize(blurY, scale.y), quality));
}

// The part of the source's plane whose alpha is blurred.
Rect DropShadowFilter::maskRect(const Rect& visible, const Offset& by, FilterScale scale) const {
    Rect mask = visible;
    if (isBevel()) {
        mask = grown(mask, std::abs(by.x), std::abs(by.y));
    } else {
        // Goes against the offset, since a pixel at x shows the alpha found at x - by.x. A bevel
        // also looks the other way and so grows on both sides.
        mask.offset(-by.x, -by.y);
    }
    const Point reach = blurReach(scale);
    mask = grown(mask, reach.x + 2, reach.x + 1, reach.y + 2, reach.y + 1);
    // A tall box needs room even on a flat picture.
    return grown(mask, 0, std::max(roundToInt(boxSize(blurY, scale.y) - (mask.height() >> 1)), 0));
}

// --- Pixels

// A part of the blurred alpha.
class DropShadowFilter::Mask {
  public:
    Mask(const FilterJob& job, const BoxBlur& blur, const Rect& part, bool invert)
        : part_(part), values_(new uint8_t[size_t(part.width()) * part.height() + kKernelOverrun]) {
        // For an inner shadow the alpha is turned round: what casts it is the space around the
        // source, which therefore counts as 255.
        const uint8_t outside = invert ? 255 : 0;
        const BoxBlur::RowReader extractAlphaMask = [&](int32_t x, int32_t y, int32_t count, uint8_t* out) {
            // Pixels beyond the source need a value as well; the overlap is then overwritten.
            std::fill_n(out, count, outside);
            Rect inside;
            job.sourceBounds.intersect({x, x + count, y, y + 1}, &inside);
            if (inside.isEmpty()) return;
            filterKernels().extractAlpha(pixelAddress(*job.source, inside.xmin, y), outside,
                                         out + (inside.xmin - x), inside.width());
        };
        // If the blur can't run, the mask becomes empty rather than undefined.
        if (!blur.run(extractAlphaMask, part, values_.get(), part.width()))
            std::fill_n(values_.get(), size_t(part.width()) * part.height(), 0);
    }

    // Adds to `levels`, or takes from them, values between (x, y) and the three pixels right of and below it.
    void sample(int32_t x, int32_t y, const MaskWeights& weights, int sign, int16_t* levels,
                int32_t count) const {
        // The kernel also reads the row below and one column to the right, so `part` must contain
        // them.
        const uint8_t* top = &values_[size_t(y - part_.ymin) * part_.width() + (x - part_.xmin)];
        filterKernels().sampleMask(top, top + part_.width(), weights, sign, levels, count);
    }

  private:
    Rect part_;
    std::unique_ptr<uint8_t[]> values_;
};

bool DropShadowFilter::worksOn(const RasterTarget& destination) const {
    // The effect is built in the destination itself, with its alpha, so that has to be able to
    // hold one.
    return isTransparent(destination);
}

bool DropShadowFilter::applyRect(const FilterJob& job, const Area& area) const {
    const Offset by = offset(job.scale);
    const BoxBlur blur{maskRect(area.visible, by, job.scale), 1,       boxSize(blurX, job.scale.x),
                       boxSize(blurY, job.scale.y),           quality, job.workers};
    // Comes before anything is written, so a refusal leaves the destination untouched.
    if (job.player &&
        !job.player->isBitmapSizeAllowed(blur.picture.width(), area.visible.height(), job.movieVersion))
        return false;

    // The shadow comes from behind the offset; a bevel's light from in front of it.
    Rect behind = grown(area.wanted, 1, 0, 1, 0), inFront = grown(area.wanted, 0, 1, 0, 1), both;
    behind.offset(-by.x, -by.y);
    inFront.offset(by.x, by.y);
    behind.unionWith(inFront, &both);
    // Where both areas meet, one blur over their union serves both. Far apart, that would also
    // blur the gap: with 10 wanted pixels and an offset of 20, each side gets its own mask.
    const bool shared = isBevel() && behind.intersects(inFront);
    const Mask shadow(job, blur, shared ? both : behind, inner && isPlain());
    std::optional<Mask> ownLight;
    if (isBevel() && !shared) ownLight.emplace(job, blur, inFront, false);
    const Mask& light = ownLight ? *ownLight : shadow;

    const int32_t fx = by.fractionX, fy = by.fractionY;
    // Shares of the four neighbouring pixels. The last takes what rounding left over, so they
    // always make 256: fractions of 64 and 128 give 96, 32, 96 and 32.
    const uint16_t whole = uint16_t((256 - fx) * (256 - fy) >> 8), besideX = uint16_t(fx * (256 - fy) >> 8),
                   besideY = uint16_t((256 - fx) * fy >> 8),
                   across = uint16_t(256 - whole - besideX - besideY);
    // `behind` starts one pixel further left and up, so its main pixel is the bottom right one;
    // `inFront` starts on its main pixel. Thus the weights are mirrored.
    const MaskWeights behindWeights{across, besideY, besideX, whole},
        inFrontWeights{whole, besideX, besideY, across};

    uint32_t palette[511];
    // Points to the middle, so that a level from -255 to 255 is the index. Without a bevel, levels
    // are never negative and the lower half stays unset.
    uint32_t* const colors = palette + 255;
    for (int32_t v = isBevel() ? -255 : 0; v <= 255; ++v) {
        // At a strength of 128, -3 becomes -1 here, as 3 becomes 1; a plain shift would give -2,
        // as it does for gradient bevels.
        const bool mirrored = v < 0 && filterType() == kBevel;  // its dark side is rounded like the light one
        colors[v] = colorOf(mirrored ? -(-v * strength >> 8) : v * strength >> 8);
    }

    const int32_t width = area.wanted.width();
    forRows(job.workers, area.wanted.height(), int64_t{width} * 3, [&](int32_t first, int32_t end) {
        // Work space for each range of rows, so that workers don't share it.
        std::vector<int16_t> levels(width + kKernelOverrun);
        std::vector<uint32_t> lines(2 * width);
        for (int32_t row = first; row < end; ++row) {
            // Sampling adds to what is there, so the previous row must go. For a bevel the result
            // is light minus shadow.
            std::ranges::fill(levels, 0);
            shadow.sample(behind.xmin, behind.ymin + row, behindWeights, isBevel() ? -1 : 1, levels.data(),
                          width);
            if (isBevel())
                light.sample(inFront.xmin, inFront.ymin + row, inFrontWeights, 1, levels.data(), width);
            const int32_t y = area.wanted.ymin + row;
            filterKernels().lookUpColors(levels.data(), colors, area.destRow(job, y), width);
            composite(job, area, y, lines.data());
        }
    });
    return true;
}

// Brings the source together with a row of the effect, which is in the destination. `lines`: room for two.
void DropShadowFilter::composite(const FilterJob& job, const Area& area, int32_t y, uint32_t* lines) const {
    const FilterKernels& kernels = filterKernels();
    const int32_t x = area.wanted.xmin, width = area.wanted.width();
    uint32_t* const effect = area.destRow(job, y);
    const bool showsSource = compositeSource && !knockout;
    // The simple case of an outer effect: the source just covers it, and only where the two
    // overlap. If the source is hidden, the effect is already complete.
    if (!inner && !onTop && !knockout) {
        Rect inside;
        job.sourceBounds.intersect({x, x + width, y, y + 1}, &inside);
        if (showsSource && !inside.isEmpty())
            rowOver(pixelAddress(*job.source, inside.xmin, y), effect + (inside.xmin - x), inside.width());
        return;
    }

    // Before version 10 the source shapes the effect as if the destination had cut nothing off at its left
    // and top; movies have been made to look right with that.
    Point slip;
    if (job.movieVersion < 10)
        slip = {area.visible.xmin - area.covered.xmin, area.visible.ymin - area.covered.ymin};
    uint32_t *const shape = lines, *const source = lines + width;
    // The effect is trimmed by this shape when it is inner or knocked out; an outer one on top
    // never uses it.
    if (inner || !onTop) readRow(*job.source, job.sourceBounds, x - slip.x, y - slip.y, width, shape);
    if (showsSource) {
        Rect shown = job.sourceBounds;
        // With a slip of 3, the first 3 columns of the source are left out too, to match the moved
        // shape.
        shown.offset(slip.x, slip.y);
        shown.intersect(job.sourceBounds, &shown);
        readRow(*job.source, shown, x, y, width, source);
        inner ? kernels.effectInside(effect, source, shape, width)
              : kernels.effectOver(effect, source, width);
    } else if (inner || !onTop) {
        // An inner effect keeps to where the source is, an outer one to where it isn't: under an
        // alpha of 255 the factor is 255 or 0. An outer effect on top stays whole.
        kernels.scaleByAlpha(effect, shape, inner ? 0 : 255, width);
    }
}
