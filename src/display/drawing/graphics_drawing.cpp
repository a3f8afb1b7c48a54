/*
 * Turns the recorded commands of a drawing into edges and fill records for the object. run()
 * visits the commands in order, and the apply() overloads keep pen, area and stroke in state_
 * while they feed outlines_. Just before the last area is closed, state_ and a mark in outlines_
 * are saved together, so that goOn() can return to that point and add only newer commands. Between
 * two draws putAside() moves the edges and fills from the object into the kept drawing, and goOn()
 * hands them back.
 */
#include "display/drawing/graphics_drawing.h"

#include <algorithm>
#include <utility>

#include "display/display_list.h"
#include "display/display_object.h"
#include "foundation/patience.h"
#include "memory/edge_record_allocator.h"
#include "player/core/player.h"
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

// Compared exactly, because finished edges hold for the one matrix they were made with.
bool areSame(const Matrix& a, const Matrix& b) {
    return a.getA() == b.getA() && a.getB() == b.getB() && a.getC() == b.getC() && a.getD() == b.getD() &&
           a.tx == b.tx && a.ty == b.ty && a.restX == b.restX && a.restY == b.restY;
}

// A shorter one is drawn anew as fast as it is taken up again.
constexpr size_t kLeastKept = 64;

}  // namespace

// Matrix and colours are copied, since a kept drawing outlives the request's context and serves()
// compares later requests with them.
GraphicsDrawing::GraphicsDrawing(DisplayObject& object, const Graphics& graphics, const DrawContext& context,
                                 const Scale9Grid* grid, bool withLines, bool onlyBounds)
    : object_(object),
      graphics_(graphics),
      matrix_(context.matrix),
      colors_(context.colorTransform),
      withLines_(withLines),
      outlines_(object, context, grid, onlyBounds),
      lineFill_(object.targetRaster()) {}

// Both lists are null unless the drawing is aside; otherwise the object owns them. The next fill
// is read before its predecessor is deleted.
GraphicsDrawing::~GraphicsDrawing() {
    if (edges_) object_.player().edgeRecords().giveList(edges_);
    while (fills_) delete std::exchange(fills_, fills_->nextFill);
}

void GraphicsDrawing::draw(DisplayObject& object, const CharacterKindOps::DrawRequest& request) {
    Graphics& graphics = *object.ext->graphics;
    std::shared_ptr<GraphicsDrawing>& kept = graphics.drawing_;
    if (kept && kept->serves(request)) return kept->goOn();
    kept.reset();
    if (canBeKept(object, request)) {
        // No grid and with lines, as canBeKept() has turned down requests that want it otherwise.
        kept.reset(new GraphicsDrawing(object, graphics, request.context, nullptr, true));
        kept->run();
    } else {
        // The temporary is gone after this statement, but the edges it made stay with the object.
        GraphicsDrawing(object, graphics, request.context, request.grid, !request.clipOnly).run();
        // A mask takes all areas for one, which has holes where outlines run against those around them.
        for (RasterEdge* edge = request.clipOnly ? object.renderEdges : nullptr; edge; edge = edge->next)
            edge->rule = kWinding;
    }
}

Rect GraphicsDrawing::measure(DisplayObject& object, const Graphics& graphics) {
    if (!object.targetRaster()) return Rect();
    // Measured in the object's own space, through a default context. The kept drawing, if there is
    // one, is not touched.
    GraphicsDrawing drawing(object, graphics, DrawContext(), nullptr, true, true);
    drawing.carryOut();
    drawing.closeArea();
    return drawing.outlines_.takeBounds();
}

void GraphicsDrawing::run() {
    carryOut();
    // State and mark must be taken before closeArea(). Otherwise a later LineTo would go on from
    // an area that already has its closing line.
    openState_ = state_;
    outlines_.mark();
    closeArea();
    outlines_.finish();
}

void GraphicsDrawing::carryOut() {
    const std::vector<Graphics::Command>& commands = graphics_.commands_;
    // The count is a member, so a second run starts at the first new command: with 100 done and 3
    // added, only 100 to 102 are visited. When patience is lost, it stays below the size and
    // goOn() will take up the rest.
    for (; commandsDone_ < commands.size() && !patience::isLost(); ++commandsDone_)
        std::visit([this](const auto& c) { apply(c); }, commands[commandsDone_]);
}

// --- Going on

// What bitmaps and shaders need may have changed, too, when the object is drawn again.
bool GraphicsDrawing::canBeKept(const DisplayObject& object, const CharacterKindOps::DrawRequest& request) {
    const Graphics& graphics = *object.ext->graphics;
    const DisplayList& list = object.player().displayList;
    const auto isPlain = [](const Paint& paint) {
        return std::holds_alternative<SolidPaint>(paint) || std::holds_alternative<GradientPaint>(paint);
    };
    // Mesh values count too, because a single path or triangle command can carry a great many: 4
    // commands with 60 values reach the limit.
    return graphics.commands_.size() + graphics.meshValues_ >= kLeastKept && !request.grid &&
           !request.clipOnly && !list.printTarget && !list.vectorOutput &&
           std::ranges::all_of(graphics.paints_, isPlain);
}

// Hit tests do not look at colours.
bool GraphicsDrawing::serves(const CharacterKindOps::DrawRequest& request) const {
    // Unless it is aside, the drawing has no edges to give back. The conditions for keeping are
    // tested again, as commands or paints may have been added since.
    return isAside_ && canBeKept(object_, request) &&
           outlines_.isFor(*object_.targetRaster(), request.context.shown) &&
           areSame(request.context.matrix, matrix_) &&
           (request.transient || request.context.colorTransform == colors_);
}

void GraphicsDrawing::goOn() {
    isAside_ = false;
    object_.renderEdges = std::exchange(edges_, nullptr);
    object_.fillRecords = std::exchange(fills_, nullptr);
    // Nothing new: the edges handed back already include the closing of the last area.
    if (commandsDone_ == graphics_.commands_.size()) return;
    outlines_.returnToMark();
    state_ = openState_;
    run();
}

void GraphicsDrawing::putAside(DisplayObject& object) {
    GraphicsDrawing* const kept = object.ext->graphics ? object.ext->graphics->drawing_.get() : nullptr;
    if (!kept) return object.freeRenderCache();
    // Already aside. A second exchange would overwrite the kept lists with the object's and lose
    // them.
    if (std::exchange(kept->isAside_, true)) return;
    kept->edges_ = std::exchange(object.renderEdges, nullptr);
    kept->fills_ = std::exchange(object.fillRecords, nullptr);
    object.flags &= ~DisplayObject::kTransientCache;
}

// With another matrix serves() would refuse the kept edges anyway, so the cache is freed at once.
// A drawing that was not aside stays so, and the next draw() replaces it.
void GraphicsDrawing::putAside(DisplayObject& object, const Matrix& toDevice) {
    const GraphicsDrawing* const kept = object.ext->graphics ? object.ext->graphics->drawing_.get() : nullptr;
    kept&& areSame(kept->matrix_, toDevice) ? putAside(object) : object.freeRenderCache();
}

// --- Outlines

void GraphicsDrawing::apply(const Graphics::MoveTo& command) {
    // The closing line runs from the old pen to the old start, so the area is closed before both
    // move.
    closeArea();
    endStroke();
    state_.start = state_.pen = command.to;
}

void GraphicsDrawing::apply(const Graphics::LineTo& command) {
    addSegment(line(state_.pen, command.to));
    state_.pen = command.to;
    // Only an exact return to the start counts as closed.
    state_.isClosed = state_.pen == state_.start;
}

void GraphicsDrawing::apply(const Graphics::CurveTo& command) {
    QuadCurve segment;
    segment.set(state_.pen, command.control, command.to);
    addSegment(segment);
    state_.pen = command.to;
    state_.isClosed = state_.pen == state_.start;
}

void GraphicsDrawing::addSegment(const QuadCurve& segment) {
    // The line is set with the first segment, not with the style, so styles that draw nothing
    // leave no record. The copy lets lineFill_ change later without recolouring this stroke.
    if (hasLine_ && withLines_ && !state_.strokeStarted) {
        outlines_.setLine(line_, outlines_.copyFill(lineFill_));
        state_.strokeStarted = true;
    }
    // Path or triangle data has used this record. A copy makes the outline that follows an area of
    // its own.
    if (state_.fill && state_.fillIsUsed) {
        state_.fill = outlines_.copyFill(*state_.fill);
        outlines_.setFills(state_.fill, nullptr);
        state_.fillIsUsed = false;
    }
    // A fill can begin in mid-outline, so its first segment may start elsewhere than the outline
    // does.
    if (state_.fill && !state_.hasEdges) state_.areaStart = segment.start();
    state_.hasEdges = state_.fill;
    outlines_.addCurve(segment);
}

// The closing line is drawn like the others, but the pen stays where the script has left it.
void GraphicsDrawing::closeArea() {
    // With moveTo (0,0), lineTo (10,0), beginFill, lineTo (10,10), endFill, the area starts at
    // (10,0). The closing line goes from (10,10) to (0,0), and an additional one from there to
    // (10,0) completes the area.
    if (!state_.fill || !state_.hasEdges) return;
    if (!state_.isClosed) {
        addSegment(line(state_.pen, state_.start));
        endStroke();
        state_.isClosed = true;
    }
    // The area may have begun in the middle of the outline.
    if (state_.areaStart != state_.start) outlines_.addCurve(line(state_.start, state_.areaStart), false);
    // Makes another call harmless until a new segment is added.
    state_.hasEdges = false;
}

// line_ and hasLine_ stay, so the next segment begins a new stroke in the same style.
void GraphicsDrawing::endStroke() {
    outlines_.setLine({}, nullptr);
    state_.strokeStarted = false;
}

// --- Paints

void GraphicsDrawing::apply(const Graphics::BeginFill& command) {
    // The area before must be closed while its own fill is still set. Pen and start stay, so the
    // outline may run on into the new area.
    closeArea();
    state_.fill = outlines_.newFill();
    state_.fillIsUsed = false;
    setPaint(graphics_.paints_[command.paint], state_.fill);
    outlines_.setFills(state_.fill, nullptr);
}

void GraphicsDrawing::apply(const Graphics::EndFill&) {
    closeArea();
    state_.fill = nullptr;
    outlines_.setFills(nullptr, nullptr);
}

void GraphicsDrawing::apply(const Graphics::SetLine& command) {
    endStroke();
    const Graphics::LineStyle& style = graphics_.lineStyles_[command.style];
    line_ = {style.width, style.flags, style.miterLimit};
    hasLine_ = true;
    // Replaces a gradient or bitmap left by an earlier SetLinePaint.
    lineFill_.setKind(kSolidFill);
    const uint32_t c = style.argb;
    // The shift comes before the mask: 0x80FF0000 gives red 255, green 0, blue 0 and alpha 128.
    lineFill_.setSolidColor(colors_, c >> 16 & 255, c >> 8 & 255, c & 255, c >> 24);
}

// Changes only the paint. Without a SetLine before it, hasLine_ is false and no stroke appears.
void GraphicsDrawing::apply(const Graphics::SetLinePaint& command) {
    endStroke();
    setPaint(graphics_.paints_[command.paint], &lineFill_);
}

void GraphicsDrawing::apply(const Graphics::EndLines&) {
    endStroke();
    hasLine_ = false;
}

// Serves areas and lines alike. The colour transform goes into the record here, which is why
// serves() has to compare colours.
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
    // A continuing piece goes on with the fill and line that the piece before has set.
    if (!command.continues) {
        closeArea();
        endStroke();
        FillColorRecord* area = state_.fill ? outlines_.copyFill(*state_.fill) : nullptr;
        const bool nonZero = graphics_.paths_[command.path].nonZero;
        outlines_.setFills(area, nullptr, nonZero ? kWinding : kToggleFirst);
        // strokeStarted stays false, so a segment after the path sets its line anew.
        if (hasLine_ && withLines_) outlines_.setLine(line_, outlines_.copyFill(lineFill_));
    }
    outlines_.addPath(graphics_.mesh_, graphics_.paths_[command.path].ranges, state_.pen);
    endMassData();
}

void GraphicsDrawing::apply(const Graphics::DrawTriangles& command) {
    closeArea();
    endStroke();
    // No copy is needed here: endMassData() marks the record as used, and a later outline takes a
    // copy.
    if (state_.fill) outlines_.setFills(state_.fill, nullptr);
    if (hasLine_ && withLines_) outlines_.setLine(line_, outlines_.copyFill(lineFill_));
    outlines_.addTriangles(graphics_.mesh_, graphics_.triangles_[command.triangles]);
    endMassData();
}

// The pen returns to the origin, but the start stays. After moveTo (5,5) and a path, a filled
// lineTo (9,0) runs from (0,0), is closed to (5,5) and then led back to (0,0).
void GraphicsDrawing::endMassData() {
    state_.pen = {};
    state_.isClosed = state_.pen == state_.start;
    state_.fillIsUsed = true;
}

// --- As the content of an object

namespace {

// Reports success even when the object has no drawing.
bool drawGraphics(DisplayObject& object, const CharacterKindOps::DrawRequest& request) {
    if (object.ext->graphics) GraphicsDrawing::draw(object, request);
    return true;
}

void graphicsBounds(const DisplayObject& object, bool withStrokes, Rect* out) {
    *out = object.ext->graphics ? object.ext->graphics->bounds(withStrokes) : Rect();
}

uint8_t graphicsLineSorts(const DisplayObject& object) {
    return object.ext->graphics ? object.ext->graphics->lineSorts() : 0;
}

}  // namespace

// Without extern, a const at namespace level would be visible in this source file only.
extern const CharacterKindOps graphicsOps = {
    .draw = drawGraphics, .bounds = graphicsBounds, .lines = graphicsLineSorts};
