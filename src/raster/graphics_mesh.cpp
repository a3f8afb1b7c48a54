/*
 * Measures and draws paths and triangles whose commands, coordinates and texture values lie in
 * flat arrays. Measuring and drawing both decode a path with PathReader, so both stop at the same
 * malformed command. Drawing sends outlines down two tracks, one mapped by the output's matrix and
 * one by its grid, into edge builders and line strokers. When there is an area to fill, a
 * triangle's new fill record stands in for the builder's fill0 while its sides are added, and the
 * original is put back at the end. reset() empties the arrays, so ranges handed out earlier no
 * longer hold.
 */
#include "raster/graphics_mesh.h"

#include <algorithm>

#include "foundation/geometry/quad_curve.h"
#include "foundation/numbers.h"
#include "foundation/patience.h"
#include "raster/fills/bitmap_fill.h"
#include "raster/fills/perspective_fill.h"
#include "raster/raster.h"

namespace {

// The two wide commands take two pairs, as a curve does, but their first pair has no effect on
// what is drawn.
constexpr uint32_t kPairs[] = {0, 1, 1, 2, 2, 2};  // of coordinates, by path command

bool isMove(int command) {
    return command == GraphicsMesh::kMoveTo || command == GraphicsMesh::kWideMoveTo;
}

bool isDrawing(int command) {
    return command == GraphicsMesh::kLineTo || command == GraphicsMesh::kWideLineTo ||
           command == GraphicsMesh::kCurveTo;
}

Point rounded(FloatPoint p) {
    return {roundToInt(p.x), roundToInt(p.y)};
}

bool isSame(FloatPoint a, FloatPoint b) {
    return a.x == b.x && a.y == b.y;
}

// Reads a path's commands with their coordinates.
class PathReader {
  public:
    PathReader(const int32_t* commands, uint32_t count, const float* data, uint32_t dataCount)
        : command_(commands), end_(commands + count), data_(data), dataEnd_(data + dataCount) {}

    int command = 0;
    FloatPoint control, target;

    // False at the end, and at a command that is unknown or lacks data.
    bool next() {
        if (command_ == end_) return false;
        // As an unsigned number a negative command becomes a huge one, so the single comparison
        // with the table's size rejects it too.
        const uint32_t code = static_cast<uint32_t>(*command_);
        if (code >= std::size(kPairs) || dataEnd_ - data_ < 2 * kPairs[code]) {
            isBad = true;
            return false;
        }
        ++command_;
        command = static_cast<int>(code);
        const uint32_t pairs = kPairs[code];
        if (pairs > 1) control = {data_[0], data_[1]};
        // The last pair is the target: data_[0] and data_[1] for a command with one pair, data_[2]
        // and data_[3] for one with two.
        if (pairs > 0) target = {data_[2 * pairs - 2], data_[2 * pairs - 1]};
        data_ += 2 * pairs;
        return true;
    }
    bool nextDraws() const { return command_ != end_ && isDrawing(*command_); }
    bool isBad = false;

  private:
    const int32_t *command_, *end_;
    const float *data_, *dataEnd_;
};

// One of the two ways in which an outline is drawn: as it is, or through a scaling grid.
struct Track {
    EdgeBuilder* builder;
    LineStroker* stroker;
    int width;
    FloatPoint pen, fillStart, control, target;

    void addTarget(bool isCurve, bool fills, bool strokes) {
        QuadCurve segment;
        if (isCurve) {
            segment.setFromFloats(pen, control, target);
        } else {
            segment.setLineFromFloats(pen, target);
        }
        if (fills && builder) builder->addCurve(segment);
        // A curve that comes back to its start still has length if its control point lies
        // elsewhere.
        const bool hasLength = !isSame(pen, target) || (isCurve && !isSame(pen, control));
        if (strokes && stroker) stroker->addSegment(segment, hasLength);
    }
    void closeFill() {
        QuadCurve segment;
        segment.setLineFromFloats(pen, fillStart);
        if (builder) builder->addCurve(segment);
    }
    void startStroke() {
        if (stroker) stroker->setWidth(width, stroker->fill0);
    }
    void finishStroke() {
        if (stroker) stroker->finish();
    }
};

void addTriangle(const FloatPoint p[3], EdgeBuilder* builder, LineStroker* stroker, int width) {
    if (stroker) stroker->setWidth(width, stroker->fill0);
    for (int i = 0; i < 3; ++i) {
        QuadCurve side;
        // The sides run from corner 0 to 1, 1 to 2 and 2 to 0, so the outline closes itself.
        side.setLineFromFloats(p[i], p[(i + 1) % 3]);
        if (builder) builder->addCurve(side);
        if (stroker) stroker->addSegment(side);
    }
    if (stroker) stroker->finish();
}

// A new fill that shows the bitmap of `original` on a triangle.
void makeTextured(FillColorRecord* fill, const FillColorRecord& original,
                  const TextureMapping::Corner corners[3]) {
    const auto& bitmap = original.data<BitmapFillData>();
    fill->setKind(kPerspectiveFill);
    fill->blendMode = original.blendMode;
    auto& data = fill->data<PerspectiveFillData>();
    data.surface = bitmap.surface;
    data.allowsSmoothing = !(bitmap.type & BitmapFillData::kNoSmoothingBit);
    data.colorTransform = bitmap.colorTransform;
    // The bit says that the bitmap is clipped, so the mapping repeats when it is not set.
    const bool repeating = !(bitmap.type & BitmapFillData::kClippedBit);
    data.mapping = TextureMapping::forTriangle(corners, data.surface->width, data.surface->height, repeating);
}

}  // namespace

int32_t strokeOutset(int32_t lineWidth, int32_t miterLimit) {
    // Half the width, rounded up: 5 gives 3. With miters, a width of 20 and a limit of 768, which
    // is 3.0, give 20 * 1024 / 512 = 40, the larger of the two.
    const int32_t half = (lineWidth + 1) / 2;
    return miterLimit < 1 ? half : std::max(half, lineWidth * (miterLimit + 256) / 512);
}

FillColorRecord* FillList::add() {
    auto* fill = new FillColorRecord(raster);
    fill->layerKey = nextNumber++;
    // The old head must be linked before it is replaced, or the earlier records would be lost.
    fill->nextFill = *head;
    *head = fill;
    return fill;
}

FillColorRecord* FillList::addCopy(const FillColorRecord& original) {
    FillColorRecord* fill = add();
    fill->copyPaint(original);
    return fill;
}

void GraphicsMesh::reset() {
    integers_.clear();
    coordinates_.clear();
    uvt_.clear();
}

void GraphicsMesh::pathBounds(const Path& path, Point pen, int32_t lineWidth, int32_t miterLimit, Rect* edges,
                              Rect* strokes, LineTips* tips) const {
    const int32_t outset = strokeOutset(lineWidth, miterLimit);
    PathReader reader(integers_.data() + path.commands.start, path.commands.size(),
                      coordinates_.data() + path.data.start, path.data.size());
    // The rectangles keep what was gathered before a malformed command or before patience ran out,
    // so they may cover just the beginning of the path.
    while (reader.next() && !patience::isLost()) {
        // A no-op leaves the reader's target as it was. Taken as a point, it would replace the pen
        // handed in when it comes first in a path.
        if (reader.command == kNoOp) continue;
        const Point target = rounded(reader.target);
        if (isDrawing(reader.command)) {
            QuadCurve segment;
            if (reader.command == kCurveTo) {
                segment.set(pen, rounded(reader.control), target);
            } else {
                segment.setLine(pen, target);
            }
            tips->includeCurve(segment);
            Rect bounds;
            segment.getTightBounds(&bounds);
            edges->unionWith(bounds, edges);
            // Widened only after it was added to `edges`, which must stay free of the stroke.
            bounds.outset(outset);
            strokes->unionWith(bounds, strokes);
        }
        // Moves get here too: they set the pen but add nothing to the rectangles.
        pen = target;
    }
}

void GraphicsMesh::triangleBounds(const Triangles& triangles, int32_t lineWidth, int32_t miterLimit,
                                  Rect* edges, Rect* strokes) const {
    Rect bounds;
    // An odd coordinate at the end is ignored. All vertices count, even those that no index names
    // or whose triangles are culled later.
    for (uint32_t i = triangles.vertices.start; i + 1 < triangles.vertices.end; i += 2)
        bounds.includePoint(rounded({coordinates_[i], coordinates_[i + 1]}));
    edges->unionWith(bounds, edges);
    bounds.outset(strokeOutset(lineWidth, miterLimit));
    strokes->unionWith(bounds, strokes);
}

void GraphicsMesh::renderPath(const Path& path, const MeshOutput& output, Point* pen, Point* gridPen) const {
    auto toFloat = [](Point p) { return FloatPoint{static_cast<float>(p.x), static_cast<float>(p.y)}; };
    Track tracks[2] = {
        {output.builder, output.stroker, output.width, toFloat(*pen), {}, {}, {}},
        {output.gridBuilder, output.gridStroker, output.gridWidth, toFloat(*gridPen), {}, {}, {}}};
    const bool canFill = output.builder || output.gridBuilder,
               canStroke = output.stroker || output.gridStroker;
    // Both tracks start from the same untransformed points, so the grid sees the drawing's own
    // units and not sub-pixels.
    auto setPoints = [&](FloatPoint control, FloatPoint target) {
        output.matrix.transformPointFloat(control, &tracks[0].control);
        output.matrix.transformPointFloat(target, &tracks[0].target);
        if (!output.grid) return;
        tracks[1].control = output.grid(control);
        tracks[1].target = output.grid(target);
    };

    PathReader reader(integers_.data() + path.commands.start, path.commands.size(),
                      coordinates_.data() + path.data.start, path.data.size());
    // Whether an area and a stroke have been begun since the last move. Both tracks share these,
    // so they open and close together.
    bool fills = false, strokes = false;
    auto moveTo = [&](FloatPoint target) {
        // Only the first track decides whether a closing side is needed; the second then gets one
        // as well, even if the grid has brought its ends together.
        const bool isOpen = fills && !isSame(tracks[0].pen, tracks[0].fillStart);
        setPoints(target, target);
        for (Track& t : tracks) {
            // Must happen before the pen moves, since the closing side runs from the pen to where
            // the area began.
            if (isOpen) t.closeFill();
            if (strokes) t.finishStroke();
            t.pen = t.target;
        }
        fills = strokes = false;
    };
    while (reader.next()) {
        if (isMove(reader.command)) {
            moveTo(reader.target);
        } else if (isDrawing(reader.command)) {
            // An area needs two sides one after the other, or a curve.
            const bool bounds = reader.command == kCurveTo || reader.nextDraws(),
                       startsFill = canFill && !fills && bounds, startsStroke = canStroke && !strokes;
            // A lone line between two moves is stroked but begins no area. Of three lines in a row
            // the first begins it, because another follows, and the last still belongs to it,
            // because `fills` stays set.
            fills = fills || startsFill;
            strokes = strokes || startsStroke;
            setPoints(reader.command == kCurveTo ? reader.control : reader.target, reader.target);
            for (Track& t : tracks) {
                // The pen has not moved yet, so this is the point from which the first side
                // leaves.
                if (startsFill) t.fillStart = t.pen;
                if (startsStroke) t.startStroke();
                t.addTarget(reader.command == kCurveTo, fills, strokes);
                t.pen = t.target;
            }
        }
    }
    // Closes the open area and ends the stroke after a malformed command, and leaves the pens at
    // the mapped origin.
    if (reader.isBad) moveTo({0, 0});
    *pen = rounded(tracks[0].pen);
    *gridPen = rounded(tracks[1].pen);
}

void GraphicsMesh::renderTriangles(const Triangles& triangles, const MeshOutput& output,
                                   FillList* fills) const {
    FillColorRecord* const original = output.builder ? output.builder->fill0 : nullptr;
    const uint32_t vertexCount = triangles.vertices.size() / 2;
    const uint32_t uvtCount = triangles.uvt.size();
    // Four vertices need 8 values, or 12 with a t for each. With any other number the triangles
    // show plain copies of the bitmap fill.
    const bool isTextured =
        original && uvtCount > 0 && (uvtCount == 2 * vertexCount || uvtCount == 3 * vertexCount);
    if (original && uvtCount > 0) {
        // Choosing the procedures can change the kind, so it is looked at again below. Texture
        // values without a bitmap fill then mean that nothing is drawn, strokes included.
        if (original->kind == kBitmapFill) original->chooseSpanProcs();  // it may have no pixels
        if (original->kind != kBitmapFill) return;
    }
    // Cannot divide by 0: a textured mesh has texture values, and their number is a multiple of
    // the vertices'.
    const uint32_t perVertex = isTextured ? uvtCount / vertexCount : 0;

    // With a grid, textured triangles go through it everywhere.
    std::vector<FloatPoint> points(vertexCount), gridPoints(output.grid ? vertexCount : 0);
    for (uint32_t i = 0; i < vertexCount; ++i) {
        const float* vertex = &coordinates_[triangles.vertices.start + 2 * i];
        const FloatPoint p{vertex[0], vertex[1]};
        if (output.grid) gridPoints[i] = output.grid(p);
        if (output.grid && isTextured) {
            points[i] = gridPoints[i];
        } else {
            output.matrix.transformPointFloat(p, &points[i]);
        }
    }

    const bool isIndexed = triangles.indices.size() > 0;
    // What does not make up a whole triangle is dropped: 7 indices give 2 triangles.
    const uint32_t count = (isIndexed ? triangles.indices.size() : vertexCount) / 3;
    for (uint32_t k = 0; k < count; ++k) {
        uint32_t corner[3];
        for (uint32_t i = 0; i < 3; ++i) {
            const uint32_t place = 3 * k + i;
            corner[i] = isIndexed ? static_cast<uint32_t>(integers_[triangles.indices.start + place]) : place;
        }
        // Negative indices have become huge unsigned ones and are caught here too. The first bad
        // index ends the mesh, but earlier triangles stay and the builders still get their fill
        // back.
        if (std::max({corner[0], corner[1], corner[2]}) >= vertexCount) break;
        const FloatPoint p[3] = {points[corner[0]], points[corner[1]], points[corner[2]]};
        if (triangles.culling != 0) {
            // The corners (0, 0), (10, 0), (0, 10) give 100: left out with culling 1, drawn with
            // -1. A triangle without area gives 0 and is left out by either.
            const float turn = (p[1].x - p[0].x) * (p[2].y - p[1].y) - (p[1].y - p[0].y) * (p[2].x - p[1].x);
            if (!(turn * triangles.culling < 0)) continue;
        }
        if (original) {
            FillColorRecord* fill;
            if (isTextured) {
                // Corners are in sub-pixels, while the mapping starts from whole pixels, hence the
                // division by the scale.
                const float scale = static_cast<float>(fills->raster->scale());
                TextureMapping::Corner corners[3];
                for (int i = 0; i < 3; ++i) {
                    const float* uvt = &uvt_[triangles.uvt.start + corner[i] * perVertex];
                    // Without a third value t is 1, and the division by t changes nothing.
                    const float t = perVertex == 3 ? uvt[2] : 1;
                    corners[i] = {{p[i].x / scale, p[i].y / scale}, uvt[0] * t, uvt[1] * t, t};
                }
                fill = fills->add();
                makeTextured(fill, *original, corners);
            } else {
                fill = fills->addCopy(*original);
            }
            // Set before the sides are added, so that they are built with this triangle's fill.
            // Both builders share the one record.
            output.builder->fill0 = fill;
            if (output.gridBuilder) output.gridBuilder->fill0 = fill;
        }
        addTriangle(p, output.builder, output.stroker, output.width);
        if (!output.grid) continue;
        const FloatPoint g[3] = {gridPoints[corner[0]], gridPoints[corner[1]], gridPoints[corner[2]]};
        addTriangle(g, output.gridBuilder, output.gridStroker, output.gridWidth);
    }
    // The builders must not go on with the last triangle's fill in what is drawn next.
    if (output.builder) output.builder->fill0 = original;
    if (output.gridBuilder) output.gridBuilder->fill0 = original;
}
