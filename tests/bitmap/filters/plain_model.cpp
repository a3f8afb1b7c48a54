/*
 * Computes the expected pixels of a filter. applyModel() keeps a copy of the old destination,
 * finds the rectangle the filter touches, and asks the model() overload for the filter's type for
 * a function from position to pixel, which it calls for each visible position. Positions are in
 * the source's plane until Scene::shift leads to the destination. Blur and the shadows prepare a
 * whole blurred image first, while the others compute a pixel on demand. Except for blur, these
 * functions refer to the filter and the Scene, so both must outlive the last call.
 */
#include "plain_model.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>

#include "bitmap/data/bitmap_data.h"
#include "bitmap/data/pixel.h"
#include "bitmap/filters/blur_filter.h"
#include "bitmap/filters/color_matrix_filter.h"
#include "bitmap/filters/convolution_filter.h"
#include "bitmap/filters/displacement_map_filter.h"
#include "bitmap/filters/shadow_filters.h"

namespace {

using PixelAt = std::function<uint32_t(int x, int y)>;  // in the source's plane

int channel(uint32_t pixel, int k) {  // blue, green, red, alpha
    return pixel >> 8 * k & 255;
}

// Limits each value to 0..255, so callers may hand over sums that are negative or too large.
uint32_t fromChannels(const std::function<int64_t(int k)>& value) {
    uint32_t pixel = 0;
    for (int k = 0; k < 4; ++k) pixel |= uint32_t(std::clamp<int64_t>(value(k), 0, 255)) << 8 * k;
    return pixel;
}

// A negative value or NaN fails the comparison and gives 0. The cap keeps infinity within what
// llrint can convert, and fromChannels() then brings it down to 255.
int64_t nearest(double value) {
    return value > 0 ? std::llrint(std::min(value, 1e6)) : 0;
}

// Both pixels are premultiplied. At source alpha 0 the weight of what lies below is 256 and leaves
// it unchanged; at 255 it is 1, and 255 * 1 >> 8 is 0, so an opaque source hides it.
uint32_t over(uint32_t source, uint32_t below) {
    return fromChannels(
        [&](int k) { return channel(source, k) + (channel(below, k) * (256 - channel(source, 3)) >> 8); });
}

struct Scene {
    const Image& source;
    const Image& destination;  // as it was
    const Use& use;
    Rect covered, visible;
    Point shift;

    uint32_t before(int x, int y) const { return destination.get(x + shift.x, y + shift.y); }
    // A transparent destination takes the source pixel itself, alpha included; an opaque one has
    // it blended over the old pixel.
    uint32_t copied(int x, int y) const {
        if (!source.has(x, y)) return before(x, y);
        return destination.transparent ? source.get(x, y) : over(source.get(x, y), before(x, y));
    }
};

// --- Blur

double sizeOf(double blur, double scale) {
    return std::max(1.0, (blur - 1) * scale + 1);
}

// The quality indexes the table up to 10 and must not be negative. Above that the integer division
// rounds down, so 11 gives 5.
double factorOf(int quality) {
    constexpr float kFactors[] = {0, 1, 2.1f, 2.7f, 3.1f, 3.5f, 3.8f, 4, 4.2f, 4.4f, 4.6f};
    return quality <= 10 ? kFactors[quality] : quality / 2;
}

// Along the rows; the result is turned over.
Image boxPasses(Image image, double size, int passes, int weightBits) {
    const double r = std::min({254.0, size, image.width / 2.0});
    int k = 1;
    while (r >= 1 << k) ++k;
    // Taps -n to n weigh m each, the two beyond them weigh edge. For r = 4 and 7 weight bits, k is
    // 3, m 16, n 1 and edge 16 * 1.5 - 16 = 8, so total is 3 * 16 + 2 * 8 = 64. As total is built
    // from the rounded edge, an even area keeps its value.
    const int m = r >= 128 ? 1 : 1 << (weightBits - k), n = int(std::floor(r / 2 - 0.5));
    const int edge = int(std::floor(m * (r / 2 - 0.5) - m * n)), total = m * (2 * n + 1) + 2 * edge;
    for (int pass = 0; pass < passes && r > 1; ++pass) {
        // Reading from image itself would mix in pixels that this pass has already changed.
        const Image in = image;
        for (int y = 0; y < in.height; ++y) {
            for (int x = 0; x < in.width; ++x) {
                image.at(x, y) = fromChannels([&](int c) {
                    auto tap = [&](int j) {
                        return channel(in.get(std::clamp(x + j, 0, in.width - 1), y), c);
                    };
                    int sum = edge * (tap(-n - 1) + tap(n + 1));
                    for (int j = -n; j <= n; ++j) sum += m * tap(j);
                    return sum / total;
                });
            }
        }
    }
    // Turning lets the same row code blur the columns: the second call in blurred() gets them as
    // rows and turns the picture upright again.
    Image turned{image.height, image.width};
    for (int y = 0; y < image.height; ++y) {
        for (int x = 0; x < image.width; ++x) turned.at(y, x) = image.get(x, y);
    }
    return turned;
}

// Calls pixel for the whole rectangle before returning, so it may refer to the caller's locals.
// The returned function holds its own copy of the image and gives 0 outside r.
PixelAt blurred(const Rect& r, const PixelAt& pixel, double sizeX, double sizeY, int passes, int weightBits) {
    Image image{r.width(), r.height()};
    for (int y = 0; y < image.height; ++y) {
        for (int x = 0; x < image.width; ++x) image.at(x, y) = pixel(r.xmin + x, r.ymin + y);
    }
    image = boxPasses(boxPasses(image, sizeX, passes, weightBits), sizeY, passes, weightBits);
    return [=](int x, int y) { return image.get(x - r.xmin, y - r.ymin); };
}

PixelAt model(const BlurFilter& f, const Scene& s) {
    const double bx = sizeOf(f.blurX, s.use.scale.x), by = sizeOf(f.blurY, s.use.scale.y);
    const bool fills = s.visible.width() == s.destination.width && s.visible.height() == s.destination.height;
    // Here only the visible part is blurred, without margins, so boxPasses() repeats its border
    // pixels instead of fading into transparency.
    if (fills && (s.use.version < 10 || (bx <= s.covered.width() / 2.0 && by <= s.covered.height() / 2.0))) {
        return blurred(
            s.visible, [&](int x, int y) { return s.source.has(x, y) ? s.copied(x, y) : 0; }, bx, by,
            f.quality, 7);
    }
    // Margins in which the source reads as transparent. A box of 4 at quality 1 gives lrint(4 * 1
    // + 1) = 5, halved to 2, plus 1: 3 pixels on either side.
    const int hx = int(std::lrint(bx * factorOf(f.quality) + 1) >> 1) + 1,
              hy = int(std::lrint(by * factorOf(f.quality) + 1) >> 1) + 1;
    return blurred(
        {s.covered.xmin - hx, s.covered.xmax + hx, s.covered.ymin - hy, s.covered.ymax + hy},
        [&](int x, int y) { return s.source.get(x, y); }, bx, by, f.quality, 7);
}

// --- Shadows

uint32_t effectColor(const DropShadowFilter& f, const GradientRamp& ramp, int v) {
    switch (f.filterType()) {
        case BitmapFilter::kGradientGlow:
            return ramp[std::clamp(v * f.strength >> 8, 0, 255)];
        case BitmapFilter::kGradientBevel:
            // A bevel's value is signed, so the ramp is centred: at strength 256, -255 leads to
            // entry 0, 0 to 128 and 255 to 255.
            return ramp[std::clamp(((v * f.strength >> 8) + 256) / 2, 0, 255)];
        default:
            return scalePixelAlpha(premultiplyPixel(v < 0 ? f.shadowColor : f.color),
                                   std::min(255, std::abs(v) * f.strength >> 8));
    }
}

uint32_t composite(const DropShadowFilter& f, const Scene& s, int x, int y, uint32_t color) {
    int qx = x, qy = y;
    // Below version 10, the alpha is read further left or up by as much as the destination's edge
    // cuts off the covered rectangle; the colour still comes from (x, y).
    if (s.use.version < 10) qx -= s.visible.xmin - s.covered.xmin, qy -= s.visible.ymin - s.covered.ymin;
    const uint32_t alpha = s.source.get(qx, qy) >> 24, source = s.source.get(x, y);
    // The order of these cases matters, as each relies on the earlier ones having returned. This
    // one shows the effect alone, cut to the source's shape.
    if (f.inner && (f.knockout || !f.compositeSource)) return scalePixelAlpha(color, alpha);
    if (f.inner && alpha == 255) return over(color, source);
    // Blends over the source's colour made opaque and applies the alpha once at the end, so the
    // effect cannot spill past a half-transparent edge.
    if (f.inner) return scalePixelAlpha(over(color, unmultiplyPixel(source) | kOpaque), alpha);
    if (f.knockout) return f.onTop ? color : scalePixelAlpha(color, 255 - alpha);
    if (!f.compositeSource) return color;
    if (f.onTop) return s.source.has(qx, qy) ? over(color, source) : color;
    return over(source, color);
}

PixelAt model(const DropShadowFilter& f, const Scene& s) {
    const double a = f.angle + 1.57079632;
    const double dx = std::sin(a) * f.distance * s.use.scale.x, dy = std::cos(a) * f.distance * s.use.scale.y;
    const double length = std::sqrt(dx * dx + dy * dy), phi = std::atan2(dx, dy);
    // The offset in 256ths of a pixel, raised by 256 whole pixels so that division and remainder
    // round down for negative offsets too. For -1.5 it is 65536 - 384 = 65152, which splits into
    // ox = 254 - 256 = -2 and fx = 128.
    const int X = int(std::lrint(std::sin(phi) * length * 256 + 65536)),
              Y = int(std::lrint(-std::cos(phi) * length * 256 + 65536));
    const int ox = X / 256 - 256, oy = Y / 256 - 256, fx = X % 256, fy = Y % 256;

    const double bx = sizeOf(f.blurX, s.use.scale.x), by = sizeOf(f.blurY, s.use.scale.y);
    const Rect& v = s.visible;
    // The part of the mask that will be looked up. A bevel reads on both sides of each pixel, a
    // shadow only against its offset.
    const Rect e = f.isBevel() ? Rect{v.xmin - std::abs(ox), v.xmax + std::abs(ox), v.ymin - std::abs(oy),
                                      v.ymax + std::abs(oy)}
                               : Rect{v.xmin - ox, v.xmax - ox, v.ymin - oy, v.ymax - oy};
    const int mx = int(std::lrint((bx * factorOf(f.quality) + 1) * 0.5)) + 1;
    int my = int(std::lrint((by * factorOf(f.quality) + 1) * 0.5)) + 1;
    // boxPasses() limits the box to half the length, so a low picture gets more margin. With e one
    // pixel high, by = 20 and quality 1, my is 11 and half 12; adding 8 makes the mask 40 high,
    // just enough.
    if (const int half = (e.height() + 1 + 2 * my) >> 1; half < by) my += int(std::lrint(by - half));
    // An inner shadow is cast by what surrounds the shape, so its mask is inverted, and outside
    // the source it is 255.
    const uint32_t flip = f.inner && f.isPlain() ? 255 : 0;
    // The alpha travels in the lowest channel with the others at 0, so a looked-up pixel is the
    // mask value itself.
    const PixelAt mask = blurred(
        {e.xmin - mx - 1, e.xmax + mx, e.ymin - my - 1, e.ymax + my},
        [&](int x, int y) { return s.source.get(x, y) >> 24 ^ flip; }, bx, by, f.quality, 8);

    GradientRamp ramp{};
    // Only the gradient filters have stops; for the others the cast would be wrong.
    if (const bool hasRamp = !f.isPlain() && f.filterType() != BitmapFilter::kBevel; hasRamp)
        buildGradientRamp(&ramp, static_cast<const GradientFilter&>(f).stops, 0);
    // Three weights are rounded down and the last takes the rest, so they add up to 256 and an
    // even mask keeps its value. For fx = fy = 1 they are 254, 0, 0 and 2.
    const uint32_t w11 = (256 - fx) * (256 - fy) >> 8, w01 = fx * (256 - fy) >> 8, w10 = (256 - fx) * fy >> 8,
                   w00 = 256 - w11 - w01 - w10;
    return [=, &f, &s](int x, int y) {
        auto square = [&](int px, int py, std::array<uint32_t, 4> w) {
            return int(mask(px, py) * w[0] + mask(px + 1, py) * w[1] + mask(px, py + 1) * w[2] +
                       mask(px + 1, py + 1) * w[3]) >>
                   8;
        };
        const int behind = square(x - ox - 1, y - oy - 1, {w00, w10, w01, w11});
        // Positive where the mask ahead is stronger, negative where the one behind is;
        // effectColor() picks the colour by this sign.
        const int value = f.isBevel() ? square(x + ox, y + oy, {w11, w01, w10, w00}) - behind : behind;
        return composite(f, s, x, y, effectColor(f, ramp, value));
    };
}

// --- Convolution

bool hasWholeWeights(const ConvolutionFilter& f) {
    bool fits = f.matrixX == 3 && f.matrixY == 3 && f.matrix.size() == 9 && f.bias == std::trunc(f.bias);
    float sum = 0, least = 0;
    for (float value : f.matrix) {
        least = std::min(least, value);
        // The running sum is limited as well as each weight, so the order of the weights can
        // decide the outcome.
        fits &= value == std::trunc(value) && std::abs(value) <= 127 && std::abs(sum += value) <= 127;
    }
    return fits && f.divisor <= 256 && f.divisor >= (least < 0 ? 2.0001f : 1.1f);
}

PixelAt model(const ConvolutionFilter& f, const Scene& s) {
    return [&](int x, int y) {
        if (f.matrixX == 0 || f.matrixY == 0) return s.copied(x, y);
        auto sample = [&](int px, int py) {
            // The colour is taken as not premultiplied, like the samples it stands beside.
            if (!f.clamp && !s.source.has(px, py)) return f.color;
            return unmultiplyPixel(
                s.source.get(std::clamp(px, 0, s.source.width - 1), std::clamp(py, 0, s.source.height - 1)));
        };
        const bool whole = hasWholeWeights(f) && s.source.has(x - 1, y - 1) && s.source.has(x + 1, y + 1);
        const uint32_t straight = fromChannels([&](int k) {
            float sum = 0;
            for (int j = 0; j < f.matrixY; ++j) {
                for (int i = 0; i < f.matrixX; ++i) {
                    const uint32_t p = sample(x - f.matrixX / 2 + i, y - f.matrixY / 2 + j);
                    sum += f.matrix[j * f.matrixX + i] * float(channel(p, k));
                }
            }
            // Multiplies by a reciprocal in 65536ths. For divisor 9 that is 7281 + 1, and a sum of
            // 900 gives 6553800 >> 16 = 100; without the added 1 it would be 99.
            if (whole) return (int64_t(sum) * (int64_t(65536 / f.divisor) + 1) >> 16) + int64_t(f.bias);
            // Taking off 0.499 before rounding comes close to rounding down: 10.9 becomes 10.401
            // and then 10. A divisor of 0 counts as 1.
            return nearest(sum * (f.divisor == 0 ? 1 : 1 / f.divisor) + (f.bias - 0.499f));
        });
        const uint32_t alpha =
            !s.destination.transparent ? 255 : (f.preserveAlpha ? sample(x, y) : straight) >> 24;
        return (whole ? scalePixelAlphaDown : scalePixelAlpha)(straight | kOpaque, alpha);
    };
}

// --- Colour matrix

PixelAt model(const ColorMatrixFilter& f, const Scene& s) {
    bool fades = f.matrix[18] >= 0 && f.matrix[18] <= 1, fixed = true;
    for (int i = 0; i < 20; ++i) {
        // True for an identity matrix in all but the alpha factor; such a filter can scale the
        // stored premultiplied pixel without unmultiplying it first.
        fades &= i == 18 || f.matrix[i] == (i % 6 == 0 ? 1 : 0);
        fixed &= i % 5 == 4 ? std::abs(f.matrix[i]) <= 8000 : std::abs(f.matrix[i] * 2048) <= 32767;
    }
    return [=, &f, &s](int x, int y) {
        if (!s.source.has(x, y)) return s.before(x, y);
        const uint32_t stored = s.source.get(x, y), p = unmultiplyPixel(stored);
        if (fades)
            return fromChannels([&](int k) { return channel(stored, k) * int(f.matrix[18] * 256) >> 8; });
        constexpr int kOrder[] = {2, 1, 0, 3};  // between channels and rows or columns
        const bool whole = fixed && stored;
        const uint32_t straight = fromChannels([&](int k) {
            const float* row = &f.matrix[5 * kOrder[k]];
            double sum = 0;
            // Counts in quarters, with 2 added to round to nearest. A factor of 0.5 is 1024, so a
            // channel of 100 adds 100 * 128 * 1024 >> 16 = 200, and 202 >> 2 is 50.
            int64_t quarters = std::llrint(row[4] * 4) + 2;
            for (int i = 0; i < 4; ++i) {
                sum += double(row[i]) * channel(p, kOrder[i]);
                quarters += channel(p, kOrder[i]) * 128 * std::llrint(row[i] * 2048) >> 16;
            }
            return whole ? quarters >> 2 : nearest(sum + row[4]);
        });
        const uint32_t alpha = s.destination.transparent ? straight >> 24 : 255;
        return (whole ? scalePixelAlphaDown : scalePixelAlpha)(straight | kOpaque, alpha);
    };
}

// --- Displacement, at scale 1

PixelAt model(const DisplacementMapFilter& f, const Scene& s) {
    return [&](int x, int y) {
        const int mapX = x - f.mapPoint.x, mapY = y - f.mapPoint.y;
        if (!f.mapBitmap || !f.mapBitmap->bounds().contains({mapX, mapX + 1, mapY, mapY + 1}))
            return s.source.has(x, y) ? s.copied(x, y) : premultiplyPixel(f.color);
        auto distance = [&](int component, float scale) {
            const int k = component == 1   ? 2
                          : component == 2 ? 1
                          : component == 4 ? 0
                          : component == 8 ? 3
                                           : -1;
            // In 65536ths of a pixel, with 128 meaning no movement. A map value of 192 at scale 32
            // gives 64 * 8192 = 524288, which is 8 pixels; an unknown component moves nothing.
            return k < 0 ? 0 : (channel(f.mapBitmap->getPixel32(mapX, mapY), k) - 128) * int(scale * 256);
        };
        const int tx = distance(f.componentX, f.scaleX), ty = distance(f.componentY, f.scaleY);
        const int w = s.source.width, h = s.source.height, fx = tx >> 8 & 255, fy = ty >> 8 & 255;
        int sx = x + (tx >> 16), sy = y + (ty >> 16);
        // Each axis falls back by itself, and the fraction in fx or fy stays in force.
        if (f.mode == kDisplaceIgnore && (sx < 0 || sx >= w)) sx = x;
        if (f.mode == kDisplaceIgnore && (sy < 0 || sy >= h)) sy = y;
        auto sample = [&](int px, int py) {
            // The second remainder brings negative positions into range: -1 becomes w - 1.
            if (f.mode == kDisplaceWrap) return s.source.get((px % w + w) % w, (py % h + h) % h);
            if (f.mode == kDisplaceColor && !s.source.has(px, py)) return premultiplyPixel(f.color);
            return s.source.get(std::clamp(px, 0, w - 1), std::clamp(py, 0, h - 1));
        };
        return fromChannels([&](int k) {
            return (channel(sample(sx, sy), k) * ((256 - fx) * (256 - fy) >> 8) +
                    channel(sample(sx + 1, sy), k) * (fx * (256 - fy) >> 8) +
                    channel(sample(sx, sy + 1), k) * ((256 - fx) * fy >> 8) +
                    channel(sample(sx + 1, sy + 1), k) * (fx * fy >> 8)) >>
                   8;
        });
    };
}

}  // namespace

bool applyModel(const BitmapFilter& filter, const Image& source, Image* destination, const Use& use) {
    // The models read the old pixels from this copy while the loop below overwrites the
    // destination.
    const Image before = *destination;
    using enum BitmapFilter::Type;
    const auto type = filter.filterType();
    const bool isShadow =
        type != kBlur && type != kConvolution && type != kColorMatrix && type != kDisplacementMap;
    // Refuses before anything is written, so the destination stays as it was.
    if (isShadow && !before.transparent) return false;
    const Point shift{use.destPoint.x - use.sourceRect.xmin, use.destPoint.y - use.sourceRect.ymin};
    Scene s{source, before, use, {}, {}, shift};
    s.covered = filter.generateFilterRect({0, source.width, 0, source.height}, use.sourceRect, 1, use.scale);
    // The destination's bounds are moved into the source's plane, where covered already lies.
    s.covered.intersect({-shift.x, before.width - shift.x, -shift.y, before.height - shift.y}, &s.visible);
    // Nothing to draw still counts as success, unlike the refusal above.
    if (s.visible.isEmpty()) return true;

    PixelAt pixel;
    // The type alone decides the cast, so a new kind of filter needs its own case here and in
    // isShadow, or it is treated as a shadow.
    switch (filter.filterType()) {
        case BitmapFilter::kBlur:
            pixel = model(static_cast<const BlurFilter&>(filter), s);
            break;
        case BitmapFilter::kConvolution:
            pixel = model(static_cast<const ConvolutionFilter&>(filter), s);
            break;
        case BitmapFilter::kColorMatrix:
            pixel = model(static_cast<const ColorMatrixFilter&>(filter), s);
            break;
        case BitmapFilter::kDisplacementMap:
            pixel = model(static_cast<const DisplacementMapFilter&>(filter), s);
            break;
        default:
            pixel = model(static_cast<const DropShadowFilter&>(filter), s);
    }
    for (int y = s.visible.ymin; y < s.visible.ymax; ++y) {
        for (int x = s.visible.xmin; x < s.visible.xmax; ++x)
            destination->at(x + shift.x, y + shift.y) = pixel(x, y) | (before.transparent ? 0 : kOpaque);
    }
    return true;
}
