/*
 * Turns curves, lines and meshes in an object's own space into raster edges and fill records,
 * which hang in the object's own lists. A curve goes through the device matrix to the plain pen
 * and, if there is a grid, through the grid to the stretched pen as well; setFills() and setLine()
 * prepare both pens beforehand. finish() places the new fills, while takeBounds() removes them
 * again and answers their area. New fills go to the head of the list, so those in front of
 * firstFill_ belong to this drawing. mark() and returnToMark() rely on the same order to take back
 * what came later.
 */
#include "display/drawing/outline_drawing.h"

#include <algorithm>
#include <utility>

#include "display/display_list.h"
#include "display/display_object.h"
#include "display/drawing/fill_matrix.h"
#include "display/drawing/scale9_grid.h"
#include "display/window_pixels.h"
#include "foundation/numbers.h"
#include "memory/edge_record_allocator.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "player/movie/shape_reader.h"
#include "raster/fills/bitmap_fill.h"
#include "raster/fills/gradient_fill.h"
#include "raster/raster.h"

namespace {

// The two scaling bits make four cases: 0 follows the whole matrix, 2 its x axis, 4 its y axis,
// and 6 ignores the matrix. The bit 8 is taken out before the flags reach the strokers.
constexpr uint16_t kLineScalingBits = 6, kOnlyAcross = 2, kOnlyDown = 4, kLineHasFill = 8;

// In sub-pixels.
int32_t lineWidth(const OutlineDrawing::Line& line, const Matrix& toDevice, int scale) {
    switch (line.flags & kLineScalingBits) {
        case kOnlyAcross:
            return std::max(lengthAcross(line.width, toDevice), 1);
        case kOnlyDown:
            return std::max(lengthDown(line.width, toDevice), 1);
        case kLineScalingBits:
            // Depends on the scale alone: 40 twips at scale 4, with 20 twips to a pixel, are 8
            // sub-pixels however much the object is enlarged.
            return std::max(line.width * scale / kTwipsPerPixel, 1);
        default:
            return toDevice.transformDistance(line.width);
    }
}

// On paper, where all others may become as thin as the printer can draw them.
bool keepsWindowWidth(const OutlineDrawing::Line& line) {
    constexpr int32_t kHairline = 1;  // twip
    return line.width <= kHairline || (line.flags & kLineScalingBits) == kLineScalingBits;
}

void setGradient(FillColorRecord* fill, const ShapeFill& style, const ColorTransform& transform) {
    fill->setKind(kGradientFill);
    auto& data = fill->data<GradientFillData>();
    data.type = static_cast<GradientType>(style.code);
    data.spreadInterpolation = style.spreadInterpolation;
    data.focalRatio = style.focalRatio;
    data.matrix = style.matrix;
    data.record = style.gradient;
    transform.applyToGradientStops(&data.record);
    const auto& colors = data.record.colors;
    // Judged after the color transform, which may change alpha: a single used stop with alpha 254
    // is enough for normal blending.
    const bool opaque = std::all_of(colors.begin(), colors.begin() + data.record.count,
                                    [](uint32_t color) { return color >> 24 == 255; });
    fill->blendMode = opaque ? kBlendOpaque : kBlendNormal;
}

void setBitmap(FillColorRecord* fill, const ShapeFill& style, const ColorTransform& transform,
               const Character& shape) {
    // The surface stays null if the shape has no movie, the id finds no bitmap, or the bitmap has
    // no surface; an empty surface is treated the same way below.
    auto* bitmap = shape.movie ? shape.movie->dictionary.findAs<BitmapCharacter>(style.bitmapId) : nullptr;
    const std::shared_ptr<BitmapSurface> surface = bitmap ? bitmap->surface() : nullptr;
    const bool usable = surface && surface->width > 0 && surface->height > 0;
    setBitmapFill(*fill, transform, usable ? surface.get() : nullptr, style.matrix,
                  style.code & BitmapFillData::kClippedBit, !(style.code & BitmapFillData::kNoSmoothingBit));
    // The fill was given a bare pointer. This share keeps the surface alive after the local one is
    // gone.
    if (usable) fill->data<BitmapFillData>().heldSurface = surface;
}

int32_t lengthOf(Point vector, const Matrix& toDevice) {
    Point mapped;
    // Leaves out the translation, so the result does not depend on where the object stands: at
    // double width, 100 across becomes 200.
    toDevice.deltaTransformPoint(vector, &mapped);
    return mapped.length();
}

}  // namespace

int32_t lengthAcross(int32_t length, const Matrix& toDevice) {
    return lengthOf({length, 0}, toDevice);
}

int32_t lengthDown(int32_t length, const Matrix& toDevice) {
    return lengthOf({0, length}, toDevice);
}

// Both pens add their edges to the object's own list. The pens are built from raster_ and scale_,
// so those must stay declared before them. Bounds are measured at scale 1, in the units that the
// matrix yields.
OutlineDrawing::OutlineDrawing(DisplayObject& object, const DrawContext& context, const Scale9Grid* grid,
                               bool onlyBounds)
    : object_(object),
      colors_(context.colorTransform),
      toDevice_(context.matrix),
      grid_(grid),
      raster_(*object.targetRaster()),
      scale_(raster_.scale()),
      windowPixel_(context.inWindowPixels ? scale_ : pixelOfDrawing(object)),
      plain_(raster_.client, onlyBounds ? 1 : scale_, &object.renderEdges),
      stretched_(raster_.client, scale_, &object.renderEdges),
      firstFill_(object.fillRecords),
      onlyBounds_(onlyBounds) {
    const DisplayList& list = object.player().displayList;
    for (Pen* const pen : {&plain_, &stretched_})
        pen->area.isForPaper = pen->line.isForPaper = list.vectorOutput && list.printTarget;
    if (onlyBounds)
        plain_.area.boundsFlags = plain_.line.boundsFlags =
            EdgeBuilder::kOnlyBounds | EdgeBuilder::kEveryFirst;
    // Lines outside the shown area may be left out here. What was shown is kept, so that finish()
    // can note it with the fills and a later draw can tell whether it is enough.
    if (context.shown && !onlyBounds && !grid) {
        partial_ = {*context.shown, toDevice_, colors_};
        plain_.line.setShown(partial_->area);
    }
    if (!grid) return;
    // Both ways are measured, so that fills can be stretched from one to the other.
    plain_.area.boundsFlags = plain_.line.boundsFlags = EdgeBuilder::kOnlyBounds | EdgeBuilder::kSampledFirst;
    stretched_.area.boundsFlags = stretched_.line.boundsFlags = EdgeBuilder::kSampledSecond;
}

// --- Fills

FillColorRecord* OutlineDrawing::newFill() {
    auto* fill = new FillColorRecord(&raster_);
    fill->setKind(kNoFill);
    fill->blendMode = kBlendNormal;
    // Keys count up from 0 in the order of making, while the list runs from the newest fill to the
    // oldest. The object's list owns the record.
    fill->layerKey = fillCount_++;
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
        // Packed as alpha, red, green, blue from the top: 0x80FF0000 is red 255 with alpha 128.
        const uint32_t c = style.color;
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
    // A single fill becomes fill0 whichever side it is on; if it was the right one, fillsLeft_ is
    // false and add() turns the curves round. With two fills the given rule is not used.
    for (EdgeBuilder* area : {&plain_.area, &stretched_.area}) {
        area->fill0 = left ? left : right;
        area->fill1 = left ? right : nullptr;
        area->rule = left && right ? kToggleBoth : rule;
    }
}

// Twice the area between an edge and the y axis.
static double areaBeside(const RasterEdge& edge) {
    // In doubles, since products of large coordinates need not fit into an integer. A straight
    // edge from (10, 0) to (10, 20) gives 20 * 20 = 400, twice its 200.
    const double width = double(edge.x1) - edge.x0, height = double(edge.y1) - edge.y0;
    const double chord = (double(edge.x0) + edge.x1) * height;
    if (edge.straight) return chord;
    // A curve adds two thirds of its triangle.
    const double triangle = (double(edge.cx) - edge.x0) * height - (double(edge.cy) - edge.y0) * width;
    return chord + triangle * 2 / 3;
}

// Sums the signed areas beside the edges; for a closed outline the distance to the axis cancels
// out. A rectangle from x 10 to 30 and 20 high, its right side with direction 1 and its left with
// -1, gives 1200 - 400 = 800, twice its area, and is not backward. Edges between two fills are
// left out, and an empty list answers false.
bool runBackward(const RasterEdge* edges) {
    double area = 0;
    for (const RasterEdge* edge = edges; edge; edge = edge->next) {
        if (!edge->fill1) area += areaBeside(*edge) * edge->direction;
    }
    return area < 0;
}

// --- Lines

int32_t printedPixel(const DisplayObject& object) {
    const DisplayList& list = object.player().displayList;
    // The object itself counts too, not just those around it.
    for (const DisplayObject* above = &object; above; above = above->parent)
        if (above->has3DTransform()) return list.raster->scale();  // drawn as for the window
    return std::max(roundToInt(list.printScale * kTwipsPerPixel), 1);
}

void OutlineDrawing::setLine(const Line& line, FillColorRecord* fill) {
    // Must come first: the strokers still hold the width and fill of the line that runs, which are
    // replaced below.
    endLine();
    hasLine_ = fill;
    if (!fill) return;
    const bool printing = object_.player().displayList.printTarget && !onlyBounds_;
    const int32_t pixel = printing ? printedPixel(object_) : windowPixel_;
    // On paper a hairline or unscaled line gets at least one window pixel; elsewhere this minimum
    // is 0 and changes nothing.
    const int32_t least = printing && keepsWindowWidth(line) ? pixel : 0;
    for (LineStroker* pen : {&plain_.line, &stretched_.line}) {
        pen->styleFlags = line.flags & ~kLineHasFill;
        pen->miterLimit = line.miterLimit;
    }
    // With a grid the scaling bits do not matter, as the whole matrix and the grid decide. For
    // bounds the width stays in twips, unscaled.
    const int32_t width = grid_         ? toDevice_.transformDistance(line.width)
                          : onlyBounds_ ? line.width
                                        : lineWidth(line, toDevice_, pixel);
    plain_.width = std::max(width, least);
    plain_.line.setWidth(plain_.width, fill);
    if (!grid_) return;
    stretched_.width = std::max(grid_->mapDistance(line.width), least);
    stretched_.line.setWidth(stretched_.width, fill);
}

void OutlineDrawing::endLine() {
    // hasLine_ stays set, so curves that follow are stroked in the same style without another
    // setLine().
    if (!hasLine_) return;
    plain_.line.finish();
    if (grid_) stretched_.line.finish();
}

// --- Curves

void OutlineDrawing::add(Pen& pen, const QuadCurve& curve, bool toLeft, bool withLine, bool hadLength) {
    if (withLine) pen.line.addSegment(curve, hadLength);
    if (!pen.area.fill0) return;
    // The area wants fill0 on the left, so a curve with its fill on the right is reversed. The
    // line above has already taken it in its own direction.
    if (toLeft) return pen.area.addCurve(curve);
    QuadCurve reversed = curve;
    reversed.reverse();
    pen.area.addCurve(reversed);
}

void OutlineDrawing::addCurve(const QuadCurve& curve, bool withLine) {
    withLine = withLine && hasLine_;
    // Taken before mapping: a curve that shrinks to a point on the device can still be told from
    // one that never had any length.
    const bool hasLength = curve.start() != curve.end() || curve.start() != curve.control();
    auto mapped = [&](auto map) {
        Point p[3] = {curve.start(), curve.control(), curve.end()};
        for (Point& point : p) map(point);
        QuadCurve out;
        if (curve.isLine) {
            out.setLine(p[0], p[2]);
        } else {
            out.set(p[0], p[1], p[2]);
        }
        return out;
    };
    add(plain_, mapped([&](Point& p) { toDevice_.transformPoint(p, &p); }), fillsLeft_, withLine, hasLength);
    if (grid_)
        add(stretched_, mapped([&](Point& p) { grid_->mapPoint(p, &p); }), fillsLeft_, withLine, hasLength);
}

void OutlineDrawing::addRect(const Rect& rect) {
    // The fill lies to the left here too.
    for (int corner = 4; corner > 0; --corner) {
        QuadCurve side;
        // The mask turns corner 4 into 0, so the sides run 0 to 3, 3 to 2, 2 to 1 and 1 to 0, and
        // the outline closes.
        side.setLine(rect.getCorner(corner & 3), rect.getCorner(corner - 1));
        addCurve(side);
    }
}

// --- Mass data of scripts

MeshOutput OutlineDrawing::meshOutput() {
    MeshOutput out;
    out.matrix = toDevice_;
    if (hasFill_) out.builder = &plain_.area;
    if (hasLine_) out.stroker = &plain_.line;
    out.width = plain_.width;
    if (!grid_) return out;
    // Holds this drawing by pointer, so the output must not be used after the drawing is gone.
    out.grid = [this](FloatPoint p) {
        grid_->mapPointFloat(p, &p);
        return p;
    };
    if (hasFill_) out.gridBuilder = &stretched_.area;
    if (hasLine_) out.gridStroker = &stretched_.line;
    out.gridWidth = stretched_.width;
    return out;
}

void OutlineDrawing::addPath(const GraphicsMesh& mesh, const GraphicsMesh::Path& path, Point from) {
    Point pen, gridPen;
    toDevice_.transformPoint(from, &pen);
    if (grid_) grid_->mapPoint(from, &gridPen);
    mesh.renderPath(path, meshOutput(), &pen, &gridPen);
}

void OutlineDrawing::addTriangles(const GraphicsMesh& mesh, const GraphicsMesh::Triangles& triangles) {
    if (!hasFill_ && !hasLine_) return;
    // hasFill_ guarantees fill0, whichever side the fill was set on. It is placed before the
    // triangles are made, as their fills are to be like it.
    if (hasFill_) placeFill(*plain_.area.fill0, toDevice_);
    FillList fills{&object_.fillRecords, &raster_, fillCount_};
    mesh.renderTriangles(triangles, meshOutput(), &fills);
    // The triangles took numbers of their own; going on after them keeps the layer keys distinct.
    fillCount_ = fills.nextNumber;
    if (hasLine_) plain_.line.fill0->layerKey = fillCount_++;  // in front of them all
}

// --- The end

Rect OutlineDrawing::takeBounds() {
    endLine();
    Rect all;
    // Unlinks each fill before it is deleted and stops at those the object had before. Pointers
    // that newFill() gave out are invalid afterwards.
    while (object_.fillRecords != firstFill_) {
        const std::unique_ptr<FillColorRecord> fill(object_.fillRecords);
        object_.fillRecords = fill->nextFill;
        all.unionWith(fill->clipBounds()[0], &all);
    }
    return all;
}

void OutlineDrawing::finish() {
    endLine();
    for (FillColorRecord* fill = object_.fillRecords; fill != firstFill_; fill = fill->nextFill) {
        // Starts afresh for each fill from the matrix set last, so that the stretch of one does
        // not reach the next.
        Matrix toDevice = toDevice_;
        const bool sampled = fill->kind == kGradientFill || fill->kind == kBitmapFill;
        // Index 0 has the bounds of the plain pen, 1 those of the stretched one. If a fill covers
        // 0 to 100 plainly and 0 to 150 through the grid, its gradient or bitmap is widened by 1.5
        // as well. Empty bounds give nothing to map between.
        if (grid_ && sampled && !fill->clipBounds()[0].isEmpty() && !fill->clipBounds()[1].isEmpty()) {
            Matrix stretch;
            Matrix::mapRectToRect(fill->clipBounds()[0], fill->clipBounds()[1], &stretch, toDevice.isFloat);
            toDevice.concat(stretch, &toDevice);
        }
        placeFill(*fill, toDevice);
        if (fill->procsChosen) fill->releaseCache();  // for another place
    }
    // Kept in the newest fill, the head of the list, where draw() and complete() look for it. Null
    // replaces an older note when no line is missing.
    if (object_.fillRecords)
        object_.fillRecords->partial =
            plain_.line.hasLeftOut() ? std::make_unique<PartialDrawing>(*partial_) : nullptr;
}

void OutlineDrawing::mark() {
    // Keeps the two list heads and a copy of the plain pen; the stretched pen is not kept, hence
    // no grid.
    mark_.emplace(object_.renderEdges, object_.fillRecords, plain_, fillCount_, fillsLeft_, hasFill_,
                  hasLine_);
}

void OutlineDrawing::returnToMark() {
    // Needs a mark, and the marked edges must still be in the list, or the search for them would
    // run past its end.
    if (RasterEdge* const first = object_.renderEdges; first != mark_->edges) {
        RasterEdge* last = first;
        while (last->next != mark_->edges) last = last->next;
        // Cuts the newer edges off before they are given back, so that the marked ones stay with
        // the object.
        last->next = nullptr;
        object_.renderEdges = mark_->edges;
        object_.player().edgeRecords().giveList(first);
    }
    while (object_.fillRecords != mark_->fills)
        delete std::exchange(object_.fillRecords, object_.fillRecords->nextFill);
    // The next finish() then places just the fills made after the mark.
    firstFill_ = mark_->fills;
    plain_ = mark_->pen;
    for (FillColorRecord* fill : {plain_.area.fill0, plain_.line.fill0})
        if (fill) fill->edgeRun = {};  // its last edges have gone
    fillCount_ = mark_->fillCount;
    fillsLeft_ = mark_->fillsLeft;
    hasFill_ = mark_->hasFill;
    hasLine_ = mark_->hasLine;
}

void OutlineDrawing::complete(DisplayObject& object) {
    // A copy, because freeing the cache deletes the fill that holds the original. The new draw
    // gets no shown area, so no line is left out. The object must have a fill with such a note.
    const PartialDrawing drawn = *object.fillRecords->partial;
    object.freeRenderCache();
    object.draw({drawn.toDevice, drawn.colors, {}, {}}, nullptr, false, false);
}

// The scale is compared too, since the same raster may have changed it after this drawing was set
// up.
bool OutlineDrawing::isFor(const Raster& raster, const std::optional<Rect>& shown) const {
    return &raster == &raster_ && raster.scale() == scale_ && (!partial_ || partial_->covers(shown));
}
