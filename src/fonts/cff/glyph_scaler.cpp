/*
 * Turns one glyph into pixels by splitting the whole transform in two: scales and a skew along the
 * axes, applied as the charstring runs, and a residual applied last. getOutline picks the glyph's
 * dictionary values, derives a Scaling from them and the caller's transform, and lets
 * runCharstring draw through an OutlineBuilder into the caller's path. Conversion to quadratics
 * comes after that, since the number of pieces depends on the size in pixels, and measuring comes
 * last so that the box fits the final path. Between glyphs nothing is kept but the font and the
 * options.
 */
#include "fonts/cff/glyph_scaler.h"

#include "fonts/cff/type2_interpreter.h"

namespace fonts::cff {
namespace {

using enum PathElement::Type;

constexpr int kMaxQuadratics = 15;

Fix16 unit(Fix16 value) {
    return value > 0 ? kOne : -kOne;
}

// Hints need the font's y to stay on one axis of the screen.
Scaling splitTransform(const Transform& m) {
    // The defaults are scales of 1 and no hinting, so a transform with both a and b set passes
    // whole into the residual.
    Scaling split;
    split.residual = m;
    if (m.b != 0 && m.a != 0) return split;
    const bool upright = m.b == 0;
    const Fix16 along = upright ? m.a : m.b, slant = upright ? m.c : m.d, across = upright ? m.d : m.c;
    split.xScale = magnitude(along);
    // The residual applies the sign of `along` again, so the skew has to carry it too: a = -2 and
    // c = 0.5 give xScale 2 and skew -0.5, and -(2x - 0.5y) is -2x + 0.5y.
    split.skew = fix16Mul(unit(along), slant);
    split.yScale = magnitude(across);
    split.residual =
        upright ? Transform{unit(along), 0, 0, unit(across)} : Transform{0, unit(along), unit(across), 0};
    split.hinting = true;
    return split;
}

Fix16 snapOrigin(Fix16 origin, bool alongLine, Fix16 ppem) {
    // The mask below needs a power of two. At 12 pixels per em, 3.3 goes to 3.25 along the line
    // but to 3 across it.
    const Fix16 step = kOne / (!alongLine ? 1 : ppem < 24 * kOne ? 4 : ppem < 32 * kOne ? 2 : 1);
    return (origin + step / 2) & ~(step - 1);
}

Scaling prepareTransform(const CffPrivate& values, const Transform& t, CffGlyphScaler::Options options) {
    const FontMatrix& f = values.matrix;
    Scaling scaling =
        splitTransform({fracMul(t.a, f.a) + fracMul(t.c, f.b), fracMul(t.b, f.a) + fracMul(t.d, f.b),
                        fracMul(t.a, f.c) + fracMul(t.c, f.d), fracMul(t.b, f.c) + fracMul(t.d, f.d)});
    const Fix16 ppem = std::max({magnitude(t.a), magnitude(t.b), magnitude(t.c), magnitude(t.d)});
    // The split was given no translation, so the snapped origin goes in here and is not scaled.
    // With both a and b set neither axis is the line, and both snap to whole pixels.
    scaling.residual.tx = snapOrigin(t.tx, t.b == 0, ppem);
    scaling.residual.ty = snapOrigin(t.ty, t.b != 0 && t.a == 0, ppem);
    scaling.hinting &= options.hinting;
    if (options.darkening)
        scaling.darkening = {stemDarkening(f.a, ppem, values.stdVW), stemDarkening(f.d, ppem, 0)};
    return scaling;
}

// One coordinate of a cubic curve: a t³ + b t² + c t + d.
struct Cubic {
    Cubic(int64_t p0, int64_t p1, int64_t p2, int64_t p3)
        : a(p3 - 3 * p2 + 3 * p1 - p0), b(3 * (p0 - 2 * p1 + p2)), c(3 * (p1 - p0)), d(p0) {}

    // At t = k / n.
    Fix16 at(int64_t k, int64_t n) const {
        // At k = n the division is exact and yields the cubic's own end point, so the last piece
        // meets the next element without a gap.
        return saturate(((a * k + b * n) * k + c * n * n) * k / (n * n * n) + d);
    }
    int64_t slopeAt(int64_t k, int64_t n) const { return (3 * a * k + 2 * b * n) * k / (n * n) + c; }
    // Of the quadratic that stands for the piece which ends there.
    Fix16 controlBefore(int64_t k, int64_t n) const {
        // The mean of two candidates: the start plus half its tangent and the end minus half its
        // tangent, a tangent being slope / n.
        return saturate((int64_t(at(k - 1, n)) + at(k, n)) / 2 +
                        (slopeAt(k - 1, n) - slopeAt(k, n)) / (4 * n));
    }

    int64_t a, b, c, d;
};

// The error falls with the cube of the number of pieces.
int quadraticCount(int64_t thirdDifference) {
    if (thirdDifference <= kOne) return 1;
    // Two pieces do up to 10 * 8 = 80 pixels of third difference; 100 pixels need three, which do
    // up to 270.
    int n = 2;
    while (n < kMaxQuadratics && thirdDifference > int64_t(10) * n * n * n * kOne) ++n;
    return n;
}

std::vector<PathElement> cubicsToQuadratics(const std::vector<PathElement>& path) {
    std::vector<PathElement> result;
    result.reserve(2 * path.size());
    for (const PathElement& element : path) {
        if (element.type != kCubic) {
            result.push_back(element);
            continue;
        }
        // A cubic takes its start from the element before it, so it can't be the first; the
        // builder opens each contour with a move.
        const Vector start = result.back().end;
        const Cubic x(start.x, element.control1.x, element.control2.x, element.end.x);
        const Cubic y(start.y, element.control1.y, element.control2.y, element.end.y);
        const int n = quadraticCount(std::max(std::abs(x.a), std::abs(y.a)));
        for (int k = 1; k <= n; ++k)
            result.push_back(
                {kQuadratic, {x.at(k, n), y.at(k, n)}, {x.controlBefore(k, n), y.controlBefore(k, n)}});
    }
    return result;
}

void measure(GlyphOutline& outline) {
    // Starting from a point of the path instead of 0 keeps the origin out of the box when the
    // glyph lies away from it.
    outline.min = outline.max = outline.path.empty() ? Vector() : outline.path.back().end;
    const auto include = [&](Vector p) {
        outline.min = {std::min(outline.min.x, p.x), std::min(outline.min.y, p.y)};
        outline.max = {std::max(outline.max.x, p.x), std::max(outline.max.y, p.y)};
    };
    for (const PathElement& element : outline.path) {
        include(element.end);
        if (element.type >= kQuadratic) include(element.control1);
        if (element.type == kCubic) include(element.control2);
    }
}

}  // namespace

std::optional<CffGlyphScaler> CffGlyphScaler::createForFont(FontError& error, const SfntFont& font,
                                                            Options options) {
    if (!font.tables().cff) fail(error, FontError::kUnsupported);
    auto opened = CffFont::open(error, font.tables().cff.value_or(FontBytes()));
    if (!opened) return {};
    return CffGlyphScaler(std::move(*opened), options);
}

FontError CffGlyphScaler::getOutline(Glyph glyph, const Transform& transform, GlyphOutline& outline) {
    FontError error = FontError::kNone;
    if (glyph >= glyphCount()) glyph = 0;
    const CffPrivate& values = font_.selectFontDict(error, glyph);
    const Scaling scaling = prepareTransform(values, transform, options);
    outline.path.clear();
    // The builder holds references to `values`, `scaling` and the path, so they must outlive it
    // and the font dictionary must not be switched before the run ends.
    OutlineBuilder builder(values, scaling, outline.path);
    const Fix16 width = runCharstring(error, font_, values, glyph, builder);
    // The residual includes the snapped origin, so this is a position and not a distance.
    outline.advance = scaling.residual.apply({fix16Mul(scaling.xScale, width), 0});
    // A half-drawn path is dropped before it is measured, which makes the box all 0.
    if (failed(error)) outline.path.clear();
    if (options.quadratic) outline.path = cubicsToQuadratics(outline.path);
    measure(outline);
    return error;
}

}  // namespace fonts::cff
