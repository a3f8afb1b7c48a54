/*
 * Keeps eight floating-point colour factors behind a script object and offers them to scripts one
 * by one, as a packed colour or combined with another transform. The object's kind tells whether
 * the factors are there, and factorsOf is the one place that checks it. The two functions at the
 * end carry values between these objects and the transform that is used for drawing.
 */
#include "vm1/builtins/clip/color_transform.h"

#include "foundation/numbers.h"
#include "player/core/player.h"
#include "vm1/builtins/geometry_objects.h"
#include "vm1/ork1_machine.h"

namespace {

// The kind is checked before the cast because the native data is an untyped pointer, and objects
// of other kinds may keep something else there.
ColorFactors* factorsOf(Ork1Atom value) {
    Ork1Object* object = value.isObject() ? value.plain().object() : nullptr;
    const bool isOne = object && object->kind == kColorTransformObject;
    return isOne ? static_cast<ColorFactors*>(object->behind().nativeData) : nullptr;
}

// In the order of the constructor's arguments.
constexpr double ColorFactors::*kArguments[] = {&ColorFactors::redMultiplier,  &ColorFactors::greenMultiplier,
                                                &ColorFactors::blueMultiplier, &ColorFactors::alphaMultiplier,
                                                &ColorFactors::redOffset,      &ColorFactors::greenOffset,
                                                &ColorFactors::blueOffset,     &ColorFactors::alphaOffset};

void construct(Ork1NativeCall& call) {
    constexpr uint32_t kAll = 8;
    Ork1Object* const object = call.constructed();
    if (!object) return;
    ColorFactors factors;
    // Eight or more arguments are the factors, and a single one is copied if it is such an object.
    // Any other count, three for instance, is ignored and the default factors stay.
    if (call.argumentCount >= kAll) {
        for (uint32_t i = 0; i < kAll; ++i)
            factors.*kArguments[i] = call.machine().toNumber(call.arguments[i]);
    } else if (call.argumentCount == 1) {
        if (const ColorFactors* other = factorsOf(call.arguments[0])) factors = *other;
    }
    // Overwriting the existing block keeps its owner and address; a second block is not made.
    if (ColorFactors* own = factorsOf(call.thisValue)) {  // constructed once more
        *own = factors;
        return;
    }
    if (object->kind != kPlainObject) return;
    // The object owns the factors from here on and frees them with this deleter. The kind is set
    // last, so that factorsOf does not find an object marked as a transform without its data.
    object->setNativeData(new ColorFactors(factors),
                          [](Ork1Object*, void* data) { delete static_cast<ColorFactors*>(data); });
    object->kind = kColorTransformObject;
}

// The argument comes first, then this one.
void concat(Ork1NativeCall& call) {
    ColorFactors* own = factorsOf(call.thisValue);
    const ColorFactors* first = factorsOf(call.argument(0));
    if (!own || !first) return;
    // A copy, so that an object joined with itself is read as it was at the start.
    const ColorFactors inner = *first;
    constexpr int kChannels = 4;
    // Entry i of kArguments is a multiplier and entry i + 4 the offset of the same channel. The
    // offset is computed first, as it needs the old multiplier. With 0.5 and 10 here and 2 and 20
    // in the argument, the offset becomes 10 + 0.5 * 20 = 20, then the multiplier 0.5 * 2 = 1.
    for (int i = 0; i < kChannels; ++i) {
        double& multiplier = own->*kArguments[i];
        own->*kArguments[i + kChannels] += multiplier * inner.*kArguments[i + kChannels];
        multiplier *= inner.*kArguments[i];
    }
}

template <double ColorFactors::*field>
void get(Ork1NativeCall& call) {
    if (const ColorFactors* own = factorsOf(call.thisValue)) call.result = call.machine().number(own->*field);
}

// The conversion may run a script, and that another class's constructor on `this`.
template <double ColorFactors::*field>
void set(Ork1NativeCall& call) {
    // Checked before the conversion as well, so that a call on some other object runs no script.
    if (!factorsOf(call.thisValue) || !call.argumentCount) return;
    const double value = call.machine().toNumber(call.arguments[0]);
    if (ColorFactors* own = factorsOf(call.thisValue)) own->*field = value;
}

void getRgb(Ork1NativeCall& call) {
    const ColorFactors* own = factorsOf(call.thisValue);
    if (!own) return;
    // The parts are not cut to 8 bits, so large ones reach into the next channel: a green of 256
    // gives 65536, the same as a red of 1. The shifts are unsigned because offsets may be
    // negative.
    call.result = call.machine().integer(int32_t(uint32_t(truncToInt(own->redOffset)) << 16 |
                                                 uint32_t(truncToInt(own->greenOffset)) << 8 |
                                                 uint32_t(truncToInt(own->blueOffset))));
}

void setRgb(Ork1NativeCall& call) {
    if (!factorsOf(call.thisValue) || !call.argumentCount) return;
    const int32_t rgb = call.machine().toInt32(call.arguments[0]);
    ColorFactors* const own = factorsOf(call.thisValue);
    if (!own) return;
    // Replaces the colour as a whole and leaves both alpha factors alone.
    own->redMultiplier = own->greenMultiplier = own->blueMultiplier = 0;
    own->redOffset = rgb >> 16 & 0xFF;
    own->greenOffset = rgb >> 8 & 0xFF;
    own->blueOffset = rgb & 0xFF;
}

using F = ColorFactors;
constexpr Ork1NativeMethod kMethods[] = {
    {0, construct},
    {1, concat},
    {101, get<&F::alphaMultiplier>},
    {102, set<&F::alphaMultiplier>},
    {103, get<&F::redMultiplier>},
    {104, set<&F::redMultiplier>},
    {105, get<&F::greenMultiplier>},
    {106, set<&F::greenMultiplier>},
    {107, get<&F::blueMultiplier>},
    {108, set<&F::blueMultiplier>},
    {109, get<&F::alphaOffset>},
    {110, set<&F::alphaOffset>},
    {111, get<&F::redOffset>},
    {112, set<&F::redOffset>},
    {113, get<&F::greenOffset>},
    {114, set<&F::greenOffset>},
    {115, get<&F::blueOffset>},
    {116, set<&F::blueOffset>},
    {117, getRgb},
    {118, setRgb},
};

}  // namespace

bool readColorTransform(Ork1Atom value, ColorTransform* out) {
    // When the answer is false, *out keeps what it held.
    const ColorFactors* from = factorsOf(value);
    if (from) *out = from->stored();
    return from;
}

Ork1Atom newColorTransform(Ork1NativeCall& call, const ColorTransform& transform) {
    // The list has to follow the order of kArguments, in which construct reads its eight
    // arguments.
    const ColorFactors f = ColorFactors::of(transform);
    return newInstance(call, "zindo.geom.ColorTransform",
                       {f.redMultiplier, f.greenMultiplier, f.blueMultiplier, f.alphaMultiplier, f.redOffset,
                        f.greenOffset, f.blueOffset, f.alphaOffset});
}

const Ork1NativeClass colorTransformClass{1105, kMethods};
