/*
 * Turns the curves of an outline into edges, strokes and fills for the raster. Fills are made
 * first, then setFills() and setLine() choose what the following curves bound, and addCurve() maps
 * each one to the device. With a scale-9 grid each curve goes through two pens, one by the plain
 * matrix and one by the grid. finish() must come last, as it places the fills by the bounds that
 * the curves have given them.
 */
#include "display/outline_drawing.h"

#include <algorithm>

#include "display/display_object.h"
#include "display/fill_matrix.h"
#include "display/scale9_grid.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/movie_thread.h"
#include "player/movie/shape_reader.h"
#include "raster/bitmap_fill.h"
#include "raster/gradient_fill.h"
#include "raster/raster.h"

namespace {

constexpr int32_t kTwips = 20;
constexpr uint16_t kLineScalingBits = 6, kOnlyAcross = 2, kOnlyDown = 4, kLineHasFill = 8;

// In sub-pixels.
int32_t lineWidth(const OutlineDrawing::Line& line, const Matrix& toDevice, int scale) {
    Point mapped;
    toDevice.deltaTransformPoint({line.width, line.width}, &mapped);
    switch (line.flags & kLineScalingBits) {
        case kOnlyAcross:
            return std::max(mapped.x, 1);
        case kOnlyDown:
            return std::max(mapped.y, 1);
        case kLineScalingBits:
            // With both bits set the matrix has no say, only the raster's scale: at 4, a line of
            // 40 twips is 8 sub-pixels wide.
            return std::max(line.width * scale / kTwips, 1);
        default:
            return toDevice.transformDistance(line.width);
    }
}

void setGradient(FillColorRecord* fill, const ShapeFill& style, const ColorTransform& transform) {
    fill->setKind(kGradientFill);
    auto& data = fill->data<GradientFillData>();
    data.type = static_cast<GradientType>(style.code);
    data.spreadInterpolation = style.spreadInterpolation;
    data.focalRatio = style.focalRatio;
    data.matrix = style.matrix;
    data.record = style.gradient;
    // Comes before the test for opacity, since the transform can change alpha. A single stop below
    // 255 makes the whole fill blend.
    transform.applyToGradientStops(&data.record);
    const auto& colors = data.record.colors;
    const bool opaque = std::all_of(colors.begin(), colors.begin() + data.record.count,
                                    [](uint32_t color) { return color >> 24 == 255; });
    fill->blendMode = opaque ? kBlendOpaque : kBlendNormal;
}

void setBitmap(FillColorRecord* fill, const ShapeFill& style, const ColorTransform& transform,
               const Character& shape) {
    // A shape without a movie or an unknown id gives no bitmap. The fill is then set up with a
    // null surface, as for an empty picture.
    auto* bitmap = shape.movie ? shape.movie->dictionary.findAs<BitmapCharacter>(style.bitmapId) : nullptr;
    // Fills read the pixels and make their half-size copies.
    auto* surface = bitmap ? const_cast<BitmapSurface*>(&bitmap->surface()) : nullptr;
    const bool usable = surface && surface->width > 0 && surface->height > 0;
    setBitmapFill(*fill, transform, usable ? surface : nullptr, style.matrix,
                  style.code & BitmapFillData::kClippedBit, !(style.code & BitmapFillData::kNoSmoothingBit));
}

}  // namespace

OutlineDrawing::OutlineDrawing(DisplayObject& object, const DrawContext& context, const Scale9Grid* grid)
    : object_(object),
      colors_(context.colorTransform),
      toDevice_(context.matrix),
      grid_(grid),
      raster_(*object.targetRaster()),
      plain_(raster_.client, raster_.scale(), &object.renderEdges),
      stretched_(raster_.client, raster_.scale(), &object.renderEdges),
      firstFill_(object.fillRecords) {
    if (!grid) return;
    // Both ways are measured, so that fills can be stretched from one to the other.
    plain_.area.boundsFlags = plain_.line.boundsFlags = EdgeBuilder::kOnlyBounds | EdgeBuilder::kSampledFirst;
    stretched_.area.boundsFlags = stretched_.line.boundsFlags = EdgeBuilder::kSampledSecond;
}

// --- Fills

FillColorRecord* OutlineDrawing::newFill() {
    constexpr uint32_t kLastNumber = 0xFFFF;
    auto* fill = new FillColorRecord(&raster_);
    fill->setKind(kNoFill);
    fill->blendMode = kBlendNormal;
    // Later fills get higher keys, up to 65535, which all further ones share.
    fill->layerKey = std::min(fillCount_++, kLastNumber);
    // New fills go to the front of the object's list; finish() counts on that.
    fill->nextFill = object_.fillRecords;
    object_.fillRecords = fill;
    return fill;
}

FillColorRecord* OutlineDrawing::newFill(const ShapeFill& style) {
    FillColorRecord* fill = newFill();
    if (style.isGradient()) {
        setGradient(fill, style, colors_);
    } else if (style.isBitmap()) {
        setBitmap(fill, style, colors_, *object_.character);
    } else {
        fill->setKind(kSolidFill);
        const uint32_t c = style.color;
        // The colour is packed with alpha on top: 0x80336699 is red 0x33, green 0x66, blue 0x99
        // and alpha 0x80.
        fill->setSolidColor(colors_, c >> 16 & 255, c >> 8 & 255, c & 255, c >> 24);
    }
    return fill;
}

FillColorRecord* OutlineDrawing::copyFill(const FillColorRecord& original) {
    FillColorRecord* fill = newFill();
    fill->copyPaint(original);
    return fill;
}

void OutlineDrawing::setFills(FillColorRecord* left, FillColorRecord* right, FillRule rule) {
    // One fill always lies to the left of its edges: masks count on their direction.
    fillsLeft_ = left;
    hasFill_ = left || right;
    for (EdgeBuilder* area : {&plain_.area, &stretched_.area}) {
        // A fill that is only on the right moves to the left slot, and addCurve() then reverses
        // the edges to match.
        area->fill0 = left ? left : right;
        area->fill1 = left ? right : nullptr;
        // With a fill on both sides an edge switches both, whatever rule was asked for.
        area->rule = left && right ? kToggleBoth : rule;
    }
}

// --- Lines

void OutlineDrawing::setLine(const Line& line, FillColorRecord* fill) {
    // The running stroke must end with its old width and fill before the pens get new ones.
    endLine();
    hasLine_ = fill;
    if (!fill) return;
    const int32_t width = lineWidth(line, toDevice_, raster_.scale());
    for (LineStroker* pen : {&plain_.line, &stretched_.line}) {
        pen->styleFlags = line.flags & ~kLineHasFill;
        pen->miterLimit = line.miterLimit;
    }
    // With a grid this pen follows the plain matrix without regard to the scaling bits; the width
    // for the grid goes to the other pen.
    plain_.line.setWidth(grid_ ? toDevice_.transformDistance(line.width) : width, fill);
    if (grid_) stretched_.line.setWidth(grid_->mapDistance(line.width), fill);
}

void OutlineDrawing::endLine() {
    if (!hasLine_) return;
    plain_.line.finish();
    if (grid_) stretched_.line.finish();
}

// --- Curves

void OutlineDrawing::add(Pen& pen, const QuadCurve& curve, bool toLeft, bool withLine) {
    if (withLine) pen.line.addSegment(curve);
    // setFills() puts a lone fill into fill0, so null here means none on either side.
    if (!pen.area.fill0) return;
    if (toLeft) return pen.area.addCurve(curve);
    // Only the copy for the area is turned round; the stroke keeps the direction in which the
    // outline was given.
    QuadCurve reversed = curve;
    reversed.reverse();
    pen.area.addCurve(reversed);
}

void OutlineDrawing::addCurve(const QuadCurve& curve) {
    auto mapped = [&](auto map) {
        Point p[3] = {curve.start(), curve.control(), curve.end()};
        for (Point& point : p) map(point);
        // A straight line stays one: only its ends count, and the control point is left out.
        QuadCurve out;
        if (curve.isLine) {
            out.setLine(p[0], p[2]);
        } else {
            out.set(p[0], p[1], p[2]);
        }
        return out;
    };
    add(plain_, mapped([&](Point& p) { toDevice_.transformPoint(p, &p); }), fillsLeft_, hasLine_);
    if (grid_) add(stretched_, mapped([&](Point& p) { grid_->mapPoint(p, &p); }), fillsLeft_, hasLine_);
}

void OutlineDrawing::addRect(const Rect& rect) {
    // The fill lies to the left here too.
    for (int corner = 4; corner > 0; --corner) {
        // Runs through the corners backwards, 0 to 3, 3 to 2, 2 to 1 and 1 to 0, so the outline
        // closes.
        QuadCurve side;
        side.setLine(rect.getCorner(corner & 3), rect.getCorner(corner - 1));
        addCurve(side);
    }
}

void OutlineDrawing::finish() {
    endLine();
    // Newest first, so the walk ends at the fill that was in front when this drawing began. Older
    // ones were not made here and stay as they are.
    for (FillColorRecord* fill = object_.fillRecords; fill != firstFill_; fill = fill->nextFill) {
        Matrix toDevice = toDevice_;
        const bool sampled = fill->kind == kGradientFill || fill->kind == kBitmapFill;
        // Gradients and bitmaps have to stretch with the shape: if it reaches from 0 to 100 by the
        // matrix and from 0 to 150 by the grid, the fill is widened by 1.5 after the matrix. Empty
        // bounds give nothing to map, so the plain matrix stays.
        if (grid_ && sampled && !fill->clipBounds()[0].isEmpty() && !fill->clipBounds()[1].isEmpty()) {
            Matrix stretch;
            Matrix::mapRectToRect(fill->clipBounds()[0], fill->clipBounds()[1], &stretch, toDevice.isFloat);
            toDevice.concat(stretch, &toDevice);
        }
        placeFill(*fill, toDevice);
    }
}
