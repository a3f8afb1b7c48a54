// Points and bounds between an object's space and others, and what it touches.

#include <cmath>

#include "api/display/display_object.natives.h"
#include "api/display/objects.h"
#include "api/geom/values.h"
#include "api/integration/toplevel.h"
#include "bitmap/cache/cache_3d_state.h"
#include "display/display_list.h"
#include "display/hit_test.h"
#include "display/stage_space.h"
#include "player/core/player.h"
#include "player/movie/movie.h"

namespace ork2 {
namespace {

// A null point raises the error here, before the callers look at their native object, so it is
// reported even for an object that has none. A twip is a twentieth of a pixel: x = 1.5 becomes 30.
Point twipsOf(PlayerToplevel& top, ScriptObject* point) {
    top.checkNullArgument(point, "point");
    const PointValue pixels = readPoint(point);
    return {pixelsToTwips(pixels.x), pixelsToTwips(pixels.y)};
}

ScriptObject* pointInPixels(PlayerToplevel& top, Point twips) {
    return newPoint(top, twipsToPixels(twips.x), twipsToPixels(twips.y));
}

// Without a native object the result is null. A target counts only if it has a native object other
// than the object itself; otherwise the bounds are computed in the object's own space. So a null
// target and the object passed as its own target give the same rectangle.
ScriptObject* boundsIn(PlayerToplevel& top, DisplayObject* object, const DisplayObjectObject* target,
                       bool excludeStrokes) {
    if (!object) return nullptr;
    Rect bounds;
    if (DisplayObject* space = target ? target->nativeObject.get() : nullptr; space && space != object) {
        includeBounds(*object, space, excludeStrokes, &bounds, ScrollFrames::kAsDrawn);
    } else {
        object->computeBounds(Matrix(), &bounds, true, excludeStrokes);
    }
    // Empty bounds become a rectangle of zeros, whatever coordinates the empty Rect holds.
    if (bounds.isEmpty()) return newRectangle(top, 0, 0, 0, 0);
    return newRectangle(top, twipsToPixels(bounds.xmin), twipsToPixels(bounds.ymin),
                        twipsToPixels(bounds.width()), twipsToPixels(bounds.height()));
}

}  // namespace

double DisplayObjectNatives::get_mouseX(NativeCall&, DisplayObjectObject* self) {
    return self->nativeObject ? twipsToPixels(mouseIn(*self->nativeObject).x) : 0;
}

double DisplayObjectNatives::get_mouseY(NativeCall&, DisplayObjectObject* self) {
    return self->nativeObject ? twipsToPixels(mouseIn(*self->nativeObject).y) : 0;
}

ScriptObject* DisplayObjectNatives::localToGlobal(NativeCall& call, DisplayObjectObject* self,
                                                  ScriptObject* point) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    Point twips = twipsOf(top, point);
    if (!self->nativeObject) return nullptr;
    // The conversion changes the point in place: twips holds stage coordinates from here on.
    localToStage(*self->nativeObject, &twips);
    return pointInPixels(top, twips);
}

ScriptObject* DisplayObjectNatives::globalToLocal(NativeCall& call, DisplayObjectObject* self,
                                                  ScriptObject* point) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    Point twips = twipsOf(top, point);
    if (!self->nativeObject) return nullptr;
    stageToLocal(*self->nativeObject, &twips);
    return pointInPixels(top, twips);
}

// Asking for the position can change the object: one without a 3D transform is given z = 0 first,
// and this method does not undo that afterwards. If set_z still leaves it without a transform, the
// result is null.
ScriptObject* DisplayObjectNatives::local3DToGlobal(NativeCall& call, DisplayObjectObject* self,
                                                    ScriptObject* position) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(position, "position");
    DisplayObject* object = self->nativeObject;
    if (!object) return nullptr;
    if (!object->has3DTransform()) set_z(call, self, 0);
    if (!object->has3DTransform()) return nullptr;
    const Vector4 pixels = readVector3D(position);
    // Works with FloatPoint instead of Point, and so divides by kTwipsPerPixel itself instead of
    // calling pointInPixels. z is scaled like x and y: a depth of 10 pixels goes in as 200.
    const FloatPoint twips = Cache3DState::of(*object).pointToStage(
        *object, {pixels.x * kTwipsPerPixel, pixels.y * kTwipsPerPixel}, pixels.z * kTwipsPerPixel);
    return newPoint(top, twips.x / kTwipsPerPixel, twips.y / kTwipsPerPixel);
}

ScriptObject* DisplayObjectNatives::globalToLocal3D(NativeCall& call, DisplayObjectObject* self,
                                                    ScriptObject* point) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    Point twips = twipsOf(top, point);
    if (!self->nativeObject) return nullptr;
    // Unlike local3DToGlobal, this does not give the object a 3D transform but throws if it has
    // none.
    if (!self->nativeObject->has3DTransform()) top.throwArgumentError(ErrorId::kInvalidParameter);
    stageToLocal(*self->nativeObject, &twips);
    // The point found lies in the object's own plane, hence z = 0.
    return newVector3D(top, {float(twipsToPixels(twips.x)), float(twipsToPixels(twips.y)), 0, 1});
}

ScriptObject* DisplayObjectNatives::getBounds(NativeCall& call, DisplayObjectObject* self,
                                              DisplayObjectObject* target) {
    return boundsIn(PlayerToplevel::of(call), self->nativeObject, target, false);
}

// Differs from getBounds in the last argument alone: strokes are left out, so an outlined shape
// can measure smaller here.
ScriptObject* DisplayObjectNatives::getRect(NativeCall& call, DisplayObjectObject* self,
                                            DisplayObjectObject* target) {
    return boundsIn(PlayerToplevel::of(call), self->nativeObject, target, true);
}

// Compares the two bounding boxes on the stage, not the shapes: two circles placed diagonally can
// hit without touching.
bool DisplayObjectNatives::hitTestObject(NativeCall& call, DisplayObjectObject* self,
                                         DisplayObjectObject* other) {
    PlayerToplevel::of(call).checkNullArgument(other, "hitTestObject");
    if (!self->nativeObject || !other->nativeObject) return false;
    return boundsOnStage(*self->nativeObject).intersects(boundsOnStage(*other->nativeObject));
}

// The point is one of the first movie's main timeline.
bool DisplayObjectNatives::hitTestPoint(NativeCall& call, DisplayObjectObject* self, double x, double y,
                                        bool shapeFlag) {
    DisplayObject* object = self->nativeObject;
    if (!object) return false;
    Point point{pixelsToTwips(x), pixelsToTwips(y)};
    Player& player = object->player();
    // Both tests below start from stage coordinates, so the main timeline's own transform comes
    // first. If the root movie has no display object, the point is used as it stands.
    if (DisplayObject* main = player.rootMovie->displayObject) localToStage(*main, &point);
    if (!shapeFlag) {
        const Rect bounds = boundsOnStage(*object);
        return !bounds.isEmpty() && bounds.containsPoint(point);
    }
    // The shape test takes the point after stageMatrix. Applying the matrix any earlier would
    // shift the point against boundsOnStage, which the bounds test uses.
    player.displayList.stageMatrix.transformPoint(point, &point);
    SecurityContext& asker = PlayerToplevel::of(call).currentSecurityContext();
    HitTest test(player.displayList, point);
    test.asker = &asker;
    test.ignoreVisibility = true;
    return test.findShape(*object);
}

}  // namespace ork2
