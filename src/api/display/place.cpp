// Position, scale, rotation and size. A flat object shares these with the first machine's clips; one in space
// keeps them in its 4x4 matrix.

#include <cmath>

#include "api/display/display_object.natives.h"
#include "api/display/objects.h"
#include "bitmap/cache/cache_3d_state.h"
#include "display/moving.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "vm2/exec/native.h"

namespace ork2 {
namespace {

// The values index the matrix's translation and the scale and degrees of a pose, so they have to
// stay 0, 1 and 2 in this order.
enum Axis { kXAxis, kYAxis, kZAxis };
constexpr int kTranslation = 12;  // where it begins in a Matrix4
constexpr double kPercent = 100;
constexpr double kLeastScale = 1.175494351e-36;  // keeps the matrix invertible

double orZero(double value) {
    return std::isnan(value) ? 0 : value;
}

// For what flat objects have, too: who has only followed others into space stays a follower.
template <class Change>
void changeWhereItIs(DisplayObject& object, Change change) {
    // putIntoSpace marks the object as moved there by a script, so the mark is saved and put back.
    // The object must be in space already, as both readings of its state need one; the callers see
    // to that.
    const bool byScript = Cache3DState::of(object).byScript;
    changeInSpace(object, change);
    Cache3DState::of(object).byScript = byScript;
}

double position(DisplayObject* object, Axis axis) {
    if (!object) return 0;
    // The matrix holds twips. At 20 to the pixel, 50 in m[12] is an x of 2.5; dividing by a double
    // keeps the fraction.
    if (object->has3DTransform())
        return Cache3DState::of(*object).matrix.m[kTranslation + axis] / double(kTwipsPerPixel);
    if (axis == kZAxis) return 0;
    const Point shown = shownPosition(*object);
    return twipsToPixels(axis == kXAxis ? shown.x : shown.y);
}

void setPosition(DisplayObject* object, Axis axis, double value) {
    if (!object) return;
    // A flat object stays flat when x or y is set. Setting z takes it into space, even with the
    // value 0.
    if (axis != kZAxis && !object->has3DTransform()) return (axis == kXAxis ? setX : setY)(*object, value);
    const auto move = [=](Cache3DState& place) {
        // NaN is stored as 0, since one NaN in the matrix would spread to whatever is computed
        // from it.
        place.matrix.m[kTranslation + axis] = float(orZero(value) * kTwipsPerPixel);
    };
    axis == kZAxis ? changeInSpace(*object, move) : changeWhereItIs(*object, move);
}

double scale(DisplayObject* object, Axis axis) {
    if (!object) return 0;
    if (object->has3DTransform()) return Cache3DState::of(*object).pose().scale[axis];
    if (axis == kZAxis) return 1;
    // A flat object keeps its scale in percent: 50 there is 0.5 for scripts.
    return (axis == kXAxis ? object->xScale : object->yScale) / kPercent;
}

void setScale(DisplayObject* object, Axis axis, double value) {
    if (!object) return;
    if (axis != kZAxis && !object->has3DTransform()) {
        const auto side = axis == kXAxis ? DisplayObject::kXScale : DisplayObject::kYScale;
        return setTransform(*object, side, value * kPercent);
    }
    const auto stretch = [=](Cache3DState& place) {
        Cache3DState::Pose pose = place.pose();
        // A scale of 0 would make the matrix impossible to invert. NaN fails the comparison too
        // and so becomes the least scale, as does a tiny negative value, which loses its sign.
        pose.scale[axis] = std::abs(value) >= kLeastScale ? value : kLeastScale;
        place.setRotationAndScale(pose);
    };
    axis == kZAxis ? changeInSpace(*object, stretch) : changeWhereItIs(*object, stretch);
}

double rotationInSpace(const DisplayObject* object, Axis axis) {
    return object && object->has3DTransform() ? Cache3DState::of(*object).pose().degrees[axis] : 0;
}

// Takes the whole pose and writes it back with one angle changed, so that the scale and the other
// two angles stay. The caller chooses whether the change counts as the script's own move into
// space.
auto turnTo(Axis axis, double value) {
    return [=](Cache3DState& place) {
        Cache3DState::Pose pose = place.pose();
        pose.degrees[axis] = orZero(value);
        place.setRotationAndScale(pose);
    };
}

void setRotationInSpace(DisplayObject* object, Axis axis, double value) {
    // Even a turn about the z axis takes a flat object into space here; set_rotation is the one
    // that leaves it flat.
    if (object) changeInSpace(*object, turnTo(axis, value));
}

DisplayObject::TransformProperty sideAlong(Axis axis) {
    return axis == kXAxis ? DisplayObject::kWidth : DisplayObject::kHeight;
}

double extent(DisplayObject* object, Axis axis) {
    return object ? transformOf(*object, sideAlong(axis)) : 0;
}

void setExtent(DisplayObject* object, Axis axis, double value) {
    if (!object) return;
    if (!object->has3DTransform()) return setTransform(*object, sideAlong(axis), value);
    // An edit text in space gets its size through setTransform, as a flat object does, and its
    // scale in the pose is left alone.
    if (object->character->kind == kEditTextKind)
        return setTransform(*object, sideAlong(axis), orZero(value));

    changeWhereItIs(*object, [=](Cache3DState& place) {
        Cache3DState::Pose pose = place.pose();
        // The size is measured with all scales at 1 but the angles kept, because extent reads the
        // state that this has just changed. The real scale follows from it: 200 unscaled and 50
        // wanted give 0.25.
        place.setRotationAndScale({pose.degrees, {1, 1, 1}});
        const double unscaled = extent(object, axis);
        // An object without any extent cannot be stretched to a size, so it gets 0 and not a
        // division by zero.
        const double size = unscaled ? orZero(value) / unscaled : 0;
        // The sign is that of the old scale, so a mirrored object stays mirrored: -2 becomes -0.25
        // in the example above.
        pose.scale[axis] = pose.scale[axis] < 0 ? -size : size;  // it looks where it has looked
        place.setRotationAndScale(pose);
    });
}

}  // namespace

void changedByScript(DisplayObject& object) {
    object.flags |= DisplayObject::kScriptControlled;
    object.invalidate();
}

// The looks have to be taken before the change is made, since they are compared with what the
// object looks like now.
void changedByScript(DisplayObject& object, const Looks& before) {
    object.flags |= DisplayObject::kScriptControlled;
    before.markChanges(object);
}

Cache3DState* putIntoSpace(DisplayObject& object) {
    if (!object.has3DTransform()) {
        make3D(object);
        takeAlongIntoSpace(object);
    }
    object.flags |= DisplayObject::kScriptControlled;
    // Asked again because make3D can fail. The object then stays flat but is still marked as
    // controlled by the script.
    if (!object.has3DTransform()) return nullptr;
    Cache3DState::of(object).byScript = true;
    return &Cache3DState::of(object);
}

// Makes the getter and setter of one property from a pair of functions and an axis. The functions
// take a null native object themselves: reading gives 0 and setting does nothing.
#define PROPERTY(name, get, set, axis)                                                            \
    double DisplayObjectNatives::get_##name(NativeCall&, DisplayObjectObject* self) {             \
        return get(self->nativeObject, axis);                                                     \
    }                                                                                             \
    void DisplayObjectNatives::set_##name(NativeCall&, DisplayObjectObject* self, double value) { \
        set(self->nativeObject, axis, value);                                                     \
    }
PROPERTY(x, position, setPosition, kXAxis)
PROPERTY(y, position, setPosition, kYAxis)
PROPERTY(z, position, setPosition, kZAxis)
PROPERTY(scaleX, scale, setScale, kXAxis)
PROPERTY(scaleY, scale, setScale, kYAxis)
PROPERTY(scaleZ, scale, setScale, kZAxis)
PROPERTY(rotationX, rotationInSpace, setRotationInSpace, kXAxis)
PROPERTY(rotationY, rotationInSpace, setRotationInSpace, kYAxis)
PROPERTY(rotationZ, rotationInSpace, setRotationInSpace, kZAxis)
PROPERTY(width, extent, setExtent, kXAxis)
PROPERTY(height, extent, setExtent, kYAxis)
#undef PROPERTY

double DisplayObjectNatives::get_rotation(NativeCall&, DisplayObjectObject* self) {
    DisplayObject* object = self->nativeObject;
    // The angle of a flat object comes from its own transform; in space it is the pose's turn
    // about z, the same as rotationZ. Without a native object the second branch gives 0.
    return object && !object->has3DTransform() ? transformOf(*object, DisplayObject::kRotation)
                                               : rotationInSpace(object, kZAxis);
}

void DisplayObjectNatives::set_rotation(NativeCall&, DisplayObjectObject* self, double value) {
    DisplayObject* object = self->nativeObject;
    if (!object) return;
    if (!object->has3DTransform()) return setTransform(*object, DisplayObject::kRotation, value);
    changeWhereItIs(*object, turnTo(kZAxis, value));
}

}  // namespace ork2
