/*
 * Gives scripts a 4x4 matrix in pixels and, while it is linked to a display object, keeps the two
 * in step. The display object stores its translation in twips, so value() converts on the way in
 * and assign() on the way out. The natives that change a matrix read it through value(), work on a
 * copy and hand that to assign(), which also moves the linked object. A link is held from both
 * sides, the matrix naming its owner and the display object naming the matrix, and it counts only
 * while both agree and the object is in space.
 */
#include "api/geom/matrix3d.h"

#include <numbers>

#include "api/geom/matrix3d.natives.h"
#include "api/geom/values.h"
#include "api/geom/values.natives.h"
#include "api/integration/toplevel.h"
#include "bitmap/cache/cache_3d_state.h"
#include "vm2/classes/arrays/vector.h"

namespace ork2 {

namespace {

// The translation lies in elements 12, 13 and 14 of the flat array, one for each axis.
constexpr int kTranslation = 12, kAxes = 3;

enum class Orientation { kEulerAngles, kAxisAngle, kQuaternion };
// The order of the vectors that decompose() returns and recompose() takes.
enum Part { kTranslationPart, kRotationPart, kScalePart, kPartCount };

// The matrix comes by value, so the caller's stays in pixels. Only the translation has a unit: at
// 20 twips to the pixel, a translation of 10 becomes 200, while the other elements stay as they
// are.
Matrix4 translationToTwips(Matrix4 m) {
    for (int axis = 0; axis < kAxes; ++axis) m.m[kTranslation + axis] *= kTwipsPerPixel;
    return m;
}

void placeInSpace(DisplayObject& object, const Matrix4& pixels) {
    changeInSpace(object, [&](Cache3DState& place) { place.matrix = translationToTwips(pixels); });
}

// Null throws first. The last name is tested by its negation, so an unknown one throws instead of
// falling through to kQuaternion.
Orientation orientationOf(PlayerToplevel& top, String* name) {
    top.checkNullArgument(name, "orientation");
    if (name->equalsLatin1("eulerAngles")) return Orientation::kEulerAngles;
    if (name->equalsLatin1("axisAngle")) return Orientation::kAxisAngle;
    if (!name->equalsLatin1("quaternion")) top.throwArgumentError(ErrorId::kInvalidOrientationStyle, name);
    return Orientation::kQuaternion;
}

// readVector3D goes straight to the object's variables, so null has to be stopped here.
Vector4 vectorArgument(NativeCall& call, const ScriptObject* vector, const char* name) {
    PlayerToplevel::of(call).checkNullArgument(vector, name);
    return readVector3D(vector);
}

// Returns a copy, so a matrix can be its own argument: in m.append(m) both sides are the value
// from before the change.
Matrix4 matrixArgument(NativeCall& call, Matrix3DObject* matrix, const char* name) {
    PlayerToplevel::of(call).checkNullArgument(matrix, name);
    return matrix->value();
}

// The edit works on a copy, and assign() comes last. An edit that throws, as on a null argument,
// therefore leaves both the matrix and its display object as they were.
template <class Edit>
void change(Matrix3DObject* self, Edit edit) {
    Matrix4 m = self->value();
    edit(m);
    self->assign(m);
}

// Tests the same floats that the scaling will use. A factor of 1e-60 is not zero as a double, but
// it is as a float.
void checkScale(NativeCall& call, const Matrix4& m, double x, double y, double z) {
    if (!m.canScale(float(x), float(y), float(z))) call.toplevel().throwArgumentError(ErrorId::kZeroScale);
}

// About no axis nothing turns.
void appendAxisAngle(Matrix4& m, double radians, Vector4 axis) {
    // Only x, y and z make the axis. In recompose() the same vector carries the angle in w, so w
    // must not count in the test below.
    axis.normalize3();
    if (axis.x || axis.y || axis.z) m.axisAngleRotation(radians, axis);
}

// Gives the rotation in the form that appendRotation() takes back: three angles and a zero w, the
// four numbers of a quaternion, or an axis with its angle in w. The axis is found by way of the
// quaternion.
Vector4 describeRotation(const Matrix4& rotation, Orientation orientation) {
    if (orientation == Orientation::kEulerAngles) {
        const Vector4 angles = rotation.eulerFromRotation();
        return {angles.x, angles.y, angles.z, 0};
    }
    const Quaternion quaternion = rotation.toQuaternion();
    if (orientation == Orientation::kQuaternion) return quaternion;
    Vector4 axis;
    double angle = 0;
    quaternionToAxisAngle(quaternion, &axis, &angle);
    return {axis.x, axis.y, axis.z, float(angle)};
}

void appendRotation(Matrix4& m, const Vector4& rotation, Orientation orientation) {
    if (orientation == Orientation::kQuaternion) return m.fromQuaternion(rotation);
    if (orientation == Orientation::kAxisAngle) return appendAxisAngle(m, rotation.w, rotation);
    // The turns go about axis 0, then 1, then 2. Rotations do not commute, so another order would
    // give another result for the same angles.
    int axis = 0;
    for (const float radians : {rotation.x, rotation.y, rotation.z}) m.axisRotation(axis++, radians);
}

// Three numbers of `from` give `count` of `to`, which may be the same vector, and which grows as needed.
template <class Map>
void mapPoints(NativeCall& call, DoubleVectorObject* from, DoubleVectorObject* to, uint32_t count, Map map) {
    PlayerToplevel::of(call).checkNullArgument(from, "from");
    PlayerToplevel::of(call).checkNullArgument(to, "to");
    // An incomplete point at the end is dropped: 7 numbers are 2 points. As `count` is at most 3,
    // the product below is never more than the length of `from` and cannot overflow.
    const uint32_t points = from->length() / kAxes;
    if (to->length() < points * count) to->ensureLength(points * count);
    // Both pointers are taken after the growth above, which may move the numbers, also those of
    // `from` when the two are one vector.
    const double* in = from->elements.view().data();
    double* out = to->elements.numbers().data();
    for (uint32_t i = 0; i < points; ++i, in += kAxes) {
        // The point is read whole before anything is written, and `out` never gets ahead of `in`.
        // With a count of 2, the second point is read from 3 to 5 and written to 2 and 3, so one
        // vector can serve as both.
        const Vector4 point = map(float(in[0]), float(in[1]), float(in[2]));
        out = std::copy_n(std::array{point.x, point.y, point.z}.begin(), count, out);
    }
}

}  // namespace

// The reverse of translationToTwips(). Rounding may keep a round trip from being exact, which
// value() allows for.
Matrix4 translationToPixels(Matrix4 m) {
    for (int axis = 0; axis < kAxes; ++axis) m.m[kTranslation + axis] /= kTwipsPerPixel;
    return m;
}

// --- The link

Matrix3DObject* Matrix3DObject::make(PlayerToplevel& top, const Matrix4& value) {
    auto* made = static_cast<Matrix3DObject*>(top.playerClass(Matrix3DNatives::kClass)->newInstance());
    made->value_ = value;
    return made;
}

Matrix3DObject* Matrix3DObject::linkedTo(DisplayObjectObject& owner) {
    DisplayObject* object = owner.nativeObject;
    // No matrix is made for an object that is flat or has no native object.
    if (!object || !object->has3DTransform()) return nullptr;
    if (!object->ext->matrix3DObject) {
        // Starts with the default value and does not place the object, so reading the link moves
        // nothing. The first value() finds the difference and takes over the object's place.
        Matrix3DObject* made = make(PlayerToplevel::of(&owner), {});
        made->owner_ = &owner;
        object->setMatrix3D(made);
    }
    return static_cast<Matrix3DObject*>(object->ext->matrix3DObject.get());
}

DisplayObject* Matrix3DObject::placedObject() const {
    // Worked out anew at each use. If the owner has lost its native object, taken another matrix
    // or become flat, this matrix stands alone with its own value_.
    DisplayObject* object = owner_ ? owner_->nativeObject.get() : nullptr;
    return object && object->ext->matrix3DObject == this && object->has3DTransform() ? object : nullptr;
}

// What a script has stored reads back exactly, as long as the object has not been moved in another way.
const Matrix4& Matrix3DObject::value() {
    if (const DisplayObject* object = placedObject()) {
        const Matrix4& place = Cache3DState::of(*object).matrix;
        // value_ is converted just as assign() did it, so an equal result means that the object
        // has not moved and value_ can stay unrounded. Converting back each time could change its
        // last digits.
        if (place != translationToTwips(value_)) value_ = translationToPixels(place);
    }
    // This is a reference to the member, which a later assign() changes; whoever edits or keeps
    // the matrix needs a copy.
    return value_;
}

void Matrix3DObject::assign(const Matrix4& newValue) {
    value_ = newValue;
    if (DisplayObject* object = placedObject()) placeInSpace(*object, value_);
}

void Matrix3DObject::link(DisplayObjectObject& owner) {
    // The owner must have a native object; set_matrix3D() makes sure of that before it calls.
    DisplayObject& object = *owner.nativeObject;
    if (placedObject() == &object) return;
    // A matrix serves one object at a time. Once the other object has let go of it or become flat,
    // it can be linked again.
    if (placedObject()) toplevel().throwArgumentError(ErrorId::kMatrix3DShared);
    // Must come before the new link: once the object names this matrix, the former one no longer
    // counts as placed and would miss the last place.
    unlink(object);
    owner_ = &owner;
    object.setMatrix3D(this);
    // value_ and not value(): the link stands by now, so value() could fetch the object's old
    // place over the one to be set.
    placeInSpace(object, value_);
}

void Matrix3DObject::unlink(DisplayObject& object) {
    auto* linked = static_cast<Matrix3DObject*>(object.ext->matrix3DObject.get());
    if (!linked) return;
    // Both sides must still name each other here, or value() would not look at the object.
    linked->value();  // it keeps the last place
    linked->owner_ = nullptr;
    object.setMatrix3D(nullptr);
}

// --- Matrix3D

DoubleVectorObject* Matrix3DNatives::get_rawMatrix(NativeCall& call, Matrix3DObject* self) {
    const Matrix4 m = self->value();
    // A new vector, so a script that edits its numbers must store them back to change the matrix.
    DoubleVectorObject* values = DoubleVectorObject::make(call.toplevel(), std::size(m.m));
    std::ranges::copy(m.m, values->elements.numbers().begin());
    return values;
}

void Matrix3DNatives::setRawMatrix(NativeCall& call, Matrix3DObject* self, DoubleVectorObject* values) {
    PlayerToplevel::of(call).checkNullArgument(values, "rawMatrix");
    Matrix4 m;
    // The length is tested before the copy, which writes as many elements as the vector has.
    if (values->length() != std::size(m.m)) call.toplevel().throwArgumentError(ErrorId::kInvalidParameter);
    std::ranges::transform(values->elements.view(), m.m, [](double value) { return float(value); });
    // Inverts a temporary copy just to learn whether it can be done; `m` stays as given. The throw
    // comes before assign(), so a refused matrix changes nothing.
    if (!Matrix4(m).invert()) call.toplevel().throwArgumentError(ErrorId::kMatrixNotInvertible);
    self->assign(m);
}

double Matrix3DNatives::get_determinant(NativeCall&, Matrix3DObject* self) {
    return self->value().determinant();
}

void Matrix3DNatives::identity(NativeCall&, Matrix3DObject* self) {
    self->assign({});
}

Matrix3DObject* Matrix3DNatives::clone(NativeCall& call, Matrix3DObject* self) {
    // The copy has no owner, so changing it moves no display object.
    return Matrix3DObject::make(PlayerToplevel::of(call), self->value());
}

void Matrix3DNatives::append(NativeCall& call, Matrix3DObject* self, Matrix3DObject* other) {
    change(self, [&](Matrix4& m) { m.append(matrixArgument(call, other, "m")); });
}

void Matrix3DNatives::prepend(NativeCall& call, Matrix3DObject* self, Matrix3DObject* other) {
    change(self, [&](Matrix4& m) { m.prepend(matrixArgument(call, other, "m")); });
}

void Matrix3DNatives::transpose(NativeCall&, Matrix3DObject* self) {
    change(self, [](Matrix4& m) { m.transpose(); });
}

bool Matrix3DNatives::invert(NativeCall&, Matrix3DObject* self) {
    // change() returns nothing, so the outcome leaves the edit through this captured flag.
    bool inverted = false;
    change(self, [&](Matrix4& m) { inverted = m.invert(); });
    return inverted;
}

void Matrix3DNatives::appendTranslation(NativeCall&, Matrix3DObject* self, double x, double y, double z) {
    change(self, [=](Matrix4& m) { m.appendTranslation(float(x), float(y), float(z)); });
}

void Matrix3DNatives::appendScale(NativeCall& call, Matrix3DObject* self, double x, double y, double z) {
    checkScale(call, self->value(), x, y, z);
    change(self, [=](Matrix4& m) { m.appendScale(float(x), float(y), float(z)); });
}

void Matrix3DNatives::prependScale(NativeCall& call, Matrix3DObject* self, double x, double y, double z) {
    checkScale(call, self->value(), x, y, z);
    change(self, [=](Matrix4& m) { m.prependScale(float(x), float(y), float(z)); });
}

void Matrix3DNatives::axisAngleRotation(NativeCall& call, Matrix3DObject* self, double degrees,
                                        ScriptObject* axis) {
    change(self, [&](Matrix4& m) {
        // Degrees here, 90 becoming about 1.5708, whereas recompose() takes its angles in radians.
        appendAxisAngle(m, degrees * std::numbers::pi / 180, vectorArgument(call, axis, "axis"));
    });
}

void Matrix3DNatives::interpolate(NativeCall& call, Matrix3DObject* self, Matrix3DObject* other, double t) {
    change(self, [&](Matrix4& m) { m.interpolate(matrixArgument(call, other, "other"), float(t)); });
}

bool Matrix3DNatives::pointAt(NativeCall& call, Matrix3DObject* self, ScriptObject* target,
                              ScriptObject* up) {
    // Both vectors are read before the change begins, so null throws with the matrix untouched.
    const Vector4 place = vectorArgument(call, target, "target"), upward = vectorArgument(call, up, "up");
    bool turned = false;
    change(self, [&](Matrix4& m) { turned = m.pointAt(place, upward); });
    return turned;
}

ScriptObject* Matrix3DNatives::transformPoint(NativeCall& call, Matrix3DObject* self, ScriptObject* v) {
    const Vector4 point = vectorArgument(call, v, "v");
    return newVector3D(PlayerToplevel::of(call), self->value().transformPoint(point.x, point.y, point.z));
}

void Matrix3DNatives::transformVectors(NativeCall& call, Matrix3DObject* self, DoubleVectorObject* from,
                                       DoubleVectorObject* to) {
    // The lambda holds one copy of the matrix for all points, so value() does not look at the
    // display object for each of them.
    mapPoints(call, from, to, kAxes,
              [m = self->value()](float x, float y, float z) { return m.transformPoint(x, y, z); });
}

ObjectVectorObject* Matrix3DNatives::decompose(NativeCall& call, Matrix3DObject* self,
                                               String* orientationName) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    const Orientation orientation = orientationOf(top, orientationName);
    Vector4 parts[kPartCount];
    Matrix4 rotation;
    // A matrix that cannot be taken apart gives null and no error. A wrong orientation name has
    // thrown by then.
    if (!self->value().decompose(&parts[kTranslationPart], &rotation, &parts[kScalePart])) return nullptr;
    parts[kRotationPart] = describeRotation(rotation, orientation);
    // For translation and scale w has no meaning and reads as 0. That of the rotation stays, as it
    // may be the angle or a part of the quaternion.
    parts[kTranslationPart].w = parts[kScalePart].w = 0;
    ObjectVectorObject* result = ObjectVectorObject::make(top, top.playerClass(Vector3DNatives::kClass));
    for (const Vector4& part : parts) result->elements.push(newVector3D(top, part)->atom());
    return result;
}

void Matrix3DNatives::recompose(NativeCall& call, Matrix3DObject* self, ObjectVectorObject* parts,
                                String* orientationName) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(parts, "parts");
    const Orientation orientation = orientationOf(top, orientationName);
    // Further elements are allowed and ignored.
    if (parts->length() < kPartCount) top.throwArgumentError(ErrorId::kInvalidParameter);
    // A null element throws under the name of the whole argument.
    const auto part = [&](Part which) {
        return vectorArgument(call, top.as<ScriptObject>(parts->get(which), Vector3DNatives::kClass),
                              "parts");
    };
    const Vector4 translation = part(kTranslationPart), rotation = part(kRotationPart),
                  scale = part(kScalePart);
    if (scale.x == 0 || scale.y == 0 || scale.z == 0) top.throwArgumentError(ErrorId::kZeroScale);
    // Scale goes first and translation last, so the translation is neither scaled nor turned: with
    // a scale of 2 and a translation of 10, the origin goes to 10, not 20. The tests are done by
    // now, so an error leaves the old matrix in place.
    Matrix4 m;
    m.appendScale(scale.x, scale.y, scale.z);
    appendRotation(m, rotation, orientation);
    m.appendTranslation(translation.x, translation.y, translation.z);
    self->assign(m);
}

// --- Utils3D

ScriptObject* Utils3DNatives::projectPoint(NativeCall& call, AbstractClass*, Matrix3DObject* m,
                                           ScriptObject* v) {
    const Matrix4 matrix = matrixArgument(call, m, "m");
    const Vector4 point = vectorArgument(call, v, "v");
    return newVector3D(PlayerToplevel::of(call), matrix.transformPointDivide(point.x, point.y, point.z));
}

void Utils3DNatives::projectPoints(NativeCall& call, AbstractClass*, Matrix3DObject* m,
                                   DoubleVectorObject* from, DoubleVectorObject* to) {
    const Matrix4 matrix = matrixArgument(call, m, "m");
    // Writes two numbers for each point, dropping z: 9 numbers in `from` give 6 in `to`.
    mapPoints(call, from, to, 2,
              [&](float x, float y, float z) { return matrix.transformPointDivide(x, y, z); });
}

Matrix3DObject* Utils3DNatives::pointAt(NativeCall& call, AbstractClass*, Matrix3DObject* m,
                                        ScriptObject* target, ScriptObject* up, double t) {
    // Both are copies, so `m` and an object linked to it stay as they are.
    Matrix4 result = matrixArgument(call, m, "m"), turned = result;
    const Vector4 place = vectorArgument(call, target, "target"), upward = vectorArgument(call, up, "up");
    // When the turn cannot be made, the result is a plain copy of `m`, whatever `t` is.
    if (turned.pointAt(place, upward)) result.interpolate(turned, float(t));
    return Matrix3DObject::make(PlayerToplevel::of(call), result);
}

}  // namespace ork2
