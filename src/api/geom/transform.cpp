/*
 * Lets scripts read and change a display object's place, colour and perspective. A TransformObject
 * holds nothing but its owner: each getter looks at the display object anew and gives null when
 * there is none, and the setters write to it at once. Setting a flat matrix takes the object out
 * of space and ends its link to a Matrix3D. The matrix and colour setters take a Looks before the
 * first change and pass it to changedByScript() after the last. A PerspectiveProjection read from
 * an object shares its settings, so changes through it reach the object directly.
 */
#include "api/geom/transform.h"

#include <cmath>
#include <numbers>

#include "api/display/display_object.natives.h"
#include "api/geom/matrix3d.h"
#include "api/geom/transform.natives.h"
#include "api/geom/values.h"
#include "api/integration/toplevel.h"
#include "bitmap/cache/cache_3d_state.h"
#include "display/display_list.h"
#include "display/stage_space.h"
#include "player/core/player.h"

namespace ork2 {

namespace {

// Serves both to convert between degrees and radians and as the bound that a field of view must
// stay below.
constexpr double kStraightAngle = 180;

// The object lies in its parent's plane from now on, unless something in it is in space, as something around
// it is.
void placeInPlane(DisplayObject& object, const Matrix& matrix) {
    // Asked before anything changes, because the steps below may alter the answer. The link must
    // end while the object is still in space: only then does its Matrix3D pick up the last place.
    const bool wasInSpace = object.has3DTransform();
    if (wasInSpace) Matrix3DObject::unlink(object);
    object.setMatrix(matrix);
    if (wasInSpace) leftSpace(object);
}

// A copy of the settings; null: none of its own.
void setPerspective(DisplayObject& object, const PerspectiveSettings* settings) {
    // Holding the pointer keeps the old settings alive for the comparison after they have been
    // replaced.
    const std::shared_ptr<PerspectiveSettings> before = object.ext->perspective;
    settings ? givePerspective(object, *settings) : object.setPerspective(nullptr);
    const std::shared_ptr<PerspectiveSettings>& now = object.ext->perspective;
    // Two settings are compared by their content, so an equal copy causes no repaint. If one is
    // missing, the pointers differ and the object is repainted; if both are, nothing happens.
    if (before && now ? *before != *now : before != now) object.invalidate();
}

// The stage refuses here what its own setters refuse: all levels lie on it, and the settings panel above
// them.
DisplayObject* changedBy(NativeCall& call, const TransformObject& transform) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    // May be null, which is no error: the setters then return without doing anything.
    DisplayObject* const object = transform.displayObject();
    if (object && object == top.player().displayList.stageRoot)
        top.throwIllegalOperationError(ErrorId::kStageLacksMember);
    return object;
}

}  // namespace

// --- DisplayObject

TransformObject* DisplayObjectNatives::get_transform(NativeCall& call, DisplayObjectObject* self) {
    // A new one at each read. It names the owner and copies nothing, so two of them act on the
    // same display object.
    auto* transform = static_cast<TransformObject*>(
        PlayerToplevel::of(call).playerClass(TransformNatives::kClass)->newInstance());
    transform->owner = self;
    return transform;
}

void DisplayObjectNatives::set_transform(NativeCall& call, DisplayObjectObject* self,
                                         TransformObject* value) {
    PlayerToplevel::of(call).checkNullArgument(value, "transform");
    DisplayObject* object = self->nativeObject;
    // The model is the object behind the given transform. What it has now is copied, and later
    // changes to it do not carry over.
    const DisplayObject* model = value->displayObject();
    if (!object || !model) return;
    const Looks before(*object);
    if (model->has3DTransform()) {
        // Both places are in twips, so the matrix goes across without conversion. A Matrix3D
        // linked to the object notices the move at its next value().
        changeInSpace(*object, [&](Cache3DState& place) { place.matrix = Cache3DState::of(*model).matrix; });
    } else {
        placeInPlane(*object, model->matrix);
        // A model without settings of its own leaves those of the object alone.
        if (model->ext->perspective) setPerspective(*object, model->ext->perspective.get());
    }
    // The model may be the object itself, so a copy is passed and not its own field.
    object->setColorTransform(ColorTransform(model->ext->colorTransform));
    changedByScript(*object, before);
}

// --- Transform

void TransformNatives::constructor(NativeCall& call, TransformObject* self, DisplayObjectObject* object) {
    PlayerToplevel::of(call).checkNullArgument(object, "object");
    self->owner = object;
}

ScriptObject* TransformNatives::get_matrix(NativeCall& call, TransformObject* self) {
    const DisplayObject* object = self->displayObject();
    // A new Matrix with the translation in pixels; editing it does nothing until it is set again.
    return object ? newMatrix(PlayerToplevel::of(call), object->matrix) : nullptr;
}

void TransformNatives::set_matrix(NativeCall& call, TransformObject* self, ScriptObject* value) {
    // Tested first, so null throws even when the display object is gone.
    PlayerToplevel::of(call).checkNullArgument(value, "matrix");
    DisplayObject* object = changedBy(call, *self);
    if (!object) return;
    const Looks before(*object);
    placeInPlane(*object, readMatrix(value));
    changedByScript(*object, before);
}

ScriptObject* TransformNatives::get_colorTransform(NativeCall& call, TransformObject* self) {
    // Like the matrix, a new object that has to be set again to take effect.
    const DisplayObject* object = self->displayObject();
    return object ? newColorTransform(PlayerToplevel::of(call), object->ext->colorTransform) : nullptr;
}

void TransformNatives::set_colorTransform(NativeCall& call, TransformObject* self, ScriptObject* value) {
    PlayerToplevel::of(call).checkNullArgument(value, "colorTransform");
    DisplayObject* object = changedBy(call, *self);
    if (!object) return;
    const Looks before(*object);
    object->setColorTransform(readColorTransform(value));
    changedByScript(*object, before);
}

ScriptObject* TransformNatives::get_concatenatedMatrix(NativeCall& call, TransformObject* self) {
    if (!self->displayObject()) return nullptr;
    Matrix matrix = flatMatrixToStage(*self->displayObject());  // off the stage the window does not scale it
    // On the stage this replaces the matrix from above. The owner cannot be null here, since
    // displayObject() was reached through it.
    if (self->owner->isOnStage()) self->displayObject()->concatenatedMatrix(&matrix, false);
    return newMatrix(PlayerToplevel::of(call), matrix);
}

ScriptObject* TransformNatives::get_concatenatedColorTransform(NativeCall& call, TransformObject* self) {
    if (!self->displayObject()) return nullptr;
    ColorTransform transform;
    self->displayObject()->concatenatedColorTransform(&transform);
    return newColorTransform(PlayerToplevel::of(call), transform);
}

ScriptObject* TransformNatives::get_pixelBounds(NativeCall& call, TransformObject* self) {
    if (!self->displayObject()) return nullptr;
    Rect bounds;
    if (self->owner->isOnStage()) {
        // Already whole pixels. Off the stage the box comes in twips and is rounded below; when it
        // is empty, `bounds` stays as constructed.
        self->displayObject()->pixelBounds(&bounds);
    } else if (const Rect twips = boundsOnStage(*self->displayObject()); !twips.isEmpty()) {
        // Rounds outward, so that the pixels cover the whole box: the lower edges go down, and the
        // upper ones go up by negating twice. At 20 twips to the pixel, 25 to 45 is 1.25 to 2.25
        // and becomes 1 to 3. Rect takes both x edges before the y edges.
        const auto down = [](int32_t edge) { return int32_t(std::floor(twipsToPixels(edge))); };
        bounds = {down(twips.xmin), -down(-twips.xmax), down(twips.ymin), -down(-twips.ymax)};
    }
    return newRectangle(PlayerToplevel::of(call), bounds);
}

Matrix3DObject* TransformNatives::get_matrix3D(NativeCall&, TransformObject* self) {
    // Unlike the other getters this gives the same object each time, as long as the link lasts,
    // and changes to it move the display object.
    return self->owner ? Matrix3DObject::linkedTo(*self->owner) : nullptr;
}

void TransformNatives::set_matrix3D(NativeCall& call, TransformObject* self, Matrix3DObject* value) {
    DisplayObject* const object = changedBy(call, *self);
    if (!object) return;
    if (!value) return Matrix3DObject::unlink(*object);
    // Throws when the matrix still places another object.
    value->link(*self->owner);
}

Matrix3DObject* TransformNatives::get_concatenatedMatrix3D(NativeCall& call, TransformObject* self) {
    const DisplayObject* object = self->displayObject();
    if (!object) return nullptr;
    // Belongs to no object: changing it moves nothing.
    return Matrix3DObject::make(PlayerToplevel::of(call), translationToPixels(concatenatedMatrix3D(*object)));
}

PerspectiveProjectionObject* TransformNatives::get_perspective(NativeCall& call, TransformObject* self) {
    DisplayObject* object = self->displayObject();
    // The search may end at another object whose settings apply here. Only settings of the
    // object's own are given out.
    if (!object || findPerspectiveProjection(*object) != object) return nullptr;
    auto* view =
        PlayerToplevel::of(call).make<PerspectiveProjectionObject>(PerspectiveProjectionNatives::kClass);
    // Shared, not copied: the setters of the view change the object's settings in place, and the
    // owner tells changedFrom() what to repaint.
    view->settings = object->ext->perspective;
    view->owner = self->owner;
    return view;
}

void TransformNatives::set_perspective(NativeCall&, TransformObject* self,
                                       PerspectiveProjectionObject* value) {
    DisplayObject* object = self->displayObject();
    if (!object) return;
    // The object gets a copy, so a projection made by a script stays separate and can be given to
    // several objects. Null takes the object's own settings away.
    setPerspective(*object, value ? value->settings.get() : nullptr);
    // Set even when the settings are equal and nothing is repainted, as in changedFrom().
    object->flags |= DisplayObject::kScriptControlled;
}

// --- PerspectiveProjection

void PerspectiveProjectionObject::changedFrom(const PerspectiveSettings& before) {
    // Called after the settings have changed, with a copy from before. A projection that a script
    // has made has no owner, and nothing needs repainting.
    DisplayObject* const object = owner ? owner->nativeObject.get() : nullptr;
    if (!object) return;
    object->flags |= DisplayObject::kScriptControlled;
    if (*settings != before) object->invalidate();
}

double PerspectiveProjectionNatives::get_fieldOfView(NativeCall&, PerspectiveProjectionObject* self) {
    return self->settings->fieldOfView() * kStraightAngle / std::numbers::pi;
}

void PerspectiveProjectionNatives::set_fieldOfView(NativeCall& call, PerspectiveProjectionObject* self,
                                                   double degrees) {
    // Written as a negation so that NaN is refused too. Both ends are excluded: 0 and 180 throw.
    if (!(degrees > 0 && degrees < kStraightAngle))
        call.toplevel().throwArgumentError(ErrorId::kFieldOfViewRange);
    // A copy of the values, not of the pointer, since the next line changes the shared settings in
    // place.
    const PerspectiveSettings before = *self->settings;
    self->settings->setFieldOfView(degrees * std::numbers::pi / kStraightAngle);
    self->changedFrom(before);
}

double PerspectiveProjectionNatives::get_focalLength(NativeCall&, PerspectiveProjectionObject* self) {
    return self->settings->focalLength();
}

void PerspectiveProjectionNatives::set_focalLength(NativeCall& call, PerspectiveProjectionObject* self,
                                                   double pixels) {
    // NaN fails the first test; infinity passes it and needs the second.
    if (!(pixels > 0) || std::isinf(pixels))
        call.toplevel().throwArgumentError(ErrorId::kInvalidFocalLength, pixels);
    const PerspectiveSettings before = *self->settings;
    self->settings->setFocalLength(pixels);
    self->changedFrom(before);
}

ScriptObject* PerspectiveProjectionNatives::get_projectionCenter(NativeCall& call,
                                                                 PerspectiveProjectionObject* self) {
    // A new Point, so moving it does not move the centre; it has to be set again.
    return newPoint(PlayerToplevel::of(call), self->settings->center.x, self->settings->center.y);
}

void PerspectiveProjectionNatives::set_projectionCenter(NativeCall& call, PerspectiveProjectionObject* self,
                                                        ScriptObject* value) {
    PlayerToplevel::of(call).checkNullArgument(value, "projectionCenter");
    const auto [x, y] = readPoint(value);
    const PerspectiveSettings before = *self->settings;
    // Kept as floats, so the numbers read back may differ slightly from those set.
    self->settings->center = {float(x), float(y)};
    self->changedFrom(before);
}

}  // namespace ork2
