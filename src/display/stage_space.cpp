/*
 * Maps points, bounds and the mouse between an object's own space and that of the stage or of an
 * object around it. A plain chain of matrices is not enough: scroll rectangles shift content
 * without showing in a matrix, and at an object in space the chain has to stop and a projection
 * takes over. `FlatWay` gathers the flat part of the chain and keeps the object in space that
 * ended it. Towards the stage, a point loses its object's scroll, then passes the matrix, then the
 * projection; the way back undoes these in reverse.
 */
#include "display/stage_space.h"

#include "display/bitmap_cache.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "foundation/numbers.h"
#include "player/core/devices.h"
#include "player/core/player.h"

// Content shows at its own place less the scroll: with scrollX 200, a point at x 500 appears at
// 300 in the frame. So it is subtracted on the way out of an object and added on the way in.
Point scrollOf(const DisplayObject* object) {
    const BitmapCache* const cache = object ? object->ext->bitmapCache : nullptr;
    if (!cache || !(cache->state.uses & BitmapCache::kScrollRect)) return {};
    return {cache->state.scrollX, cache->state.scrollY};
}

namespace {

// The flat part of the way from an object to the stage, or to an object around it. It ends there, or at the
// nearest object in space.
struct FlatWay {
    // `around` itself is not taken into the chain, so the matrix ends in its frame, with its
    // scroll already off. A null object leaves the identity and no plane, which boundsOnStage()
    // needs for an object without a parent.
    FlatWay(const Player& player, DisplayObject* object, const DisplayObject* around = nullptr) {
        matrix.setIdentity(player.version8RulesApply());
        for (; object && object != around && object != player.displayList.stageRoot;
             object = object->parent) {
            // Tested before the object's own matrix is added: the flat matrix must end within the
            // plane, since the projection takes over from there.
            if (object->has3DTransform()) {
                plane = object;
                break;
            }
            // The parent's scroll goes into a copy, so the child keeps its matrix: a tx of 500
            // under a scrollX of 200 counts as 300 here.
            Matrix next = object->matrix;
            const Point scrolled = scrollOf(object->parent);
            next.tx -= scrolled.x;
            next.ty -= scrolled.y;
            matrix.concat(next, &matrix);
        }
    }
    // Only for a way that has a `plane`.
    const PlaceInSpace& place() const { return *plane->ext->bitmapCache->place; }

    Matrix matrix;
    DisplayObject* plane = nullptr;
};

// Whether something in the object may stand out of the object's plane and still be seen.
bool reachesOutOfPlane(const DisplayObject& object, ScrollFrames frames) {
    if (!object.has3DTransform() || scrollFrameOf(object, frames)) return false;
    const DisplayObject* child = object.firstChild;
    while (child && !child->has3DTransform()) child = child->nextSibling;
    return child;
}

FloatPoint exact(Point point) {
    return {float(point.x), float(point.y)};
}

Point rounded(FloatPoint point) {
    return {roundToInt(point.x), roundToInt(point.y)};
}

Point sum(Point a, Point b) {
    return {a.x + b.x, a.y + b.y};
}

Point difference(Point a, Point b) {
    return {a.x - b.x, a.y - b.y};
}

// The place in the frame that a scroll rectangle shows its content in; else the same as localToStage().
void frameToStage(DisplayObject& object, Point* point) {
    FlatWay way(object.player(), &object);
    way.matrix.transformPoint(*point, point);
    if (way.plane) *point = rounded(way.place().pointToStage(*way.plane, exact(*point), 0));
}

}  // namespace

void localToStage(DisplayObject& object, Point* point) {
    *point = difference(*point, scrollOf(&object));
    frameToStage(object, point);
}

void stageToLocal(DisplayObject& object, Point* point) {
    FlatWay way(object.player(), &object);
    // The projection is undone first, as it came last on the way out. Its result is rounded to
    // whole units before the matrix is inverted, so a trip there and back need not give exactly
    // the same point.
    if (way.plane) *point = rounded(way.place().pointFromStage(*way.plane, exact(*point)));
    Matrix toLocal;
    if (way.matrix.invert(&toLocal)) toLocal.transformPoint(*point, point);
    *point = sum(*point, scrollOf(&object));
}

void localToSpaceAround(DisplayObject& object, DisplayObject& around, Point* point) {
    const FlatWay way(object.player(), &object, &around);
    // No flat matrix joins the two across an object in space, so the point goes out to the stage
    // and back in. If only `around` or something above it is in space, both lie in one plane and
    // the matrix is enough.
    if (way.plane) {
        localToStage(object, point);
        return stageToLocal(around, point);
    }
    way.matrix.transformPoint(difference(*point, scrollOf(&object)), point);
    *point = sum(*point, scrollOf(&around));
}

void spaceAroundToLocal(DisplayObject& object, DisplayObject& around, Point* point) {
    const FlatWay way(object.player(), &object, &around);
    // If the matrix has no inverse, the point stays as it came in, without any scroll applied.
    Matrix toLocal;
    if (way.plane) {
        localToStage(around, point);
        stageToLocal(object, point);
    } else if (way.matrix.invert(&toLocal)) {
        toLocal.transformPoint(difference(*point, scrollOf(&around)), point);
        *point = sum(*point, scrollOf(&object));
    }
}

void includeBounds(DisplayObject& object, DisplayObject* space, bool excludeStrokes, Rect* out,
                   ScrollFrames frames) {
    // Ends the descent when the stack runs out; what has been added so far stays in `out`.
    if (object.player().stackExhausted()) return;
    // In parts, the object adds only its own content and the loop below lets each child add itself
    // through its own projection. Otherwise one rectangle stands for the whole object and the
    // children are not visited.
    const bool inParts =
        frames == ScrollFrames::kNow ? !scrollFrameOf(object, frames) : reachesOutOfPlane(object, frames);
    Rect own;
    if (inParts) {
        object.contentBounds(!excludeStrokes, &own);
    } else {
        object.computeBounds(Matrix(), &own, true, excludeStrokes, frames);
    }
    // Rotation or perspective can turn the rectangle into another shape, so each corner is mapped
    // by itself and `out` grows to hold all four. An empty rectangle adds nothing.
    for (int i = 0; i < 4 && !own.isEmpty(); ++i) {
        Point corner = own.getCorner(i);
        frameToStage(object, &corner);
        if (space) stageToLocal(*space, &corner);
        out->includePoint(corner);
    }
    for (DisplayObject* child = object.firstChild; child && inParts; child = child->nextSibling)
        includeBounds(*child, space, excludeStrokes, out, frames);
}

Rect boundsOnStage(DisplayObject& object) {
    Rect bounds;
    if (FlatWay around(object.player(), object.parent); !around.plane && !object.has3DTransform()) {
        // The matrix handed over starts at the parent: its scroll comes off first, then the
        // parent's way to the stage follows. The object's own matrix is not in it.
        const Point scrolled = scrollOf(object.parent);
        Matrix toStage;
        toStage.tx = -scrolled.x;
        toStage.ty = -scrolled.y;
        toStage.concat(around.matrix, &toStage);
        object.computeBounds(toStage, &bounds, false, false, ScrollFrames::kNow);
        return bounds;
    }
    includeBounds(object, nullptr, false, &bounds, ScrollFrames::kNow);
    return bounds;
}

Matrix flatMatrixToStage(DisplayObject& object) {
    return FlatWay(object.player(), &object).matrix;
}

Matrix matrixFromAfar(const DisplayObject& object) {
    if (!object.has3DTransform()) return object.matrix;
    // The matrix is stored by columns. Leaving out z and perspective keeps the x axis in m[0] and
    // m[1], the y axis in m[4] and m[5], and the offset in m[12] and m[13].
    const float* m = object.ext->bitmapCache->place->matrix.m;
    Matrix flat;
    flat.set(m[0], m[1], m[4], m[5], m[12], m[13], true);
    return flat;
}

Point mouseIn(DisplayObject& object) {
    const Player& player = object.player();
    Point point;
    // With a plane on the way, the mouse must pass through the stage, where the projection can be
    // undone. Otherwise a single inverse leads from the window to the object.
    if (FlatWay(player, &object).plane) {
        point = player.stagePoint(player.devices.mousePixels);
        stageToLocal(object, &point);
        return point;
    }
    Matrix toWindow, toObject;
    object.concatenatedMatrix(&toWindow, false);
    if (toWindow.invert(&toObject)) toObject.transformPoint(player.devices.mousePosition, &point);
    return sum(point, scrollOf(&object));
}
