/*
 * Turns script objects for points, rectangles, matrices, colours and vectors into native records
 * and back. read() and make() copy whole records of doubles between native memory and the object's
 * slots, and the functions after them convert units and number types. The copying knows no names:
 * the first double goes with the first slot and so on, so each record must list its fields in the
 * order of the script class.
 */
#include "api/geom/values.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

#include "api/geom/values.natives.h"
#include "api/integration/toplevel.h"

namespace ork2 {

namespace {

// A Value is nothing but doubles, in the order in which its class declares its variables.
template <class Value>
using Numbers = std::array<double, sizeof(Value) / sizeof(double)>;

// The slot's offset counts in bytes from the start of the object, so the result points into the
// object itself.
void* slotOf(const ScriptObject* object, size_t index) {
    return fromWord(toWord(object) + object->traits()->slots()[index].offset);
}

// The size of the record decides how many slots are read: a RectangleValue of 32 bytes takes the
// first four. Each of them must hold a plain double.
template <class Value>
Value read(const ScriptObject* object) {
    Numbers<Value> numbers;
    for (size_t i = 0; i < numbers.size(); ++i) std::memcpy(&numbers[i], slotOf(object, i), sizeof(double));
    return std::bit_cast<Value>(numbers);
}

// The reverse of read(). `type` and `value` must belong together, as nothing here compares them.
template <class Value>
ScriptObject* make(PlayerToplevel& top, ApiClass type, const Value& value) {
    ScriptObject* object = top.playerClass(type)->newInstance();
    const auto numbers = std::bit_cast<Numbers<Value>>(value);
    for (size_t i = 0; i < numbers.size(); ++i) std::memcpy(slotOf(object, i), &numbers[i], sizeof(double));
    return object;
}

// Swapping two fields would still compile and silently swap the numbers.
struct MatrixValue {
    double a, b, c, d, tx, ty;
};
struct Vector3DValue {
    double x, y, z, w;
};

}  // namespace

PointValue readPoint(const ScriptObject* point) {
    return read<PointValue>(point);
}

Point toIntPoint(const ScriptObject* point) {
    const auto [x, y] = readPoint(point);
    return {truncToInt(x), truncToInt(y)};
}

ScriptObject* newPoint(PlayerToplevel& top, double x, double y) {
    return make(top, PointNatives::kClass, PointValue{x, y});
}

RectangleValue readRectangle(const ScriptObject* rectangle) {
    return read<RectangleValue>(rectangle);
}

Rect toIntRect(const ScriptObject* rectangle) {
    const auto [x, y, width, height] = readRectangle(rectangle);
    // The far sides are rounded as sums, not the sizes: x 0.4 with width 0.4 gives sides 0 and 1,
    // though the width alone would round to 0. Rect takes both x sides first.
    return {roundToInt(x), roundToInt(x + width), roundToInt(y), roundToInt(y + height)};
}

ScriptObject* newRectangle(PlayerToplevel& top, double x, double y, double width, double height) {
    return make(top, RectangleNatives::kClass, RectangleValue{x, y, width, height});
}

ScriptObject* newRectangle(PlayerToplevel& top, const Rect& pixels) {
    // Any empty rectangle reads as four zeros, whatever its edges hold.
    if (pixels.isEmpty()) return newRectangle(top, 0, 0, 0, 0);
    return newRectangle(top, pixels.xmin, pixels.ymin, pixels.width(), pixels.height());
}

// Further than points may lie: what is seen of a large object may be far from its origin.
static int32_t translationInTwips(double pixels) {
    // Converting NaN or a number out of range to an integer is undefined, so NaN becomes 0 and the
    // rest is clamped first. At 20 twips to the pixel, 1e15 gives 2e16, which fits 64 bits and is
    // then saturated to 32. Fractions of a twip are cut off: 1.26 pixels is 25.2 and becomes 25.
    return std::isnan(pixels) ? 0
                              : saturateToInt32(int64_t(std::clamp(pixels, -1e15, 1e15) * kTwipsPerPixel));
}

Matrix readMatrix(const ScriptObject* matrix, double scale) {
    const auto [a, b, c, d, tx, ty] = read<MatrixValue>(matrix);
    Matrix out;
    out.set(a * scale, b * scale, c * scale, d * scale, translationInTwips(tx), translationInTwips(ty), true);
    return out;
}

ScriptObject* newMatrix(PlayerToplevel& top, const Matrix& m) {
    return make(
        top, MatrixNatives::kClass,
        MatrixValue{m.getA(), m.getB(), m.getC(), m.getD(), twipsToPixels(m.tx), twipsToPixels(m.ty)});
}

ColorTransform readColorTransform(const ScriptObject* transform) {
    return read<ColorFactors>(transform).stored();
}

ScriptObject* newColorTransform(PlayerToplevel& top, const ColorTransform& transform) {
    return make(top, ColorTransformNatives::kClass, ColorFactors::of(transform));
}

Vector4 readVector3D(const ScriptObject* vector) {
    const auto [x, y, z, w] = read<Vector3DValue>(vector);
    // Narrowed to float, so 0.1 does not come back as exactly the same double.
    return {float(x), float(y), float(z), float(w)};
}

ScriptObject* newVector3D(PlayerToplevel& top, const Vector4& v) {
    return make(top, Vector3DNatives::kClass, Vector3DValue{v.x, v.y, v.z, v.w});
}

}  // namespace ork2
