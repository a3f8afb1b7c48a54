#pragma once

#include "display/character_kind.h"
#include "display/drawing/outline_drawing.h"
#include "display/graphics.h"
#include "raster/fills/fill_color_record.h"

// Carries out a drawing's commands: what they mean depends on those before them.
class GraphicsDrawing {
  public:
    static void draw(DisplayObject& object, const CharacterKindOps::DrawRequest& request);
    // All that is painted, joints included; empty for an object that was never on a stage.
    static Rect measure(DisplayObject& object, const Graphics& graphics);

  private:
    GraphicsDrawing(const Graphics& graphics, OutlineDrawing& outlines, const DrawContext& context,
                    bool withLines);
    void run();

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

    const Graphics& graphics_;
    OutlineDrawing& outlines_;
    const ColorTransform& colors_;
    const bool withLines_;

    Point pen_, start_;  // of the outline
    bool closed_ = true;

    FillColorRecord* fill_ = nullptr;  // of the area that is open, or null
    bool fillIsUsed_ = false;          // by something else: what follows is an area of its own
    bool hasEdges_ = false;
    Point areaStart_;  // of its outline; not always that of the whole one

    OutlineDrawing::Line line_;
    FillColorRecord lineFill_;  // each stroke gets a copy
    bool hasLine_ = false, strokeStarted_ = false;
};
