/*
 * Gathers rectangles and letters as areas, each with closed outlines in dots, one colour or
 * picture, and the clip in force when it was made. Letters arrive through `OutlineCollector`,
 * which maps them to dots and turns cubic curves into quadratic ones; a letter that yields no
 * outline is painted into a bitmap by `drawPicture`. `finish` then replays the areas, in the order
 * they were stored, into an `OutlineDrawing`. A clip must therefore be set before the things it
 * should cut.
 */
#include "text/classic/drawing/device_outlines.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "display/display_object.h"
#include "display/drawing/curve_clipping.h"
#include "display/drawing/outline_drawing.h"
#include "platform/host/canvas.h"
#include "platform/host/font.h"
#include "raster/fills/bitmap_fill.h"

namespace {

// Quadratic curves that stay within half a dot of a cubic one.
void addCubic(const FloatPoint (&p)[4], std::vector<QuadCurve>& out, int depth = 0) {
    // The distance between the cubic and its replacement is at most this factor times the length
    // of the bend, and each halving divides the bend by 8. A bend of 100 gives 4.81, then 0.60,
    // then 0.08 dots, so two halvings and four curves do.
    constexpr float kTolerance = 0.5f, kDistancePerBend = 0.0481f;  // sqrt(3) / 36
    // Bounds the recursion to 64 curves, even for coordinates that never meet the tolerance.
    constexpr int kMostHalvings = 6;
    const float bendX = p[3].x - 3 * p[2].x + 3 * p[1].x - p[0].x,
                bendY = p[3].y - 3 * p[2].y + 3 * p[1].y - p[0].y;
    if (depth == kMostHalvings || std::hypot(bendX, bendY) * kDistancePerBend <= kTolerance) {
        // Exact if the cubic was a quadratic curve to begin with: 0, 2, 2, 0 gives (3 * 4 - 0) / 4
        // = 3, the control point it was raised from.
        const FloatPoint control{(3 * (p[1].x + p[2].x) - p[0].x - p[3].x) / 4,
                                 (3 * (p[1].y + p[2].y) - p[0].y - p[3].y) / 4};
        out.emplace_back().setFromFloats(p[0], control, p[3]);
        return;
    }
    auto middle = [](FloatPoint a, FloatPoint b) { return FloatPoint{(a.x + b.x) / 2, (a.y + b.y) / 2}; };
    const FloatPoint a = middle(p[0], p[1]), b = middle(p[1], p[2]), c = middle(p[2], p[3]),
                     ab = middle(a, b), bc = middle(b, c), half = middle(ab, bc);
    // Both halves use the same point `half`, so no gap opens between them, and they are added in
    // the direction of the path.
    addCubic({p[0], a, ab, half}, out, depth + 1);
    addCubic({half, bc, c, p[3]}, out, depth + 1);
}

class OutlineCollector final : public host::GlyphPath {
  public:
    OutlineCollector(std::vector<QuadCurve>& out, const double (&toSurface)[6]) : out_(out), m_(toSurface) {}

    void move(float x, float y) override { start_ = end_ = map(x, y); }
    void line(float x, float y) override { lineTo(map(x, y)); }
    void curve(const float c[6]) override {
        // Mapped before it is split, so that the tolerance is measured in dots and not in the
        // font's own units.
        const FloatPoint cubic[4] = {end_, map(c[0], c[1]), map(c[2], c[3]), map(c[4], c[5])};
        addCubic(cubic, out_);
        end_ = cubic[3];
    }
    // A filled outline has to end where it began; if it already does, `lineTo` adds nothing.
    void close() override { lineTo(start_); }

  private:
    FloatPoint map(double x, double y) const {
        return {float(m_[0] * x + m_[2] * y + m_[4]), float(m_[1] * x + m_[3] * y + m_[5])};
    }
    void lineTo(FloatPoint to) {
        if (to.x == end_.x && to.y == end_.y) return;
        out_.emplace_back().setLineFromFloats(end_, to);
        end_ = to;
    }

    std::vector<QuadCurve>& out_;
    // Both this and `out_` are references, so the matrix and the list must outlive the collector.
    const double (&m_)[6];
    FloatPoint start_{}, end_{};
};

}  // namespace

void DeviceOutlines::fillRect(const Rect& rect, uint32_t color) {
    addRect(areas_.emplace_back(Area{color, {}, {}, {}, clip_}), rect);
}

void DeviceOutlines::addRect(Area& area, const Rect& rect) {
    // The mask leads from corner 3 back to corner 0 and so closes the outline.
    for (int corner = 0; corner < 4; ++corner)
        area.outline.emplace_back().setLine(rect.getCorner(corner), rect.getCorner((corner + 1) & 3));
}

void DeviceOutlines::drawGlyphs(std::span<const host::PlacedGlyph> glyphs, float size, uint32_t color,
                                const double toSurface[6]) {
    // All letters of one call that have outlines share this area, and with it a single fill.
    Area outlines{color, {}, {}, {}, clip_};
    for (const host::PlacedGlyph& glyph : glyphs) {
        const double* const m = toSurface;
        // Scale and slant stay, and only the origin moves to the glyph's place: with a scale of 2
        // and an offset of 10, a glyph at x = 5 starts at 20.
        const double placed[6] = {m[0],
                                  m[1],
                                  m[2],
                                  m[3],
                                  m[0] * glyph.x + m[2] * glyph.y + m[4],
                                  m[1] * glyph.x + m[3] * glyph.y + m[5]};
        OutlineCollector collector(outlines.outline, placed);
        if (!host::glyphOutline(glyph.font, size, glyph.glyph, &collector))
            drawPicture(glyph, size, color, placed);
    }
    // Stored after the loop, so pictures from the same call come before the outlines.
    areas_.push_back(std::move(outlines));
}

void DeviceOutlines::drawPicture(const host::PlacedGlyph& glyph, float size, uint32_t color,
                                 const double toSurface[6]) {
    // A generous box around the glyph's origin, with y growing downwards: at size 20 it spans -5
    // to 30 across and -25 to 10 down. Whatever a glyph paints beyond it is lost.
    constexpr double kAbove = 1.25, kBelow = 0.5, kBeside = 0.25, kWidest = 1.5;  // of the size
    double left = INFINITY, top = INFINITY, right = -INFINITY, bottom = -INFINITY;
    // All four corners are mapped, since under a rotation any of them can be the outermost.
    for (const double x : {-kBeside * size, kWidest * size}) {
        for (const double y : {-kAbove * size, kBelow * size}) {
            const double* const m = toSurface;
            const double dotX = m[0] * x + m[2] * y + m[4], dotY = m[1] * x + m[3] * y + m[5];
            left = std::min(left, dotX);
            right = std::max(right, dotX);
            top = std::min(top, dotY);
            bottom = std::max(bottom, dotY);
        }
    }
    Area area{color,
              {},
              std::make_shared<BitmapSurface>(),
              {int32_t(std::floor(left)), int32_t(std::floor(top))},
              clip_};
    BitmapSurface& picture = *area.picture;
    // The corner was rounded down, also below zero, and the last dot counts in full: from -5.5 to
    // 30.2 the corner is -6 and the width 30 + 6 + 1 = 37.
    const int width = int(right) - area.corner.x + 1, height = int(bottom) - area.corner.y + 1;
    // If the bitmap can't be made, the glyph is left out.
    if (!picture.create(kSurface32, width, height, nullptr, false, true)) return;
    picture.hasAlpha = true;
    // Dots that the glyph doesn't touch must stay transparent.
    std::memset(picture.pixels, 0, size_t(picture.rowBytes) * picture.height);
    host::Canvas* const canvas = host::openCanvas(
        {reinterpret_cast<uint32_t*>(picture.pixels), picture.width, picture.height, picture.rowBytes, true});
    // Moves the area's corner to the bitmap's origin. It is set before `toSurface` because the
    // shift is in dots and has to act on points already mapped.
    const double toPicture[6] = {1, 0, 0, 1, -double(area.corner.x), -double(area.corner.y)};
    host::transform(canvas, toPicture);
    host::transform(canvas, toSurface);
    host::PlacedGlyph atOrigin = glyph;
    // The glyph's place is already part of `toSurface` and would count twice.
    atOrigin.x = atOrigin.y = 0;
    // Colours come without alpha, so it is set to opaque here: 0x336699 becomes 0xFF336699.
    host::drawGlyphs(canvas, &atOrigin, 1, size, color | 0xFF000000, 0, 0, host::GlyphPlaces::kExact);
    host::closeCanvas(canvas);
    addRect(area, {area.corner.x, area.corner.x + width, area.corner.y, area.corner.y + height});
    areas_.push_back(std::move(area));
}

void DeviceOutlines::finish(DisplayObject& object, const DrawContext& context,
                            const Matrix& toSubpixels) const {
    OutlineDrawing drawing(object, context, nullptr);
    drawing.setMatrix(toSubpixels);
    for (const Area& area : areas_) {
        FillColorRecord* const fill = drawing.newFill();
        if (area.picture) {
            Matrix place;
            place.tx = area.corner.x;
            place.ty = area.corner.y;
            setBitmapFill(*fill, context.colorTransform, area.picture.get(), place, true, false);
            // The fill shares ownership, so the pixels last even when this object is gone.
            fill->data<BitmapFillData>().ownedSurface = area.picture;
        } else {
            fill->setKind(kSolidFill);
            fill->setSolidColor(context.colorTransform, area.color >> 16 & 255, area.color >> 8 & 255,
                                area.color & 255, 255);
        }
        // By the winding rule, overlapping letters that run the same way stay filled; an even-odd
        // rule would leave holes there.
        drawing.setFills(fill, nullptr, kWinding);
        for (const QuadCurve& curve : area.outline) {
            // An empty clip lets everything through instead of hiding it.
            if (area.clip.isEmpty()) {
                drawing.addCurve(curve);
            } else {
                addClippedCurve(curve, area.clip, &drawing);
            }
        }
    }
    drawing.finish();
}
