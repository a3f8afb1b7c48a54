#pragma once

#include <cstdint>
#include <optional>

#include "display/drawing/draw_context.h"
#include "foundation/geometry/quad_curve.h"
#include "raster/fills/fill_color_record.h"
#include "raster/graphics_mesh.h"
#include "raster/line_stroker.h"

class DisplayObject;
class Raster;
struct Scale9Grid;
struct ShapeFill;

// What a length along the x axis, or along the y axis, becomes on the device. Lines may follow only one of
// them.
int32_t lengthAcross(int32_t length, const Matrix& toDevice);
int32_t lengthDown(int32_t length, const Matrix& toDevice);

// Draws outlines into the render cache of a display object: areas between fills, and lines along them.
//
// Make the fills, then give the curves in the object's own space, each with the fills and the line that are
// set at that time; finish() at the end. Fills lie one on top of the other in the order they are made. With a
// grid the curves are stretched, and gradients and bitmaps with them.
class OutlineDrawing {
  public:
    // With `onlyBounds` nothing is drawn: takeBounds() answers the area that it would cover.
    OutlineDrawing(DisplayObject& object, const DrawContext& context, const Scale9Grid* grid,
                   bool onlyBounds = false);

    FillColorRecord* newFill();  // paints nothing until its maker gives it a paint
    FillColorRecord* newFill(const ShapeFill& style);
    FillColorRecord* copyFill(const FillColorRecord& original);

    // To the left and to the right of the curves as they run; null: none.
    void setFills(FillColorRecord* left, FillColorRecord* right, FillRule rule = kToggleFirst);

    struct Line {
        int32_t width = 0;  // twips
        uint16_t flags = 0;
        uint16_t miterLimit = 0;  // 8.8
    };
    void setLine(const Line& line, FillColorRecord* fill);  // null: none
    void endLine();                                         // the next curve begins another one

    void setMatrix(const Matrix& toDevice) { toDevice_ = toDevice; }  // for the curves that follow
    void addCurve(const QuadCurve& curve, bool withLine = true);
    void addRect(const Rect& rect);
    void addPath(const GraphicsMesh& mesh, const GraphicsMesh::Path& path, Point from);
    // Each gets a fill of its own, like the one that is set.
    void addTriangles(const GraphicsMesh& mesh, const GraphicsMesh::Triangles& triangles);
    void finish();
    Rect takeBounds();  // instead of finish()

    // Without a grid a finished drawing can go on: what it has drawn since the mark is taken back.
    void mark();
    void returnToMark();
    // In the scale that it had, and with all that shows there, also of what is still to come.
    bool isFor(const Raster& raster, const std::optional<Rect>& shown) const;

    // Draws an object again with the lines that it lacks beside the surface.
    static void complete(DisplayObject& object);

  private:
    // The curves as they are, or through the grid.
    struct Pen {
        Pen(RasterClient* client, int scale, RasterEdge** edges)
            : area(client, edges), line(client, scale, edges) {}
        EdgeBuilder area;
        LineStroker line;
        int width = 0;  // of the line, in sub-pixels
    };
    struct Mark {
        RasterEdge* edges;
        FillColorRecord* fills;
        Pen pen;
        uint32_t fillCount;
        bool fillsLeft, hasFill, hasLine;
    };
    MeshOutput meshOutput();
    static void add(Pen& pen, const QuadCurve& curve, bool toLeft, bool withLine, bool hadLength);

    DisplayObject& object_;
    const ColorTransform colors_;
    std::optional<PartialDrawing> partial_;  // unless lines are drawn wherever they lie
    Matrix toDevice_;
    const Scale9Grid* grid_;
    Raster& raster_;
    const int scale_;  // of the raster
    const int32_t windowPixel_;
    Pen plain_, stretched_;
    FillColorRecord* firstFill_;  // that the object had before
    uint32_t fillCount_ = 0;
    const bool onlyBounds_;
    bool fillsLeft_ = true;
    bool hasFill_ = false, hasLine_ = false;
    std::optional<Mark> mark_;
};

// Closed outlines, by their signed area: scripts draw in either direction, and mirrored objects turn it
// round.
bool runBackward(const RasterEdge* edges);

// In sub-pixels: a pixel as it is in a window that enlarges nothing. What must not be thinner on the screen,
// as hairlines and frames, is so wide on paper.
int32_t printedPixel(const DisplayObject& object);
