#pragma once

#include <vector>

#include "display/character_kind.h"
#include "display/drawing/outline_drawing.h"
#include "display/graphics.h"
#include "raster/fills/fill_color_record.h"

// Carries out a drawing's commands: what they mean depends on those before them.
//
// Scripts add to long drawings bit by bit, and ask for hits and pictures in between. So the last one that was
// made of such a drawing stays with it, and goes on from its place: what had closed its last area and its
// last line is taken back, and only what is new is drawn.
class GraphicsDrawing {
  public:
    static void draw(DisplayObject& object, const CharacterKindOps::DrawRequest& request);
    // All that is painted, joints included; empty for an object that was never on a stage.
    static Rect measure(DisplayObject& object, const Graphics& graphics);

    // For an object whose render cache is out of date, in place of freeRenderCache(): the next draw() may go
    // on from it.
    static void putAside(DisplayObject& object);
    // The same where it is known how the object will be drawn next.
    static void putAside(DisplayObject& object, const Matrix& toDevice);

    ~GraphicsDrawing();
    GraphicsDrawing(const GraphicsDrawing&) = delete;
    GraphicsDrawing& operator=(const GraphicsDrawing&) = delete;

  private:
    GraphicsDrawing(DisplayObject& object, const Graphics& graphics, const DrawContext& context,
                    const Scale9Grid* grid, bool withLines, bool onlyBounds = false);
    static bool canBeKept(const DisplayObject& object, const CharacterKindOps::DrawRequest& request);
    bool serves(const CharacterKindOps::DrawRequest& request) const;
    void goOn();
    void run();
    void carryOut();

    void apply(const Graphics::MoveTo& command);
    void apply(const Graphics::LineTo& command);
    void apply(const Graphics::CurveTo& command);
    void apply(const Graphics::BeginFill& command);
    void apply(const Graphics::EndFill& command);
    void apply(const Graphics::SetLine& command);
    void apply(const Graphics::SetLinePaint& command);
    void apply(const Graphics::EndLines& command);
    void apply(const Graphics::DrawPath& command);
    void apply(const Graphics::DrawTriangles& command);

    void addSegment(const QuadCurve& segment);
    void closeArea();
    void endStroke();
    void endMassData();
    void setPaint(const Paint& paint, FillColorRecord* fill) const;

    DisplayObject& object_;
    const Graphics& graphics_;
    const Matrix matrix_;
    const ColorTransform colors_;
    const bool withLines_;
    OutlineDrawing outlines_;

    OutlineDrawing::Line line_;
    FillColorRecord lineFill_;  // each stroke gets a copy
    bool hasLine_ = false;

    struct State {
        Point pen, start;  // of the outline
        bool isClosed = true;

        FillColorRecord* fill = nullptr;  // of the area that is open, or null
        bool fillIsUsed = false;          // by something else: what follows is an area of its own
        bool hasEdges = false;
        Point areaStart;  // of its outline; not always that of the whole one

        bool strokeStarted = false;
    };
    State state_, openState_;  // the latter before the end was drawn
    size_t commandsDone_ = 0;

    // While it is put aside; else the object has them
    bool isAside_ = false;
    RasterEdge* edges_ = nullptr;
    FillColorRecord* fills_ = nullptr;
};
