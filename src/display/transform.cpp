/*
 * Turns an object's matrix into the scales and angles that scripts see and back again, and works
 * out where an object lands on the surface it is drawn to. setTransformProperty() changes one
 * value and then composes the matrix anew from all of them. Going up the parents,
 * parentTransformToStage() recurses and enters the outermost object first, while
 * concatenatedTransform() loops and multiplies from the inside out. Both leave the ordinary walk
 * at an object in space, whose plane has coordinates of its own. Surface offsets and pending
 * scrolls are in sub-pixels, so they are added to the finished translation.
 */
#include <algorithm>
#include <cmath>
#include <ranges>
#include <vector>

#include "display/bitmap_cache.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/drawing/draw_context.h"
#include "display/drawing/mask_way.h"
#include "display/tree_walk.h"
#include "display/window_pixels.h"
#include "foundation/geometry/fixed_math.h"
#include "foundation/numbers.h"
#include "player/calls/text.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "raster/raster.h"

namespace {

constexpr int32_t kOne = 1 << 16;

// NaN has to be caught first, since clamp would pass it on. The limit keeps the product in range:
// 32767 * 65536 is 2147418112, just below the largest int32_t.
int32_t toFixed(double v) {  // toward zero; what is larger than a matrix can hold is as large as it can
    return isNaN(v) ? 0 : truncToInt(std::clamp(v, -32767.0, 32767.0) * kOne);
}

// The area is invalidated while the object still has its place in space. The cache state is given
// up only if no other use is left in it.
void leaveSpace(DisplayObject& object) {
    object.invalidateDrawnArea();
    BitmapCache& cache = *object.ext->bitmapCache;
    cache.place.reset();
    cache.state.setUse(BitmapCache::kInSpace, false);
    if (!(cache.state.uses & BitmapCache::kAnyUse)) object.setCacheState(nullptr);
}

// The angles of x and y axis in 16.16 degrees. A column of length 0 has no direction of its own: it takes the
// other's, so that what is unfolded again is neither turned nor skewed.
struct AxisAngles {
    int32_t x, y;
};

// The y axis is measured with -c, so a plain turn gives the same angle twice: a quarter turn has a
// = 0, b = 1, c = -1, d = 0, and both calls see atan2(1, 0), 90 degrees. The difference of the two
// angles is therefore the skew.
AxisAngles axisAngles(int32_t a, int32_t b, int32_t c, int32_t d) {
    const bool hasX = a || b, hasY = c || d;
    if (!hasX && !hasY) return {0, 0};
    const int32_t x = fixedAtan2(b, a), y = fixedAtan2(-c, d);
    return {hasX ? x : y, hasY ? y : x};
}

}  // namespace

// A point goes through the given matrix and then through what the context held before. Walks from
// the stage down rely on this: each inner object is put before the outer ones.
void DrawContext::precede(const Matrix& first) {
    Matrix copy = first;
    copy.concat(matrix, &matrix);
}

// True when at least one axis has shrunk to nothing, as with a scale of 0.
bool DrawContext::isFlat() const {
    const Matrix& m = matrix;
    return (m.getA() == 0 && m.getB() == 0) || (m.getC() == 0 && m.getD() == 0);
}

void DrawContext::enter(const DisplayObject& object) {
    precede(object.matrix);
    colorTransform.concat(object.ext->colorTransform);
}

// The way is gathered from the object up, the object included, and entered in reverse, because
// precede() needs the outer matrices to be there first.
DrawContext DrawContext::inside(const DisplayObject& object) {
    const DisplayList& list = object.player().displayList;
    DrawContext context{list.stageMatrix, list.stageColorTransform, {}};
    std::vector<const DisplayObject*> way;
    for (const DisplayObject* above = &object; above; above = above->parent) way.push_back(above);
    for (const DisplayObject* next : std::views::reverse(way)) next->enterPicture(&context);
    return context;
}

bool DrawContext::takesColorsAsWhole(const DisplayObject& object) {
    return object.ext->blendMode >= kBlendLayer && object.firstChild &&
           !object.hasFlag(DisplayObject::kIsMask);
}

// --- The matrix and what scripts see of it

void DisplayObject::setMatrix(const Matrix& newMatrix) {
    matrix = newMatrix;
    // For these just the matrix is replaced; scales, angles and a place in space stay as they are.
    if (timeline && movieVersion() <= 8) return;
    matrix.toFloat();
    const double a = matrix.fa, b = matrix.fb;
    double c = matrix.fc, d = matrix.fd;
    xScale = yScale = 100;
    rotation = 0;
    rotationAngle = skewAngle = 0;
    // A pure scale along one axis keeps its sign and gets no rotation. With a = -1 and d = 1 this
    // gives xScale -100 and rotation 0, where the general branch would find xScale 100, yScale
    // -100 and a rotation of 180.
    if (b == 0 && c == 0 && d == 1) {
        xScale = 100 * a;
    } else if (a == 1 && b == 0 && c == 0) {
        yScale = 100 * d;
    } else {
        xScale = 100 * std::sqrt(a * a + b * b);
        yScale = 100 * std::sqrt(c * c + d * d);
        // A negative determinant means the picture is mirrored. The mirroring is put into yScale,
        // and the y column is turned round so that its angle is that of the unmirrored axis.
        // Example: a = 0, b = 1, c = 1, d = 0 becomes yScale -100 with both angles at 90 degrees,
        // so no skew appears.
        if (a * d - b * c < 0) {
            yScale = -yScale;
            c = -c;
            d = -d;
        }
        const AxisAngles angles = axisAngles(truncToInt(a * kOne), truncToInt(b * kOne), truncToInt(c * kOne),
                                             truncToInt(d * kOne));
        rotationAngle = angles.x;
        skewAngle = angles.y;
        // Taken from the doubles, finer than the 16.16 angle. If the x column is zero, it falls
        // back on the angle borrowed from the y axis.
        rotation = a || b ? std::atan2(b, a) * (180 / M_PI) : rotationAngle / double(kOne);
    }
    // A flat matrix and a place in space exclude each other, so setting one ends the other.
    if (has3DTransform()) leaveSpace(*this);
}

// Unlike setMatrix(), this leaves both scales positive. Mirroring shows up as angles half a turn
// apart: a = 1, d = -1 gives rotationAngle 0 and skewAngle 180 degrees, from which composeMatrix()
// gets d = -1 again. The matrix itself is also converted to the form that was used.
void DisplayObject::decomposeMatrix() {
    AxisAngles angles;
    if (player().version8RulesApply() && renderContext) {
        matrix.toFloat();
        const double a = matrix.fa, b = matrix.fb, c = matrix.fc, d = matrix.fd;
        xScale = 100 * std::sqrt(a * a + b * b);
        yScale = 100 * std::sqrt(c * c + d * d);
        angles = axisAngles(roundToInt(a * kOne), roundToInt(b * kOne), roundToInt(c * kOne),
                            roundToInt(d * kOne));
    } else {
        matrix.toFixed();
        xScale = Point{matrix.a, matrix.b}.length() * 100.0 / kOne;
        yScale = Point{matrix.c, matrix.d}.length() * 100.0 / kOne;
        angles = axisAngles(matrix.a, matrix.b, matrix.c, matrix.d);
    }
    rotationAngle = angles.x;
    skewAngle = angles.y;
    rotation = rotationAngle / double(kOne);
}

// From scales, rotation and skew; the translation stays.
void DisplayObject::composeMatrix() {
    const int32_t sx = toFixed(xScale / 100), sy = toFixed(yScale / 100);
    // Setting rotation does not touch rotationAngle, so the old pair still holds the skew, and it
    // is carried over: angles of 0 and 10 degrees with a new rotation of 30 give axes at 30 and
    // 40. The remainder by 360 comes first because toFixed() would cut large rotations off at
    // 32767.
    const int32_t xAngle = toFixed(std::fmod(rotation, 360)), yAngle = xAngle + (skewAngle - rotationAngle);
    // The four entries are written as 16.16 numbers, so the flag must say so before toFloat()
    // converts them.
    matrix.isFloat = false;
    matrix.a = fixedMul(sx, fixedCos(xAngle));
    matrix.b = fixedMul(sx, fixedSin(xAngle));
    matrix.c = -fixedMul(sy, fixedSin(yAngle));
    matrix.d = fixedMul(sy, fixedCos(yAngle));
    if (player().version8RulesApply()) matrix.toFloat();
}

void DisplayObject::setTransformProperty(TransformProperty property, double value) {
    switch (property) {
        case kXScale:
            xScale = value;
            break;
        case kYScale:
            yScale = value;
            break;
        case kRotation:
            rotation = value;
            break;
        case kWidth:
        case kHeight:
            // An edit text changes its box instead of its scale and needs no new matrix. A
            // negative size leaves its values alone and just composes them again.
            if (character && character->kind == kEditTextKind) {
                if (value >= 0) {
                    text_calls::resize(*this, property == kWidth, value);
                    return;
                }
                break;
            }
            setSize(property, value);
            break;
    }
    composeMatrix();
}

// By the upright rectangle around the object, as if it were not turned. The other side is to stay.
void DisplayObject::setSize(TransformProperty side, double value) {
    // Measured twice: as the object is now, for the side that is to stay, and at 100 percent, as
    // the base for both scales. The matrix in between is left at 100 percent, so the caller must
    // compose it again afterwards.
    Rect now, unscaled;
    boundsInParent(&now, false, false);
    xScale = yScale = 100;
    composeMatrix();
    boundsInParent(&unscaled, false, false);
    // With 20 twips to the pixel, an unscaled width of 2000 twips is 100 pixels, and a wanted 50
    // gives 50 percent. An object without extent gets scale 0 instead of a division by zero.
    auto scale = [](double wanted, int32_t twips) {
        return twips == 0 ? 0 : wanted / (twips / double(kTwipsPerPixel)) * 100;
    };
    xScale = scale(side == kWidth ? value : now.width() / double(kTwipsPerPixel), unscaled.width());
    yScale = scale(side == kHeight ? value : now.height() / double(kTwipsPerPixel), unscaled.height());
}

// --- From an object up to the stage

void DisplayObject::parentTransformToStage(DrawContext* out) {
    *out = DrawContext();
    // Calls itself by way of stageWalk(): each level goes up first and enters its object on the
    // way back. When the stack runs short, the object is treated as if it had no parent.
    out->matrix.setIdentity(player().version8RulesApply());
    // Above the stage there is only the window. What is on no stage counts as standing at the corner of this
    // one.
    parent && !player().stackExhausted() ? parent->stageWalk(out)
                                         : out->precede(player().displayList.stageMatrix);
}

void DisplayObject::stageWalk(DrawContext* context) {
    // The place in space fills in the context itself, so no parent is visited from here.
    if (has3DTransform()) return ext->bitmapCache->place->leaveSpace(*this, context);
    parentTransformToStage(context);
    // The stage root's own matrix is left out; the stage matrix has been applied in its stead.
    if (this != player().displayList.stageRoot) enterPicture(context);
}

void DisplayObject::enterPicture(DrawContext* context) const {
    context->enter(*this);
    if (wasRenderedThroughCache()) ext->bitmapCache->moveContent(&context->matrix);
}

// Starts at the parent: the object's own matrix is not included, and callers who want it put it
// before the result.
void DisplayObject::concatenatedTransform(DrawContext* out) const {
    DisplayList& list = player().displayList;
    *out = DrawContext();
    out->matrix.setIdentity(player().version8RulesApply());
    auto follow = [out](Matrix next) { out->matrix.concat(next, &out->matrix); };
    Matrix moved;  // by the pictures on the way, in sub-pixels
    const DisplayObject* object = parent;
    for (; object && object != list.stageRoot; object = object->parent) {
        const BitmapCache* cache = object->ext->bitmapCache;
        if (object->wasRenderedThroughCache()) cache->moveContent(&moved);
        if (object->has3DTransform()) {
            // The plane is the end of the way, so its matrix and the stage's are not applied, just
            // the step from twips to its sub-pixels. A raster scale of 4, 20 twips to the pixel
            // and a grid scale of 1 give 0.2.
            const float scale = cache->raster.scale() / float(kTwipsPerPixel);
            const FloatPoint grid = cache->place->gridScale;
            Matrix toPixels;
            toPixels.setScaleFloat(scale * grid.x, scale * grid.y);
            follow(toPixels);
            break;
        }
        follow(object->matrix);
    }
    // What is on no stage counts as standing at the corner of this one.
    if (!object || object == list.stageRoot) follow(list.stageMatrix);
    // Added last, because the matrices further up would otherwise scale a shift that is already in
    // sub-pixels.
    out->matrix.tx += moved.tx;
    out->matrix.ty += moved.ty;
}

// The next picture shows it there already, whatever the last one has shown.
static Point pendingScrollInPlane(const DisplayObject& object) {
    // Covers the plane itself, at which pendingScroll() stops. Without a plane the shift is zero.
    DisplayObject* const plane = planeAround(object);
    if (!plane) return {};
    DrawContext inPlane;
    const BitmapCache& cache = *plane->ext->bitmapCache;
    cache.place->leaveSpace(*plane, &inPlane);
    const Point scrolled = cache.scrolledBy(inPlane.matrix);
    return {cache.scrollOffset.x - scrolled.x, cache.scrollOffset.y - scrolled.y};
}

Matrix DisplayObject::matrixToWindow() {
    DrawContext context;
    parentTransformToStage(&context);
    context.precede(matrix);
    for (const Point by : {cacheOffsetToAncestor(), pendingScroll(*this), pendingScrollInPlane(*this)}) {
        context.matrix.tx += by.x;
        context.matrix.ty += by.y;
    }
    return context.matrix;
}

void DisplayObject::concatenatedColorTransform(ColorTransform* out) {
    DrawContext context;
    parentTransformToStage(&context);
    *out = context.colorTransform;
    out->concat(ext->colorTransform);
}

void DisplayObject::concatenatedMatrix(Matrix* out, bool relativeToRoot) {
    const int scale = subpixelsPerWindowPixel(*this);
    auto toTwips = [&](const Matrix& m) {
        // The matrix leads from twips to sub-pixels; the factor leads back to twips. At scale 4 it
        // is 20 / 4 = 5, so an entry of 0.2 becomes 1.
        const double factor = kTwipsPerPixel / double(scale);
        Matrix twips;
        twips.set(m.getA() * factor, m.getB() * factor, m.getC() * factor, m.getD() * factor, 0, 0,
                  player().version8RulesApply());
        // Multiplied in 64 bits, as the product may not fit into 32; what is still too large
        // afterwards is saturated.
        twips.tx = saturateToInt32(int64_t{m.tx} * kTwipsPerPixel / scale);
        twips.ty = saturateToInt32(int64_t{m.ty} * kTwipsPerPixel / scale);
        return twips;
    };
    *out = toTwips(matrixToWindow());
    if (!relativeToRoot) return;
    // Both matrices were converted with the same scale, so following with the inverse takes the
    // stage matrix out again.
    Matrix fromRoot = toTwips(player().displayList.stageMatrix);
    fromRoot.invert(&fromRoot);
    out->concat(fromRoot, out);
}

Point DisplayObject::cacheOffsetToAncestor() const {
    const DisplayObject* root = player().displayList.stageRoot;
    Point offset;
    for (const DisplayObject* object = parent; object && object != root; object = object->parent) {
        const BitmapCache* cache = object->ext->bitmapCache;
        if (object->wasRenderedThroughCache())
            offset = {offset.x + cache->surfaceOffset.x, offset.y + cache->surfaceOffset.y};
        // Tested after adding, so the plane's own surface offset is still counted, but nothing
        // beyond it.
        if (object->has3DTransform()) break;
    }
    return offset;
}

// Sums over the parents how far the next picture will shift what the last one showed. A parent
// that scrolled by 40 and will scroll by 60 adds -20. One that was not cached, or will not be,
// counts as 0 on that side.
Point pendingScroll(const DisplayObject& object) {
    Point step;
    for (const DisplayObject* above = object.parent; above && !above->has3DTransform();
         above = above->parent) {
        const BitmapCache* cache = above->ext->bitmapCache;
        Point from, to;
        if (above->wasRenderedThroughCache()) from = cache->scrollOffset;
        if (above->isRenderedThroughCache() && (cache->state.uses & BitmapCache::kScrollRect)) {
            DrawContext context;
            above->concatenatedTransform(&context);
            context.precede(above->matrix);
            to = cache->scrolledBy(context.matrix);
        }
        step = {step.x + from.x - to.x, step.y + from.y - to.y};
    }
    return step;
}

// True if the mask stands in the same tree as what it masks, or on the stage.
bool isMaskUpdated(const DisplayObject& mask, const DisplayObject& masked) {
    const DisplayObject& top = topOf(mask);
    return &top == &topOf(masked) || &top == mask.player().displayList.stageRoot;
}

// Moves the mask from its own surface to the common coordinates and from there to the corner of
// this object's picture: offsets of 30 and 10 add 20. The mask's own matrix is not in the result.
void DisplayObject::maskTransform(const DisplayObject& mask, DrawContext* out) const {
    mask.concatenatedTransform(out);
    const Point from = mask.cacheOffsetToAncestor(), to = pictureCorner(*this);
    out->matrix.tx += from.x - to.x;
    out->matrix.ty += from.y - to.y;
    const Point scrolled = pendingScroll(mask);
    out->matrix.tx += scrolled.x;
    out->matrix.ty += scrolled.y;
}

// Begins with the object itself, not its parent. Surface offsets are in sub-pixels and the point
// is in pixels, hence the division: 80 at scale 4 moves it by 20. At a plane the place does the
// rest, and parents further up no longer matter.
void DisplayObject::stagePointToObjectPixels(Point* point) {
    const DisplayObject* root = player().displayList.stageRoot;
    for (DisplayObject* object = this; object && object != root; object = object->parent) {
        const BitmapCache* cache = object->ext->bitmapCache;
        if (object->has3DTransform()) return cache->place->mapIntoPlane(*object, point);
        if (object->wasRenderedThroughCache() && cache->hasSurface()) {
            const int scale = object->targetRaster()->scale();
            *point = {point->x - cache->surfaceOffset.x / scale, point->y - cache->surfaceOffset.y / scale};
        }
    }
}
