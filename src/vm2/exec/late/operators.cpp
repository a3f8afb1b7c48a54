/*
 * Carries out the conversions and operators whose quick cases the header does not settle inline.
 * Most operators try the cheap pairs first, such as two integers, two numbers or two strings, and
 * work on the Values directly. Only what remains is turned into atoms and handed to the core or
 * the toplevel, which may box a number. The four order comparisons rest on two: greaterThan and
 * greaterEquals exchange their operands and call lessThan and lessEquals.
 */
#include "vm2/exec/late/operators.h"

#include <cmath>
#include <functional>

#include "vm2/classes/text/string_class.h"
#include "vm2/core/number_text.h"

namespace ork2 {

Atom Value::boxed(OrkCore& core) const {
    return core.doubleToAtom(asNumber());
}

}  // namespace ork2

namespace ork2::late {

namespace {

// The left operand is converted first. Not inlined: operators on integers then need no stack frame.
template <class Operation>
[[gnu::noinline]] Value onDoubles(MethodEnv* env, Value a, Value b, Operation operation) {
    // A statement of its own, because C++ does not fix the order in which arguments are evaluated,
    // and a conversion may run a script.
    const double left = toNumber(env, a);
    return Value::number(operation(left, toNumber(env, b)));
}

// a < b: true, false, or undefined with a NaN.
Atom compare(MethodEnv* env, Value a, Value b) {
    if (a.isNumber() && b.isNumber()) {
        const double left = a.asNumber(), right = b.asNumber();
        return std::isunordered(left, right) ? Atom::undefined() : Atom::fromBool(left < right);
    }
    OrkCore& core = *env->core;
    return core.compare(a.toAtom(core), b.toAtom(core));
}

// Toward zero, which also stands for NaN. UINT32_MAX when it lies outside.
uint32_t letterPlace(const String* text, Value place) {
    // The place must be a number already. In a text of 5 letters, 2.9 gives 2 and -0.5 gives 0,
    // while -1 and 5 lie outside.
    const double at = place.asNumber();
    if (at > -1 && at < text->length()) return static_cast<uint32_t>(at);
    // Only NaN differs from itself. It gives 0 even for an empty text, so callers still have to
    // compare the place with the length.
    return at == at ? UINT32_MAX : 0;
}

}  // namespace

// --- Conversions

double plainToNumber(MethodEnv* env, Value value) {
    return Value::loaded(env->core->number(value.atom())).asDouble();
}

String* toString(MethodEnv* env, Value value) {
    OrkCore& core = *env->core;
    if (value.isPlain()) return core.string(value.atom());
    // True just for integers that fit an int32. 3000000000 wraps to a negative number in asInt, so
    // it differs and is written as a double.
    return value == Value::integer(value.asInt()) ? core.intToString(value.asInt())
                                                  : core.doubleToString(value.asNumber());
}

Value coerceSlowly(MethodEnv* env, Value value, Traits* type) {
    // By way of int32, so -1 becomes 4294967295.
    if (type->rep == Rep::kUint) return Value::integer(static_cast<uint32_t>(toInt(env, value)));
    if (type->rep == Rep::kBoolean) return Value::boolean(toBoolean(value));
    if (type->rep == Rep::kString)
        return Value::of(value.isNullOrUndefined() ? nullptr : toString(env, value));
    if (type->rep == Rep::kObject && value.isObject() && value.object()->traits()->isSubtypeOf(type))
        return value;
    // Stands after the types above, which have their own answer for null: false for Boolean, for
    // instance. From here on undefined becomes null, unless the type is void.
    if (value.isNullOrUndefined() && type != env->core->traits.voidType) return Value::null();
    if (type == env->core->traits.object) return value;
    return Value::of(env->toplevel().coerce(value.toAtom(*env->core), type));
}

// An atom takes less space than a Value, so going upward each write lands on values that have been
// read already. Afterwards the row holds atoms only.
Atom* toAtoms(OrkCore& core, Value* values, size_t count) {
    auto* atoms = reinterpret_cast<Atom*>(values);
    for (size_t i = 0; i < count; ++i) atoms[i] = values[i].toAtom(core);
    return atoms;
}

// --- Arithmetic

String* concat(String* text, Value right) {
    if (right.isPlain()) return String::concat(text, right.string());
    // The digits are appended directly, without a String of their own.
    return String::append(
        text, right.isInteger() ? NumberText::ofInteger(right.asInteger()) : NumberText(right.asDouble()));
}

Value add(MethodEnv* env, Value a, Value b) {
    if (Value::areIntegers(a, b)) return addIntegers(a, b);
    if (a.isNumber() && b.isNumber()) return Value::number(a.asNumber() + b.asNumber());
    if (a.isString() && b.isNumber()) return Value::of(concat(a.string(), b));
    if (a.isString() || b.isString()) {
        // The left operand is converted first, in its own statement, as either conversion may run
        // a script.
        String* left = toString(env, a);
        return Value::of(String::concat(left, toString(env, b)));
    }
    OrkCore& core = *env->core;
    return Value::of(env->toplevel().add2(a.toAtom(core), b.toAtom(core)));
}

Value subtract(MethodEnv* env, Value a, Value b) {
    return Value::areIntegers(a, b) ? subtractIntegers(a, b) : onDoubles(env, a, b, std::minus());
}

Value multiply(MethodEnv* env, Value a, Value b) {
    return Value::areIntegers(a, b) ? multiplyIntegers(a, b) : onDoubles(env, a, b, std::multiplies());
}

Value divide(MethodEnv* env, Value a, Value b) {
    // Integers have no quick way here, since 7 / 2 must give 3.5.
    return onDoubles(env, a, b, std::divides());
}

Value modulo(MethodEnv* env, Value a, Value b) {
    // Other integers need doubles: -4 % 2 is -0 and 4 % 0 is NaN, and no integer can express
    // either.
    const bool isPlain = Value::areIntegers(a, b) && a.asInteger() >= 0 && b.asInteger() > 0;
    return isPlain ? moduloOfIntegers(a, b) : onDoubles(env, a, b, moduloOfDoubles);
}

// --- Letters

String* charAt(MethodEnv* env, String* text, Value place) {
    const uint32_t at = letterPlace(text, place);
    return at < text->length() ? textBetween(*env->core, text, at, at + 1) : env->core->names.empty;
}

double charCodeAt(String* text, Value place) {
    const uint32_t at = letterPlace(text, place);
    return at < text->length() ? text->getCharAt(at) : makeNaN();
}

// --- Comparisons

bool equals(MethodEnv* env, Value a, Value b) {
    if (a.isString() && b.isString()) return a.string()->equals(b.string());
    if (a.isNumber() && b.isNumber()) return a.asNumber() == b.asNumber();
    OrkCore& core = *env->core;
    const Traits* type = a.isObject() ? a.object()->traits() : nullptr;
    // XML is kept out of the shortcut for null because in E4X an empty XMLList equals undefined.
    const bool isXML = type && (type == core.traits.xml || type == core.traits.xmlList);
    if (b.isNullOrUndefined() && !isXML) return a.isNullOrUndefined();
    return core.eq(a.toAtom(core), b.toAtom(core));
}

bool strictEquals(MethodEnv* env, Value a, Value b) {
    if (a.isString() && b.isString()) return a.string()->equals(b.string());
    if (a.isPlain() && b.isPlain()) return a == b || env->core->stricteq(a.atom(), b.atom());
    // The integer 1 and the double 1.0 are equal here, NaN equals nothing, and a number never
    // equals a plain value.
    return a.isNumber() && b.isNumber() && a.asNumber() == b.asNumber();
}

bool lessThan(MethodEnv* env, Value a, Value b) {
    if (a.isString() && b.isString()) return a.string()->compare(b.string()) < 0;
    return compare(env, a, b) == Atom::fromBool(true);
}

bool lessEquals(MethodEnv* env, Value a, Value b) {
    if (a.isString() && b.isString()) return a.string()->compare(b.string()) <= 0;
    // a <= b holds when b < a is false. With a NaN the comparison is undefined, not false, so the
    // answer is no; simply negating lessThan would say yes.
    return compare(env, b, a) == Atom::fromBool(false);
}

bool greaterThan(MethodEnv* env, Value a, Value b) {
    return lessThan(env, b, a);
}

bool greaterEquals(MethodEnv* env, Value a, Value b) {
    return lessEquals(env, b, a);
}

void throwMemoryRangeError(MethodEnv* env) {
    env->toplevel().throwRangeError(ErrorId::kInvalidRange);
}

}  // namespace ork2::late
