#include "display/drawing/graphics_drawing.h"

#include "display/display_object.h"
#include "foundation/patience.h"
#include "raster/fills/bitmap_fill.h"
#include "raster/fills/gradient_fill.h"
#include "raster/fills/shader_fill.h"
#include "raster/raster.h"

namespace {

QuadCurve line(Point from, Point to) {
    QuadCurve segment;
    segment.setLine(from, to);
    return segment;
}

}  // namespace

GraphicsDrawing::GraphicsDrawing(const Graphics& graphics, OutlineDrawing& outlines,
                                 const DrawContext& context, bool withLines)
    : graphics_(graphics),
      outlines_(outlines),
      colors_(context.colorTransform),
      withLines_(withLines),
      lineFill_(graphics.owner_.targetRaster()) {}

void GraphicsDrawing::draw(DisplayObject& object, const CharacterKindOps::DrawRequest& request) {
    OutlineDrawing outlines(object, request.context, request.grid);
    GraphicsDrawing(*object.ext->graphics, outlines, request.context, !request.clipOnly).run();
    outlines.finish();
}

Rect GraphicsDrawing::measure(DisplayObject& object, const Graphics& graphics) {
    if (!object.targetRaster()) return Rect();
    const DrawContext twips{};
    OutlineDrawing outlines(object, twips, nullptr, true);
    GraphicsDrawing(graphics, outlines, twips, true).run();
    return outlines.takeBounds();
}

void GraphicsDrawing::run() {
    for (const Graphics::Command& command : graphics_.commands_) {
        if (patience::isLost()) break;
        std::visit([this](const auto& c) { apply(c); }, command);
    }
    closeArea();
    outlines_.endLine();
}

// --- Outlines

void GraphicsDrawing::apply(const Graphics::MoveTo& command) {
    closeArea();
    endStroke();
    start_ = pen_ = command.to;
}

void GraphicsDrawing::apply(const Graphics::LineTo& command) {
    addSegment(line(pen_, command.to));
    pen_ = command.to;
    closed_ = pen_ == start_;
}

void GraphicsDrawing::apply(const Graphics::CurveTo& command) {
    QuadCurve segment;
    segment.set(pen_, command.control, command.to);
    addSegment(segment);
    pen_ = command.to;
    closed_ = pen_ == start_;
}

void GraphicsDrawing::addSegment(const QuadCurve& segment) {
    if (hasLine_ && withLines_ && !strokeStarted_) {
        outlines_.setLine(line_, outlines_.copyFill(lineFill_));
        strokeStarted_ = true;
    }
    if (fill_ && fillIsUsed_) {
        fill_ = outlines_.copyFill(*fill_);
        outlines_.setFills(fill_, nullptr);
        fillIsUsed_ = false;
    }
    if (fill_ && !hasEdges_) areaStart_ = segment.start();
    hasEdges_ = fill_;
    outlines_.addCurve(segment);
}

// The closing line is drawn like the others, but the pen stays where the script has left it.
void GraphicsDrawing::closeArea() {
    if (!fill_ || !hasEdges_) return;
    if (!closed_) {
        addSegment(line(pen_, start_));
        endStroke();
        closed_ = true;
    }
    // The area may have begun in the middle of the outline.
    if (areaStart_ != start_) outlines_.addCurve(line(start_, areaStart_), false);
    hasEdges_ = false;
}

void GraphicsDrawing::endStroke() {
    outlines_.setLine({}, nullptr);
    strokeStarted_ = false;
}

// --- Paints

void GraphicsDrawing::apply(const Graphics::BeginFill& command) {
    closeArea();
    fill_ = outlines_.newFill();
    fillIsUsed_ = false;
    setPaint(graphics_.paints_[command.paint], fill_);
    outlines_.setFills(fill_, nullptr);
}

void GraphicsDrawing::apply(const Graphics::EndFill&) {
    closeArea();
    fill_ = nullptr;
    outlines_.setFills(nullptr, nullptr);
}

void GraphicsDrawing::apply(const Graphics::SetLine& command) {
    endStroke();
    const Graphics::LineStyle& style = graphics_.lineStyles_[command.style];
    line_ = {style.width, style.flags, style.miterLimit};
    hasLine_ = true;
    lineFill_.setKind(kSolidFill);
    const uint32_t c = style.argb;
    lineFill_.setSolidColor(colors_, c >> 16 & 255, c >> 8 & 255, c & 255, c >> 24);
}

void GraphicsDrawing::apply(const Graphics::SetLinePaint& command) {
    endStroke();
    setPaint(graphics_.paints_[command.paint], &lineFill_);
}

void GraphicsDrawing::apply(const Graphics::EndLines&) {
    endStroke();
    hasLine_ = false;
}

void GraphicsDrawing::setPaint(const Paint& paint, FillColorRecord* fill) const {
    if (const auto* solid = std::get_if<SolidPaint>(&paint)) {
        const uint32_t c = solid->argb;
        fill->setKind(kSolidFill);
        fill->setSolidColor(colors_, c >> 16 & 255, c >> 8 & 255, c & 255, c >> 24);
    } else if (const auto* gradient = std::get_if<GradientPaint>(&paint)) {
        setGradientFill(*fill, colors_, gradient->isLinear, gradient->spreadInterpolation,
                        gradient->focalRatio, gradient->matrix, gradient->record);
    } else if (const auto* picture = std::get_if<BitmapPaint>(&paint)) {
        BitmapSurface* surface = picture->bitmap ? picture->bitmap->surface() : nullptr;
        const bool smooth = picture->smooth || graphics_.owner_.ext->forceSmoothing;
        setBitmapFill(*fill, colors_, surface, picture->matrix, !picture->repeats, smooth);
    } else if (const auto* shader = std::get_if<ShaderPaint>(&paint)) {
        setShaderFill(*fill, colors_, shader->matrix, shader->shader.get());
    }
}

// --- Mass data

void GraphicsDrawing::apply(const Graphics::DrawPath& command) {
    if (!command.continues) {
        closeArea();
        endStroke();
        FillColorRecord* area = fill_ ? outlines_.copyFill(*fill_) : nullptr;
        const bool nonZero = graphics_.paths_[command.path].nonZero;
        outlines_.setFills(area, nullptr, nonZero ? kWinding : kToggleFirst);
        if (hasLine_ && withLines_) outlines_.setLine(line_, outlines_.copyFill(lineFill_));
    }
    outlines_.addPath(graphics_.mesh_, graphics_.paths_[command.path].ranges, pen_);
    endMassData();
}

void GraphicsDrawing::apply(const Graphics::DrawTriangles& command) {
    closeArea();
    endStroke();
    if (fill_) outlines_.setFills(fill_, nullptr);
    if (hasLine_ && withLines_) outlines_.setLine(line_, outlines_.copyFill(lineFill_));
    outlines_.addTriangles(graphics_.mesh_, graphics_.triangles_[command.triangles]);
    endMassData();
}

void GraphicsDrawing::endMassData() {
    pen_ = {};
    closed_ = pen_ == start_;
    fillIsUsed_ = true;
}

// --- As the content of an object

namespace {

bool drawGraphics(DisplayObject& object, const CharacterKindOps::DrawRequest& request) {
    if (object.ext->graphics) GraphicsDrawing::draw(object, request);
    return true;
}

void graphicsBounds(const DisplayObject& object, bool withStrokes, Rect* out) {
    *out = object.ext->graphics ? object.ext->graphics->bounds(withStrokes) : Rect();
}

uint8_t lineSorts(const DisplayObject& object) {
    return object.ext->graphics ? object.ext->graphics->lineSorts() : 0;
}

}  // namespace

extern const CharacterKindOps graphicsOps = {
    .draw = drawGraphics, .bounds = graphicsBounds, .lines = lineSorts};
