/*
 * Keeps what a script draws as a list of commands, whose paints, line styles, paths and triangles
 * lie in lists of their own and are referred to by index. A drawing call that is accepted first
 * brings the pen, the bounds and the filled area up to date and then ends in add, which extends
 * the digest, stores the command and invalidates the owner. takeChange compares that digest with
 * the one from its last call. Bounds are gathered along the way, and measured exactly only if
 * mitered lines make that necessary.
 */
#include "display/graphics.h"

#include <algorithm>
#include <array>
#include <type_traits>

#include "display/character_kind.h"
#include "display/display_object.h"
#include "display/drawing/graphics_drawing.h"
#include "foundation/digest.h"
#include "foundation/numbers.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"

namespace {

// What a script may add: beyond it everything is ignored. Far more than could be drawn in time.
constexpr size_t kMostCommands = 1 << 24, kMostMeshValues = 1 << 26;

uint32_t withAlpha(uint32_t rgb, double alphaPercent) {
    const double limited = std::min(std::max(0.0, alphaPercent), 100.0);  // in this order NaN becomes 0
    // Fractions are cut off, not rounded: 50 percent gives 12750 / 100 = 127, and 100 percent
    // gives 255.
    const uint32_t alpha = static_cast<uint32_t>(limited * 255) / 100;
    return (rgb & 0xFFFFFF) | alpha << 24;
}

template <class T>
uint32_t append(std::vector<T>* list, T value) {
    list->push_back(std::move(value));
    // Commands store this index, so entries must keep their places until the whole list is
    // cleared.
    return static_cast<uint32_t>(list->size() - 1);
}

}  // namespace

SolidPaint::SolidPaint(uint32_t rgb, double alphaPercent) : argb(withAlpha(rgb, alphaPercent)) {}

bool GradientPaint::setColors(int count, const uint32_t* rgb, const float* alphaPercents,
                              const uint32_t* ratios) {
    // A negative count is treated as an empty list. One ratio above 255 refuses them all, and the
    // record stays as it was.
    if (std::any_of(ratios, ratios + std::max(count, 0), [](uint32_t ratio) { return ratio > 255; }))
        return false;
    buildGradientRecord(&record, count, ratios, rgb, alphaPercents);
    return true;
}

Graphics& Graphics::of(DisplayObject& object) {
    // Made at the first request, so objects that no script draws in have none.
    if (!object.ext->graphics) object.setGraphics(std::make_shared<Graphics>(object));
    return *object.ext->graphics;
}

int32_t Graphics::version() const {
    return owner_.character ? getMovieVersion(owner_.character->movie) : 10;
}

// --- The list

// What bitmaps and shaders show may be something else each time.
void Graphics::addPaintToDigest(const Paint& paint) {
    // Shared by all objects and counted up for each such paint, so that setting the same bitmap
    // again still changes the digest.
    static uint64_t others = 0;
    if (const auto* solid = std::get_if<SolidPaint>(&paint)) {
        addToDigest(&digest_, solid->argb);
    } else if (const auto* gradient = std::get_if<GradientPaint>(&paint)) {
        const Matrix& m = gradient->matrix;
        // Listed one by one, with isFloat widened to an integer, so that no gap between members
        // gets into the digest.
        addToDigest(&digest_, std::array{m.a, m.b, m.c, m.d, m.tx, m.ty, int32_t{m.isFloat}});
        addToDigest(&digest_, std::array<int32_t, 3>{gradient->isLinear, gradient->spreadInterpolation,
                                                     gradient->focalRatio});
        addToDigest(&digest_, gradient->record.count);
        addToDigest(&digest_, gradient->record.ratios);
        addToDigest(&digest_, gradient->record.colors);
    } else {
        addToDigest(&digest_, ++others);
    }
}

Graphics::Change Graphics::takeChange() {
    // Stores the present digest and takes back the cleared mark in one step, so a second call
    // without drawing in between gives kNone.
    const LastPicture before = std::exchange(lastPicture, {digest_, false});
    // A script that clears and then draws the same lines again arrives at the same digest, and
    // nothing counts as changed. If the digests differ, kAdded holds only without a clear in
    // between, as then the old picture is still part of the new one.
    if (before.digest != digest_) return before.isCleared ? Change::kOther : Change::kAdded;
    changed_.setEmpty();
    return Change::kNone;
}

void Graphics::add(Command command) {
    const bool isMassData =
        std::holds_alternative<DrawPath>(command) || std::holds_alternative<DrawTriangles>(command);
    // The kind of command goes in first; otherwise a move and a line to the same point would look
    // alike, and commands without content would leave no trace.
    addToDigest(&digest_, command.index());
    std::visit(
        [this]<class Content>(const Content& content) {
            // Masses of values count as new each time.
            if constexpr (!std::is_empty_v<Content> && !std::is_same_v<Content, DrawPath>) {
                static_assert(std::has_unique_object_representations_v<Content>, "gaps have random bits");
                addToDigest(&digest_, content);
            }
        },
        command);
    if (commands_.size() < kMostCommands) commands_.push_back(command);
    // Once there are miters, each new command makes the measured stroke bounds out of date.
    mustMeasure_ = hasMiters_;
    // Each further point of a filled outline changes the area back to its start, not just the
    // strip along the new segment.
    changed_.unionWith(area_, &changed_);
    owner_.invalidate(isMassData ? DisplayObject::kChanged : DisplayObject::kPixelsChanged);
    GraphicsDrawing::putAside(owner_);
}

void Graphics::clear() {
    commands_.clear();
    paints_.clear();
    lineStyles_.clear();
    paths_.clear();
    triangles_.clear();
    mesh_.reset();
    meshValues_ = 0;
    pen_ = start_ = {};
    area_.setEmpty();
    isFilling_ = false;
    lineWidth_ = miterLimit_ = 0;
    lineSorts_ = 0;
    hasMiters_ = mustMeasure_ = false;
    lineTips_ = {};
    edgeBounds_.setEmpty();
    strokeBounds_.setEmpty();
    // Counting starts from the same value each time, which lets takeChange recognise a picture
    // that is drawn again unchanged.
    digest_ = 0;
    lastPicture.isCleared = true;
    owner_.invalidate(DisplayObject::kPixelsChanged);
    owner_.freeRenderCache();
}

void Graphics::copyFrom(const Graphics& source) {
    // Copying onto itself would change nothing, so the invalidation is spared too.
    if (&source == this) return;
    digest_ = source.digest_;
    commands_ = source.commands_;
    paints_ = source.paints_;
    // Bitmaps and textures are exchanged in place for those of the new owner. The order of the
    // paints stays, so the indices in the copied commands still fit.
    for (Paint& paint : paints_) {
        if (auto* picture = std::get_if<BitmapPaint>(&paint); picture && picture->bitmap)
            picture->bitmap = picture->bitmap->forObject(owner_);
        if (auto* shader = std::get_if<ShaderPaint>(&paint))
            for (auto& texture : shader->textures) texture = texture->forObject(owner_);
    }
    lineStyles_ = source.lineStyles_;
    paths_ = source.paths_;
    triangles_ = source.triangles_;
    mesh_ = source.mesh_;
    meshValues_ = source.meshValues_;
    pen_ = source.pen_;
    start_ = source.start_;
    area_ = source.area_;
    isFilling_ = source.isFilling_;
    lineWidth_ = source.lineWidth_;
    miterLimit_ = source.miterLimit_;
    lineSorts_ = source.lineSorts_;
    hasMiters_ = source.hasMiters_;
    mustMeasure_ = source.mustMeasure_;
    lineTips_ = source.lineTips_;
    edgeBounds_ = source.edgeBounds_;
    strokeBounds_ = source.strokeBounds_;
    owner_.invalidate();
    owner_.freeRenderCache();
}

// --- Outlines

void Graphics::moveTo(Point to) {
    pen_ = start_ = to;
    // Emptied before add, which would otherwise mark the area of the outline before this one as
    // changed.
    area_.setEmpty();
    add(MoveTo{to});
}

void Graphics::lineTo(Point to) {
    QuadCurve segment;
    segment.setLine(pen_, to);
    // Must come before add, which takes area_ into the changed part; the new segment has to be in
    // it by then.
    addSegment(segment);
    add(LineTo{to});
}

void Graphics::curveTo(Point control, Point to) {
    QuadCurve segment;
    segment.set(pen_, control, to);
    addSegment(segment);
    add(CurveTo{control, to});
}

void Graphics::addSegment(const QuadCurve& segment) {
    // The segment was built from the old pen position, so the pen can move on now.
    pen_ = segment.end();
    lineTips_.includeCurve(segment);
    Rect bounds;
    segment.getExtents(&bounds);
    changed_.unionWith(bounds, &changed_);
    if (isFilling_) {
        area_.unionWith(bounds, &area_);
        // A fill is closed back to its start. After a move to (0, 0) and lines to (100, 0) and
        // (100, 50), the area spans 0 to 100 and 0 to 50.
        area_.includePoint(start_);
    }
    if (version() >= 8) segment.getTightBounds(&bounds);
    if (isFilling_) bounds.includePoint(start_);  // a line closes the area, wherever its outline has begun
    // Kept from version 8 on only; for older movies bounds() answers with the stroke bounds in
    // either case.
    if (version() >= 8) edgeBounds_.unionWith(bounds, &edgeBounds_);
    includeStroke(bounds);
}

void Graphics::includeStroke(Rect edges) {
    // Older movies widen by the whole line width on each side: a width of 40 adds 40, though a
    // plain line reaches out only 20.
    edges.outset(version() < 8 ? lineWidth_ : strokeOutset(lineWidth_, miterLimit_));
    strokeBounds_.unionWith(edges, &strokeBounds_);
}

bool Graphics::takeMeshRoom(uint64_t values) {
    // Written as a subtraction so that it cannot overflow: meshValues_ never exceeds the limit. A
    // refused request uses up no room.
    if (values > kMostMeshValues - meshValues_) return false;
    meshValues_ += values;
    return true;
}

void Graphics::drawPath(const int32_t* commands, uint32_t commandCount, const double* data,
                        uint32_t dataCount, bool nonZero) {
    // Widened to 64 bits before adding, as the sum of two large 32-bit counts could wrap around
    // and pass the limit.
    if (commandCount < 1 || dataCount < 2 || !takeMeshRoom(uint64_t{commandCount} + dataCount)) return;
    const Command* last = commands_.empty() ? nullptr : &commands_.back();
    // True if the command just before is a path with the same fill rule. The last entry of paths_
    // is then the one that belongs to it.
    const bool continues =
        last && std::holds_alternative<DrawPath>(*last) && paths_.back().nonZero == nonZero;
    Path path{{}, nonZero};
    // A last move to the origin ends the last outline.
    int32_t* command = mesh_.appendIntegers(commandCount + 1, &path.ranges.commands);
    *std::copy(commands, commands + commandCount, command) = GraphicsMesh::kMoveTo;
    float* coordinate = mesh_.appendCoordinates(dataCount + 2, &path.ranges.data);
    // transform returns the place after the last value, where the two spare coordinates lie. Of 4
    // values, 6 places are reserved, and the last two become the origin for the added move.
    coordinate = std::transform(data, data + dataCount, coordinate,
                                [](double pixels) { return static_cast<float>(pixels * kTwipsPerPixel); });
    coordinate[0] = coordinate[1] = 0;
    // Needs the pen as it was before the path, so it has to run before the pen is reset.
    mesh_.pathBounds(path.ranges, pen_, lineWidth_, miterLimit_, &edgeBounds_, &strokeBounds_, &lineTips_);
    // The added move has left the pen at the origin; the next command starts there.
    pen_ = {};
    area_.setEmpty();
    add(DrawPath{append(&paths_, path), continues});
}

void Graphics::drawTriangles(const double* vertices, uint32_t vertexCount, const int32_t* indices,
                             uint32_t indexCount, const double* uvt, uint32_t uvtCount, int culling) {
    // The counts are of single numbers, not of points, and all three lists draw on the room that
    // paths use too.
    if (!takeMeshRoom(uint64_t{vertexCount} + indexCount + uvtCount)) return;
    GraphicsMesh::Triangles triangles;
    triangles.culling = culling;
    float* coordinates = mesh_.appendCoordinates(vertexCount, &triangles.vertices);
    std::transform(vertices, vertices + vertexCount, coordinates,
                   [](double pixels) { return static_cast<float>(pixels * kTwipsPerPixel); });
    std::copy_n(indices, indexCount, mesh_.appendIntegers(indexCount, &triangles.indices));
    std::transform(uvt, uvt + uvtCount, mesh_.appendUvt(uvtCount, &triangles.uvt),
                   [](double value) { return static_cast<float>(value); });
    mesh_.triangleBounds(triangles, lineWidth_, miterLimit_, &edgeBounds_, &strokeBounds_);
    pen_ = {};
    area_.setEmpty();
    add(DrawTriangles{append(&triangles_, triangles)});
}

// --- Paints and lines

void Graphics::beginFill(Paint paint) {
    isFilling_ = true;
    area_.setEmpty();
    // The digest has to read the paint before it is moved into the list.
    addPaintToDigest(paint);
    add(BeginFill{append(&paints_, std::move(paint))});
}

void Graphics::endFill() {
    isFilling_ = false;
    // The finished area is dropped before add, as ending a fill changes none of its pixels.
    area_.setEmpty();
    add(EndFill{});
}

void Graphics::lineStyle(int32_t widthPixels, uint32_t rgb, double alphaPercent, uint16_t flags,
                         int32_t miterLimit) {
    constexpr uint16_t kMiterBit = 1 << 5, kScalingBits = 6;
    constexpr int32_t kWidest = 255, kLeastMiter = 256, kLargestMiter = 65535;
    LineStyle style;
    // Limited in pixels first and converted afterwards: a width of 300 becomes 255 pixels, a
    // negative one 0.
    style.width = std::clamp(widthPixels, 0, kWidest) * kTwipsPerPixel;
    style.flags = flags;
    // Without the miter bit the limit keeps its default, whatever was passed in.
    if (flags & kMiterBit)
        style.miterLimit = static_cast<uint16_t>(std::clamp(miterLimit, kLeastMiter, kLargestMiter));
    style.argb = withAlpha(rgb, alphaPercent);
    lineWidth_ = style.width;
    lineTips_.includeLine(style.width, flags, style.miterLimit);
    miterLimit_ = style.miterLimit;
    // Stays set until clear, even if later lines have no miters, because the earlier ones are
    // still in the picture.
    hasMiters_ |= miterLimit_ > 0;
    if (flags & kScalingBits) lineSorts_ |= kFixedLines;
    // With both bits set the line counts as fixed only, with neither as scaling only. With just
    // one, as in flags of 2, it counts as both.
    if ((flags & kScalingBits) != kScalingBits) lineSorts_ |= kScalingLines;
    // A filled outline that is still open will be closed from the pen to its start, so the stroke
    // bounds take in that line at the new width.
    if (!area_.isEmpty() && pen_ != start_) {
        Rect closing;
        for (const Point& end : {pen_, start_}) closing.includePoint(end);
        includeStroke(closing);
    }
    addToDigest(&digest_, style);
    add(SetLine{append(&lineStyles_, style)});
}

void Graphics::linePaint(Paint paint) {
    addPaintToDigest(paint);
    add(SetLinePaint{append(&paints_, std::move(paint))});
}

void Graphics::endLines() {
    // Segments that follow no longer widen the stroke bounds by the old line.
    lineWidth_ = miterLimit_ = 0;
    add(EndLines{});
}

// --- Bounds

Rect Graphics::bounds(bool withStrokes) const {
    if (!withStrokes && version() >= 8) return edgeBounds_;
    // Measuring is put off until somebody asks, and done once for any number of commands added
    // since. An empty result is not taken over: the gathered bounds are returned, and the next
    // call tries again.
    if (mustMeasure_) {
        const Rect measured = GraphicsDrawing::measure(owner_, *this);
        if (!measured.isEmpty()) {
            strokeBounds_ = measured;
            mustMeasure_ = false;
        }
    }
    return strokeBounds_;
}
