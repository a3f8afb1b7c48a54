/*
 * Stretches an object in nine regions, so that the borders of its content keep their size while
 * the middle takes up the rest. build makes one matrix for each region from the content's bounds,
 * the grid and the object's stretch. A point then goes through toGridObject, the matrix of its
 * region and toDevice, in that order. prepareScale9Grid sets this up for drawing, for the owner or
 * for a shape directly in it; stretchInScale9Grid answers where a part ends up, and takeNewStretch
 * whether changed content needs other regions.
 */
#include "display/drawing/scale9_grid.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "display/bitmap_cache.h"
#include "display/button_areas.h"
#include "display/display_object.h"
#include "foundation/geometry/fixed_math.h"
#include "player/calls/api.h"
#include "player/core/player.h"
#include "player/movie/character.h"

namespace {

// One direction of the grid: the sides of the content and of the grid in it, before and after.
struct Axis {
    // Four positions bound three spans: border, middle, border. Neighbouring spans share a
    // position, so the regions meet without a gap.
    int32_t from[4], to[4];

    // `scaled`: where the content's outer sides go. False when a border is missing.
    bool build(int32_t low, int32_t high, int32_t gridLow, int32_t gridHigh, int32_t scaledLow,
               int32_t scaledHigh) {
        // With content 0..100, grid 20..80 and scaled sides 0..200, both borders keep their 20 and
        // the middle grows from 60 to 160, so `to` is 0, 20, 180, 200.
        const int32_t before = gridLow - low, after = high - gridHigh;
        if (before < 1 || after < 1) return false;
        int32_t innerLow = scaledLow + before, innerHigh = scaledHigh - after;
        if (innerHigh < innerLow + 1) {
            // No room for both borders: they shrink in proportion.
            const int32_t share = fixedDiv(scaledHigh - scaledLow, before + after + 1);
            // Scaled to 0..30, the same borders of 20 would cross. The share is 30 / 41, which
            // makes each border about 14.6 before rounding; the 1 added in the divisor leaves the
            // rest to the middle.
            innerLow = scaledLow + fixedMul(before, share);
            innerHigh = scaledHigh - fixedMul(after, share);
        }
        const int32_t source[4] = {low, gridLow, gridHigh, high},
                      target[4] = {scaledLow, innerLow, innerHigh, scaledHigh};
        for (int i = 0; i < 4; ++i) {
            from[i] = source[i];
            to[i] = target[i];
        }
        return true;
    }
};

bool isText(const DisplayObject& object) {
    const CharacterKind kind = object.character ? object.character->kind : kStageKind;
    return kind == kStaticTextKind || kind == kEditTextKind || kind == kTextLineKind;
}

// Of what the object shows in its normal size, each child where it would be without its own transform.
// What reacts to the mouse keeps its size in all its states.
Rect unscaledBounds(DisplayObject& object) {
    // Text is left out, so its changing does not move the regions. Only the object and its direct
    // children are asked, except for buttons and what has button handlers.
    Rect all, bounds;
    if (object.character && object.character->kind == kButtonKind) {
        const auto addWhole = [&](DisplayObject& part) {
            if (isText(part)) return false;
            part.computeBounds(Matrix(), &bounds, false, true, ScrollFrames::kNow);
            all.unionWith(bounds, &all);
            return false;
        };
        if (!object.isOrk2Content()) {
            anyHitArea(object, addWhole);
            return all;
        }
        if (object.ork2Object()) {
            for (DisplayObject* const state : api_calls::buttonStates(object)) {
                if (state) addWhole(*state);
            }
        }
        // A button without areas of its own falls through and is measured by what it shows.
        if (!all.isEmpty()) return all;
    }
    if (object.hasButtonHandlers()) {
        object.computeBounds(Matrix(), &all, true, true);
        return all;
    }
    auto add = [&](const DisplayObject& part) {
        if (isText(part)) return;
        part.getShownBounds(false, &bounds);
        all.unionWith(bounds, &all);
    };
    add(object);
    for (const DisplayObject* child = object.firstChild; child; child = child->nextSibling) add(*child);
    return all;
}

// What stretches the object, from its own origin: in space that is only its scale there.
Matrix stretchOf(const DisplayObject& object) {
    // The position is dropped here because toDevice brings it in later; kept in both, it would
    // count twice.
    Matrix stretch = object.matrix;
    stretch.tx = stretch.ty = 0;
    if (!object.has3DTransform()) return stretch;
    const FloatPoint scale = object.ext->bitmapCache->place->gridScale;
    stretch.setScaleFloat(scale.x, scale.y);
    return stretch;
}

// `content`: what the object holds, unscaled.
bool build(Scale9Grid* out, const DisplayObject& object, const Rect& grid, const Rect& content) {
    // `out` is written to even when the answer is false, so callers must not use it then. The grid
    // has to be at least 1 wide and high, and the stretch must neither turn nor mirror.
    const Matrix stretch = stretchOf(object);
    out->grid = grid;
    if (grid.xmin + 1 > grid.xmax || grid.ymin + 1 > grid.ymax || !stretch.isPositiveScaleOnly())
        return false;
    if (content.isEmpty()) return false;

    Rect scaled;
    stretch.transformRect(content, &scaled);
    Axis x, y;
    if (!x.build(content.xmin, content.xmax, grid.xmin, grid.xmax, scaled.xmin, scaled.xmax) ||
        !y.build(content.ymin, content.ymax, grid.ymin, grid.ymax, scaled.ymin, scaled.ymax))
        return false;
    for (int row = 0; row < 3; ++row) {
        for (int column = 0; column < 3; ++column) {
            // Stored row by row, the order in which regionOf looks them up.
            Matrix& region = out->regions[3 * row + column];
            Matrix::mapRectToRect({x.from[column], x.from[column + 1], y.from[row], y.from[row + 1]},
                                  {x.to[column], x.to[column + 1], y.to[row], y.to[row + 1]}, &region,
                                  stretch.isFloat);
        }
    }
    return true;
}

}  // namespace

// For a parent's grid only. An object of another kind stops that grid for its children as well,
// unless it has its own.
bool takesPartInGridAround(const DisplayObject& object) {
    const CharacterKind kind = object.character ? object.character->kind : kStageKind;
    return (kind == kShapeKind || kind == kMorphShapeKind) && !object.isRenderedThroughCache();
}

// What a timeline masks is drawn without the grid around it, unless the mask turns out to be empty.
static bool isMaskedByTimeline(const DisplayObject& object) {
    // Goes through the siblings as renderMasked does. After a mask with clipDepth 7, an object at
    // depth 5 is still covered, while one at depth 8 resets the reach. The object must have a
    // parent.
    constexpr int32_t kNowhere = std::numeric_limits<int32_t>::min();
    int32_t reach = kNowhere;  // of the masks so far
    for (const DisplayObject* o = object.parent->firstChild; o; o = o->nextSibling) {
        if (o->depth > reach) reach = kNowhere;
        if (o == &object) break;
        if (o->ext->clipDepth && !o->hasFlag(DisplayObject::kIsMask))
            reach = std::max<int32_t>(reach, o->ext->clipDepth);
    }
    return reach != kNowhere;
}

const Matrix& Scale9Grid::regionOf(const Point& p) const {
    // Points outside the content fall into the outer regions and so move with the borders. With a
    // grid of 20..80 both ways, (90, 20) is in row 0 and column 2, regions[2].
    const int row = p.y <= grid.ymin ? 0 : p.y >= grid.ymax ? 2 : 1;
    const int column = p.x <= grid.xmin ? 0 : p.x < grid.xmax ? 1 : 2;
    return regions[3 * row + column];
}

void Scale9Grid::mapPoint(const Point& in, Point* out) const {
    Point p;
    toGridObject.transformPoint(in, &p);
    regionOf(p).transformPoint(p, &p);
    toDevice.transformPoint(p, out);
}

void Scale9Grid::mapPointFloat(const FloatPoint& in, FloatPoint* out) const {
    FloatPoint p;
    toGridObject.transformPointFloat(in, &p);
    // Rounding only chooses the region; the point itself is mapped with its fraction.
    regionOf({roundToInt(p.x), roundToInt(p.y)}).transformPointFloat(p, &p);
    toDevice.transformPointFloat(p, out);
}

// Each direction is stretched by itself and keeps its order, so the corners stay corners.
void Scale9Grid::mapRect(const Rect& in, Rect* out) const {
    Rect r, stretched;
    toGridObject.transformRect(in, &r);
    // The corners may fall into different regions, so each is mapped by its own. An empty
    // rectangle takes in no corner.
    for (int i = 0; i < 4 && !r.isEmpty(); ++i) {
        Point corner = r.getCorner(i);
        regionOf(corner).transformPoint(corner, &corner);
        stretched.includePoint(corner);
    }
    toDevice.transformRect(stretched, out);
}

// The regions have no part in this, so a distance is the same wherever it lies in the grid.
int32_t Scale9Grid::mapDistance(int32_t distance) const {
    Matrix all = toGridObject, next = toDevice;
    all.concat(next, &all);
    return all.transformDistance(distance);
}

const Scale9Grid* prepareScale9Grid(DisplayObject& object, const Matrix& toDevice, Point contentOffset,
                                    Scale9Grid* out, const Scale9Grid* inherited) {
    if (!takesPartInGridAround(object)) inherited = nullptr;
    if (!object.ext->scale9Grid.isEmpty()) {
        Scale9Grid own;
        Matrix whole = object.matrix;
        own.toDevice = toDevice;
        // Only the position is taken from the object's matrix. Its stretch is already in the
        // regions and would be applied twice if toDevice had it too.
        whole.concat(own.toDevice, &whole);
        own.toDevice.tx = whole.tx;
        own.toDevice.ty = whole.ty;
        own.toDevice.restX = whole.restX;
        own.toDevice.restY = whole.restY;
        Matrix unstretched;
        // In space the regions stretch by gridScale, and the inverse takes this out again: the
        // borders change in proportion, but the outer size does not.
        if (object.has3DTransform() && stretchOf(object).invert(&unstretched))
            unstretched.concat(own.toDevice, &own.toDevice);
        own.toDevice.tx -= contentOffset.x;
        own.toDevice.ty -= contentOffset.y;
        own.toGridObject.setIdentity(object.player().version8RulesApply());
        // Built in a local, so that a failure leaves `out` untouched and the inherited grid can
        // still be used. If there is none either, null means plain drawing.
        if (build(&own, object, object.ext->scale9Grid, unscaledBounds(object))) {
            *out = own;
            return out;
        }
    }
    if (!inherited) return nullptr;
    *out = *inherited;
    Matrix own = object.matrix;
    // The shape's own matrix comes first and leads into the grid owner's coordinates, where the
    // regions apply.
    own.concat(out->toGridObject, &out->toGridObject);
    return out;
}

bool scale9GridInside(DisplayObject& owner, const Matrix& toDevice, Scale9Grid* out) {
    if (owner.ext->scale9Grid.isEmpty()) return false;
    Matrix toAround, next = toDevice;
    // toDevice includes the owner's stretch here, unlike in prepareScale9Grid. The inverse takes
    // it out, as the regions bring it in.
    if (!stretchOf(owner).invert(&toAround) ||
        !build(out, owner, owner.ext->scale9Grid, unscaledBounds(owner)))
        return false;
    toAround.concat(next, &out->toDevice);
    out->toGridObject.setIdentity(owner.player().version8RulesApply());
    return true;
}

bool takeNewStretch(DisplayObject& owner) {
    const Rect& grid = owner.ext->scale9Grid;
    if (grid.isEmpty()) return false;
    const Rect content = unscaledBounds(owner), old = owner.ext->drawnInGrid;
    if (content == old) return false;
    // Noted before the comparison, so the same content is not judged again next time.
    owner.setProperty(&DisplayObjectExtension::drawnInGrid, content);
    Scale9Grid now, before;
    const bool counts = build(&now, owner, grid, content);
    if (counts != build(&before, owner, grid, old)) return true;
    // New bounds alone do not count. With grid 20..80 and content growing from 100 to 120 wide, a
    // scale of 2 changes the middle's factor from 160/60 to 180/60; at a scale of 1 all regions
    // stay as they were.
    return counts && !std::ranges::equal(now.regions, before.regions, [](const Matrix& a, const Matrix& b) {
               return a.nearlyEqualFloat(b, 0);
           });
}

bool stretchInScale9Grid(DisplayObject& object, const Matrix& toDevice, const Rect& part, Rect* out) {
    const bool isInGrid = object.parent && !object.parent->ext->scale9Grid.isEmpty();
    // Masks keep their outlines, whatever is around them.
    if ((!isInGrid && object.ext->scale9Grid.isEmpty()) || object.isInMask()) return false;
    Scale9Grid grid;
    const bool isOwn = scale9GridInside(object, toDevice, &grid);
    if (!isOwn) {
        Matrix toParent, next = toDevice;
        if (!isInGrid || !takesPartInGridAround(object) || !object.matrix.invert(&toParent)) return false;
        // With the object's matrix undone, `next` leads from the parent to the device, as
        // scale9GridInside needs for the parent. The matrix then returns as toGridObject.
        toParent.concat(next, &next);
        if (!scale9GridInside(*object.parent, next, &grid)) return false;
        grid.toGridObject = object.matrix;
    }
    grid.mapRect(part, out);
    // Covered siblings are drawn without the grid, but an empty mask covers nothing. This cannot
    // tell which will happen, so it answers a rectangle that holds both places.
    if (isOwn || !isMaskedByTimeline(object)) return true;
    Rect plain;
    toDevice.transformRect(part, &plain);
    out->unionWith(plain, out);
    return true;
}
