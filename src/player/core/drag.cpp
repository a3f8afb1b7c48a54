/*
 * Moves the clip that a script lets the mouse drag, and tells it what it is held over. startDrag()
 * fills input.drag, updateDrag() then moves the clip step by step, and stopDrag() clears the
 * state. Each step works in the coordinates of the clip's parent, applies the limits and remembers
 * in lastMouse where the next one starts. Where perspective is involved, dragInSpace() takes the
 * place of the flat matrices. After a step updateDropTarget() looks anew at what lies below.
 */
#include <algorithm>

#include "display/bitmap_cache.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/looks.h"
#include "display/stage_space.h"
#include "display/window_pixels.h"
#include "foundation/geometry/matrix.h"
#include "player/calls/ork1.h"
#include "player/core/devices.h"
#include "player/core/input.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "vm1/object/ork1_object.h"

// Empty limits stand for none at all; startDrag() sets them so when the script gives no rectangle.
static Point constrained(Point position, const Rect& limits) {
    if (limits.isEmpty()) return position;
    auto clamp = [](int32_t v, int32_t low, int32_t high) { return v < low ? low : std::min(v, high); };
    return {clamp(position.x, limits.xmin, limits.xmax), clamp(position.y, limits.ymin, limits.ymax)};
}

// The object, or one around it, is seen in perspective: it follows the mouse in its parent's plane.
static void dragInSpace(Player& player, DisplayObject& object, Point mouse, bool byCentre) {
    const auto inParent = [&](Point window) {
        Point point = player.stagePoint({window.x / kTwipsPerPixel, window.y / kTwipsPerPixel});
        if (object.parent) stageToLocal(*object.parent, &point);
        return point;
    };
    const auto inWindow = [&](Point point) {
        if (object.parent) localToStage(*object.parent, &point);
        Matrix toPixels;
        player.displayList.pixelMatrix(&toPixels);
        toPixels.transformPoint(point, &point);
        // The matrix leads to pixels of the picture, of which a window pixel has `density` in each
        // direction. At density 2, x = 301 is 6020 / 2 = 3010 twips; dividing last keeps the half
        // pixel.
        const int32_t density = pictureDensity(player);
        return Point{wholePixelsToTwips(point.x) / density, wholePixelsToTwips(point.y) / density};
    };
    // An object with a place of its own in space keeps its position there; one that is only inside
    // something seen in perspective still has it in its matrix.
    PlaceInSpace* place = object.has3DTransform() ? object.ext->bitmapCache->place.get() : nullptr;
    const Point old = place ? place->position() : Point{object.matrix.tx, object.matrix.ty};
    const Point pointer = inParent(mouse);
    Point wanted = pointer;
    if (!byCentre) {
        // Both points are mapped whole before they are subtracted, because in perspective the same
        // way in the window is not the same distance everywhere in the plane.
        const Point before = inParent(player.input.drag.lastMouse);
        wanted = {old.x + pointer.x - before.x, old.y + pointer.y - before.y};
    }
    const Point position = constrained(wanted, player.input.drag.constraint);
    // Held back by the limits, the clip must not lose the spot where it was grabbed. With the
    // pointer at 500, 700 wanted and 600 allowed, the mouse is remembered as if at 400.
    if (position != wanted)
        mouse = inWindow({pointer.x + position.x - wanted.x, pointer.y + position.y - wanted.y});
    player.input.drag.lastMouse = mouse;
    if (position == old) return;
    // Has to be made before the position changes, as markChanges() needs the old looks beside the
    // new ones.
    const Looks before(object);
    if (place) {
        place->moveTo(position);
    } else {
        object.matrix.tx = position.x;
        object.matrix.ty = position.y;
    }
    before.markChanges(object);
}

void Player::startDrag(Timeline* clip, bool lockCentre, bool constrain, int32_t left, int32_t top,
                       int32_t right, int32_t bottom) {
    DisplayObject* object = clip ? clip->displayObject : nullptr;
    // Without an object on the stage nothing changes, and a drag that is under way goes on.
    if (!object) return;
    input.drag.object = object;
    // The first step is measured from here, so a clip that is not dragged by its centre does not
    // jump.
    input.drag.lastMouse = devices.mousePosition;
    input.drag.suspended = false;
    input.drag.constraint.setEmpty();
    if (constrain) {
        auto twips = [](int32_t pixels) { return wholePixelsToTwips(pixels); };
        // The limits come in pixels and in the order left, top, right, bottom, but Rect takes both
        // x values first.
        input.drag.constraint = Rect{twips(left), twips(right), twips(top), twips(bottom)};
    }
    object->flags |= DisplayObject::kScriptControlled;
    // stopDrag() leaves this flag on the object, so one from an earlier drag has to go first.
    object->flags &= ~DisplayObject::kDragByCentre;
    if (lockCentre) object->flags |= DisplayObject::kDragByCentre;
}

void Player::stopDrag() {
    // Must come before the reset, which takes away the object that updateDropTarget() works on.
    if (input.drag.object) updateDropTarget();
    input.drag = Input::Drag();
}

void Player::updateDrag(Point mouse) {
    DisplayObject* object = input.drag.object;
    if (!object || input.drag.suspended || !object->timeline || !object->timeline->displayObject) return;
    const bool byCentre = object->hasFlag(DisplayObject::kDragByCentre);
    // A single 3D transform on the object or around it, below the stage's root, is enough to rule
    // out the flat way.
    for (DisplayObject* o = object; o && o != displayList.stageRoot; o = o->parent) {
        if (!o->has3DTransform()) continue;
        dragInSpace(*this, *object, mouse, byCentre);
        return updateDropTarget();
    }

    Matrix toWindow, toParent;
    toWindow.setIdentity(version8RulesApply());
    if (object->parent) object->parent->concatenatedMatrix(&toWindow, false);
    // A parent scaled to nothing has no inverse. The clip then stays, and so does lastMouse, so
    // the next step that can be mapped makes up for the whole way.
    if (!toWindow.invert(&toParent)) return;

    Point position;
    toParent.transformPoint(mouse, &position);
    if (byCentre) {
        // Only needed here: in the other branch the parent's scroll would cancel out between the
        // two points.
        const Point scrolled = scrollOf(object->parent);
        position = {position.x + scrolled.x, position.y + scrolled.y};
    } else {
        Point before;  // mapped by itself: what rounding takes from one step the next one gives back
        toParent.transformPoint(input.drag.lastMouse, &before);
        // In a parent drawn at double size, a mouse that goes from 400 to 460 is mapped to 200 and
        // 230, which takes a clip from 1000 to 1030.
        position = {object->matrix.tx + position.x - before.x, object->matrix.ty + position.y - before.y};
    }
    const Rect& limits = input.drag.constraint;
    if (!limits.isEmpty()) {
        const Point wanted = position;
        position = constrained(wanted, limits);
        // As if the mouse had stopped there: it finds the clip where it left it.
        Point back;
        // A distance, so the matrix applies without its translation. If the limit is 1010 in the
        // example above, the clip is 20 short, which is 40 in the window: the mouse counts as
        // being at 420, and the clip moves back only once it has passed that point.
        toWindow.deltaTransformPoint({position.x - wanted.x, position.y - wanted.y}, &back);
        mouse.x += back.x;
        mouse.y += back.y;
    }
    if (position != Point{object->matrix.tx, object->matrix.ty}) {
        Matrix matrix = object->matrix;
        matrix.tx = position.x;
        matrix.ty = position.y;
        const Looks before(*object);
        object->setMatrix(matrix);
        before.markChanges(*object);
    }
    input.drag.lastMouse = mouse;
    updateDropTarget();
}

// What lies below the dragged clip. Its scripts can move all of that below a mouse that stands still.
void Player::updateDropTarget() {
    DisplayObject* object = input.drag.object;
    if (input.drag.suspended || !object) return;
    const uint32_t visible = object->flags & DisplayObject::kVisible;
    // Hidden for the search, which would otherwise find the dragged clip itself under the mouse.
    // Nothing may return before the flag is put back; a clip that was invisible already stays so.
    object->flags &= ~DisplayObject::kVisible;
    const Movie* const movie = object->contentMovie();
    DisplayObject* below =
        displayList.objectUnderPoint(devices.mousePixels, movie ? movie->securityContext.get() : nullptr);
    object->flags |= visible;

    DisplayObject* clip = below && below->timeline ? below->timeline->displayObject.get() : nullptr;
    // The path is null when nothing is below, when its timeline has no object on the stage, or
    // when the clip has no name.
    const bool named = clip && !clip->name.get().isUndefined();
    object->setDropTargetPath(named ? ork1_calls::dropTargetPath(*object, *below->timeline).release()
                                    : nullptr);
    // Unlike the path, which names a clip, this is the very object that was found.
    object->setDropTargetObject(below ? below->ork2Object() : nullptr);
}
