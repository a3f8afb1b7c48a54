/*
 * Gives scripts access to the matrix, colours and pixel bounds of a clip through an object that
 * holds a handle to it. The working accessors go through clipBehind, which resolves the handle
 * anew, so once the clip is gone a getter leaves the result unset and a setter changes nothing.
 * Setters take a Looks of the clip, make the change and pass both to scriptChanged. Clips hand out
 * such an object with getTransform, and setTransform copies matrix and colours from one clip to
 * another.
 */
#include "display/display_object.h"
#include "player/core/player.h"
#include "player/movie/timeline.h"
#include "text/classic/bound_variables.h"
#include "vm1/builtins/clip/clip_looks.h"
#include "vm1/builtins/clip/color_transform.h"
#include "vm1/builtins/geometry_objects.h"
#include "vm1/ork1_machine.h"

// Transform: a view of a clip's matrix, colours and bounds. It names the clip and keeps no copy; the accessor
// "transform" of clips hands it out.
namespace {

void construct(Ork1NativeCall& call) {
    Timeline* clip = call.construct && call.argumentCount == 1 && call.arguments[0].isClip()
                         ? call.machine().clipOf(call.arguments[0])
                         : nullptr;
    Ork1Object* const object = clip && clip->displayObject ? call.constructed() : nullptr;
    // An argument that is no clip, or a count other than one, turns `this` into undefined. With
    // one clip argument that cannot be used, or a call without `new`, `this` stays as it was.
    if (!object) {
        if (!call.argument(0).isClip() || call.argumentCount != 1) call.thisValue = Ork1Atom::undefined();
        return;
    }
    // The handle may outlive the clip and then resolves to null. kind vouches for the handle's
    // type in clipBehind, which casts without a check, so both are set together.
    object->ensureExtension().nativeObject = clip->scriptObject->clipHandle();
    object->kind = kTransformObject;
}

// Null: the object is none, or its clip is gone.
DisplayObject* clipBehind(Ork1Atom value) {
    Ork1Object* object = value.isObject() ? value.plain().object() : nullptr;
    if (!object || object->kind != kTransformObject) return nullptr;
    auto* handle = static_cast<ClipHandle*>(object->behind().nativeObject.get());
    Ork1Object* clip = handle ? handle->resolve() : nullptr;
    Timeline* timeline = clip ? clip->getDisplayObject() : nullptr;
    return timeline ? timeline->displayObject.get() : nullptr;
}

void getMatrix(Ork1NativeCall& call) {
    if (const DisplayObject* clip = clipBehind(call.thisValue)) call.result = newMatrix(call, clip->matrix);
}

// Movies before version 9, too, go on from there with _xscale and its like.
void place(DisplayObject& clip, const Matrix& matrix) {
    clip.setMatrix(matrix);
    if (clip.movieVersion() <= 8) clip.decomposeMatrix();
}

void setMatrix(Ork1NativeCall& call) {
    Matrix matrix;
    if (!call.argumentCount || !readMatrixObject(call.machine(), call.arguments[0], &matrix)) return;
    // Looked up after the matrix has been read, so a clip that went away in the meantime is
    // noticed.
    DisplayObject* const clip = clipBehind(call.thisValue);
    if (!clip) return;
    // Has to be taken before the change: afterwards the old state is lost, and scriptChanged wants
    // it.
    const Looks before(*clip);
    place(*clip, matrix);
    scriptChanged(*clip, before);
}

void getConcatenatedMatrix(Ork1NativeCall& call) {
    DisplayObject* const clip = clipBehind(call.thisValue);
    if (!clip) return;
    Matrix matrix;
    clip->concatenatedMatrix(&matrix, false);
    call.result = newMatrix(call, matrix);
}

void getColorTransform(Ork1NativeCall& call) {
    const DisplayObject* clip = clipBehind(call.thisValue);
    if (clip) call.result = newColorTransform(call, clip->ext->colorTransform);
}

void setColorTransform(Ork1NativeCall& call) {
    DisplayObject* const clip = clipBehind(call.thisValue);
    ColorTransform transform;
    if (!clip || !readColorTransform(call.argument(0), &transform)) return;
    const Looks before(*clip);
    clip->setColorTransform(transform);
    scriptChanged(*clip, before);
}

void getConcatenatedColorTransform(Ork1NativeCall& call) {
    DisplayObject* const clip = clipBehind(call.thisValue);
    if (!clip) return;
    ColorTransform transform;
    clip->concatenatedColorTransform(&transform);
    call.result = newColorTransform(call, transform);
}

void getPixelBounds(Ork1NativeCall& call) {
    // Fields that size themselves are brought up to date first, or the bounds would be those of
    // their old size.
    if (DisplayObject* const clip = clipBehind(call.thisValue)) updateSelfSizingFields(*clip);
    DisplayObject* const clip = clipBehind(call.thisValue);  // scripts may have run
    if (!clip) return;
    Rect bounds;
    clip->pixelBounds(&bounds);
    // The rectangle takes a width and a height, not the far edges: edges at 10 and 30 become x 10
    // and width 20.
    call.result = newRectangle(call, bounds.xmin, bounds.ymin, bounds.width(), bounds.height());
}

// Fills the setter's place for the concatenated matrix, the concatenated colours and the pixel
// bounds, so assigning to them has no effect.
void readOnly(Ork1NativeCall&) {}

// --- The clip's accessor

void getTransform(Ork1NativeCall& call) {
    if (!call.thisClip()) return;
    Ork1Object* const constructor = findClass(call, "zindo.geom.Transform");
    // The clip is the single argument that construct asks for. Each read builds a new object, so
    // two reads give two views of one clip.
    if (constructor) call.result = call.machine().construct(constructor, &call.thisValue, 1);
}

void setTransform(Ork1NativeCall& call) {
    const DisplayObject* from = clipBehind(call.argument(0));
    DisplayObject* const clip = call.thisClip();
    // The value must be a Transform whose clip still exists, or nothing changes. That clip's own
    // matrix and colours are copied, not the concatenated ones, and one scriptChanged covers both.
    if (!from || !clip) return;
    const Looks before(*clip);
    place(*clip, from->matrix);
    clip->setColorTransform(from->ext->colorTransform);
    scriptChanged(*clip, before);
}

constexpr Ork1NativeMethod kMethods[] = {
    {0, construct},  {101, getMatrix},         {102, setMatrix},         {103, getConcatenatedMatrix},
    {104, readOnly}, {105, getColorTransform}, {106, setColorTransform}, {107, getConcatenatedColorTransform},
    {108, readOnly}, {109, getPixelBounds},    {110, readOnly},
};
constexpr Ork1NativeMethod kClipMethods[] = {{419, getTransform}, {420, setTransform}};

}  // namespace

const Ork1NativeClass transformClass{1106, kMethods};
const Ork1NativeClass clipTransformClass{900, kClipMethods};
