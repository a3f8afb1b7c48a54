/*
 * Makes Number and Boolean values and objects and turns them into text. A Number object owns a
 * double on the heap as native data, while a Boolean object keeps its value in ownValue; in both,
 * the kind says that the value is there, and the reading methods check it first. The conversion
 * functions at the end work on plain arguments and need no such object. Where a call does not fit,
 * the result is left as it was.
 */
#include <memory>

#include "foundation/numbers.h"
#include "foundation/strings/number_text.h"
#include "vm1/builtins/native_call.h"
#include "vm1/ork1_machine.h"

// Number and Boolean, and the objects that stand for their values.
namespace {

// Any radix but 10 from 2 to 36 drops the fraction: 255.9 in radix 16 is written as 255 would be.
// Radix 10, and one out of range such as 1 or 37, gives the whole number in decimal.
Ork1Atom numberText(Ork1Machine& machine, double value, int32_t radix) {
    const bool decimal = radix < 2 || radix > 36 || radix == 10;
    const OwnedText text(decimal ? numberToString(value) : intToStringRadix(truncToInt(value), radix));
    return machine.text(text.get());
}

// --- Number

void makeNumber(Ork1NativeCall& call) {
    const double value = call.argumentCount ? call.machine().toNumber(call.arguments[0]) : 0;
    if (!call.construct) {
        call.result = call.machine().number(value);
        return;
    }
    Ork1Object* const object = call.constructed();
    // The data of another class stays: a native that has run this script may be working on it.
    if (!object || (object->behind().nativeData && object->kind != kNumberObject)) return;
    // The object owns the double; the function given with it deletes it by its true type. A Number
    // object constructed again passes the check above and gets a new double.
    object->setNativeData(new double(value),
                          [](Ork1Object*, void* data) { delete static_cast<double*>(data); });
    object->kind = kNumberObject;
}

// The pointer belongs to the object: read the value before anything that may run a script.
const double* valueOfNumber(Ork1NativeCall& call) {
    Ork1Object* object = call.thisObject();
    return object && object->kind == kNumberObject ? static_cast<double*>(object->behind().nativeData)
                                                   : nullptr;
}

void numberValueOf(Ork1NativeCall& call) {
    if (const double* value = valueOfNumber(call)) call.result = call.machine().number(*value);
}

void numberToText(Ork1NativeCall& call) {
    const double* stored = valueOfNumber(call);
    if (!stored) return;
    const double value = *stored;  // the radix may be a script that makes the object anew
    const int32_t radix = call.argumentCount ? truncToInt(call.machine().toNumber(call.arguments[0])) : 10;
    call.result = numberText(call.machine(), value, radix);
}

// --- Boolean

void makeBoolean(Ork1NativeCall& call) {
    const bool value = call.argumentCount && call.machine().toBoolean(call.arguments[0]);
    if (!call.construct) {
        // Called as a function without an argument, it sets no result, whereas "new" makes a false
        // one.
        if (call.argumentCount) call.result = Ork1Atom::boolean(value);
        return;
    }
    Ork1Object* const object = call.constructed();
    if (!object) return;
    object->ownValue = Ork1Atom::boolean(value);
    object->kind = kBooleanObject;
}

void booleanValueOf(Ork1NativeCall& call) {
    const Ork1Object* const object = call.openThis();
    if (object && object->kind == kBooleanObject) call.result = object->ownValue;
}

void booleanToText(Ork1NativeCall& call) {
    // The result carries the value over: if it is still undefined, the object was no Boolean and
    // there is no text.
    booleanValueOf(call);
    if (!call.result.isUndefined())
        call.result = call.machine().text(call.result.isTrue() ? "true" : "false");
}

// --- The same conversions as functions, for libraries of old movies

void textOf(Ork1NativeCall& call) {
    if (call.argumentCount == 1) call.result = Ork1Atom::string(call.machine().toString(call.arguments[0]));
}

void numberOf(Ork1NativeCall& call) {
    if (call.argumentCount == 1)
        call.result = call.machine().number(call.machine().toNumber(call.arguments[0]));
}

void booleanOf(Ork1NativeCall& call) {
    if (call.argumentCount == 1) call.result = Ork1Atom::boolean(call.machine().toBoolean(call.arguments[0]));
}

void objectOf(Ork1NativeCall& call) {
    if (call.argumentCount == 1) call.machine().toObjectWrapper(call.arguments[0], &call.result);
}

// Works on the value it is called on, converted to a number, not on the double of a Number object.
// The radix is converted first, which matters if both conversions run scripts.
void textInRadix(Ork1NativeCall& call) {
    const int32_t radix = call.argumentCount ? call.machine().toInt32(call.arguments[0]) : 10;
    call.result = numberText(call.machine(), call.machine().toNumber(call.thisValue), radix);
}

constexpr Ork1NativeMethod kNumberMethods[] = {{0, numberValueOf}, {1, numberToText}, {2, makeNumber}};
constexpr Ork1NativeMethod kBooleanMethods[] = {{0, booleanValueOf}, {1, booleanToText}, {2, makeBoolean}};
constexpr Ork1NativeMethod kConversionMethods[] = {
    {0, textOf}, {1, numberOf}, {2, booleanOf}, {3, objectOf}, {4, textInRadix}};

}  // namespace

const Ork1NativeClass numberClass{106, kNumberMethods};
const Ork1NativeClass booleanClass{107, kBooleanMethods};
const Ork1NativeClass conversionClass{3, kConversionMethods};
