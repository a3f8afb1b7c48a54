// The conversions and operators of the language on Values, for interpreted and compiled code alike. The usual
// cases stand here; whatever takes the environment may run a script and throw.
#pragma once

#include <cstring>

#include "vm2/core/object.h"
#include "vm2/core/value.h"
#include "vm2/exec/toplevel.h"

namespace ork2::late {

// --- Conversions

double plainToNumber(MethodEnv* env, Value value);
Value coerceSlowly(MethodEnv* env, Value value, Traits* type);

[[gnu::always_inline]] inline double toNumber(MethodEnv* env, Value value) {
    return value.isNumber() ? value.asNumber() : plainToNumber(env, value);
}

[[gnu::always_inline]] inline int32_t toInt(MethodEnv* env, Value value) {
    return value.isInteger() ? value.asInt() : doubleToInt32(toNumber(env, value));
}

// A double as a whole number, where it is one.
inline Value settled(Value number) {
    const int64_t whole = roundToInt64(number.asDouble());
    const bool isWhole = Value::fits(whole) && Value::number(static_cast<double>(whole)) == number;
    return isWhole ? Value::integer(whole) : number;
}

inline bool toBoolean(Value value) {
    if (value.isPlain())
        return value.atom().isString() ? !value.string()->empty() : value.word() > Atom::kTagMask;
    return value.isInteger() ? value != Value::integer(0) : value.asDouble() < 0 || value.asDouble() > 0;
}

String* toString(MethodEnv* env, Value value);  // never null

// `rep` is the type's.
[[gnu::always_inline]] inline Value coerce(MethodEnv* env, Value value, Traits* type, Rep rep) {
    if (rep == Rep::kAtom) {
        if (!type || (value.isObject() && type == env->core->traits.object)) return value;
    } else if (rep == Rep::kInt) {
        return Value::integer(toInt(env, value));
    } else if (rep == Rep::kNumber) {
        return Value::number(toNumber(env, value));
    } else if (value.isObject() && value.object()->traits() == type) {
        return value;
    }
    return coerceSlowly(env, value, type);
}

inline Value coerce(MethodEnv* env, Value value, Traits* type) {
    return coerce(env, value, type, repOf(type));
}

inline void nullCheck(MethodEnv* env, Value value) {
    if (value.isNullOrUndefined()) [[unlikely]]
        env->throwNullError(value.atom());
}

// --- Slots, arguments and results

constexpr Atom::Tag tagOf(Rep pointer) {
    return pointer == Rep::kString      ? Atom::kString
           : pointer == Rep::kNamespace ? Atom::kNamespace
                                        : Atom::kObject;
}

[[gnu::always_inline]] inline Value valueIn(Rep rep, uint32_t word) {  // of any Rep but kNumber
    switch (rep) {
        case Rep::kAtom:
            return Value::of(Atom::fromWord(word));
        case Rep::kInt:
            return Value::integer(static_cast<int32_t>(word));
        case Rep::kUint:
            return Value::integer(word);
        case Rep::kBoolean:
            return Value::boolean(word);
        default:
            return Value::plain(Atom::fromWord(word | tagOf(rep)));
    }
}

[[gnu::always_inline]] inline Value load(Rep rep, const void* place) {
    if (rep != Rep::kNumber) return valueIn(rep, *static_cast<const Slot*>(place));
    double number;
    std::memcpy(&number, place, sizeof number);
    return Value::loaded(number);
}

// The value is of the type, and that is not Number.
[[gnu::always_inline]] inline uint32_t slotWord(OrkCore& core, Rep rep, Value value) {
    if (rep == Rep::kAtom) return value.toAtom(core).word();
    if (rep == Rep::kBoolean) return value.atom().boolValue();
    return isPointerRep(rep) ? value.word() & ~Atom::kTagMask : value.word();
}

// A slot of a pointer type is like an atom field whose one tag is 0.
using PointerField = AtomMember<Atom, 1, 1>;

[[gnu::always_inline]] inline void storeSlot(OrkCore& core, Rep rep, void* place, Value value) {
    if (rep == Rep::kNumber) {
        std::memcpy(place, &value, sizeof value);
    } else if (rep == Rep::kAtom) {
        *static_cast<AtomField*>(place) = value.toAtom(core);
    } else if (isPointerRep(rep)) {
        *static_cast<PointerField*>(place) = Atom::fromWord(slotWord(core, rep, value));
    } else {
        *static_cast<Slot*>(place) = slotWord(core, rep, value);
    }
}

inline void* placeIn(const ScriptObject* object, uint32_t offset) {
    return fromWord(toWord(object) + offset);
}

// Between a value of the parameter's or result's type and the form that entry.h gives it.
[[gnu::always_inline]] inline Value toArgument(Rep rep, Value value) {
    if (rep == Rep::kBoolean) return Value::fromBits(value.atom().boolValue());
    return isPointerRep(rep) ? Value::fromBits(value.word() & ~Atom::kTagMask) : value;
}

[[gnu::always_inline]] inline Value fromArgument(Rep rep, Value argument) {
    if (rep == Rep::kAtom) return argument;
    return rep == Rep::kNumber ? Value::loaded(argument.asDouble()) : valueIn(rep, argument.word());
}

// Turns a row of values into a row of atoms, in the same place.
Atom* toAtoms(OrkCore& core, Value* values, size_t count);

// --- Arithmetic

inline Value addIntegers(Value a, Value b) {
    const int64_t sum = a.asInteger() + b.asInteger();
    return Value::fits(sum) ? Value::integer(sum) : Value::number(static_cast<double>(sum));
}

inline Value subtractIntegers(Value a, Value b) {
    const int64_t difference = a.asInteger() - b.asInteger();
    return Value::fits(difference) ? Value::integer(difference)
                                   : Value::number(static_cast<double>(difference));
}

inline Value multiplyIntegers(Value a, Value b) {
    int64_t product;
    const bool exact =
        !__builtin_mul_overflow(a.asInteger(), b.asInteger(), &product) && Value::fits(product);
    const bool isNegativeZero = !product && (a.asInteger() | b.asInteger()) < 0;
    return exact && !isNegativeZero ? Value::integer(product) : Value::number(a.asNumber() * b.asNumber());
}

// The usual divisor is whole and does not change, so the reciprocal is ready before the dividend is. With a
// quotient that is right or one too small the difference is exact.
inline double moduloOfDoubles(double a, double b) {
    constexpr double kLimit = 0x1p50, kRoundsToWhole = 0x1.8p52;
    if (a > 0 && a < kLimit && b >= 1 && b < kLimit && b + kRoundsToWhole - kRoundsToWhole == b) {
        const double rest = a - (a * (1 / b) - 0.5 + kRoundsToWhole - kRoundsToWhole) * b;
        if (rest >= 0 && rest < b) return rest;
        if (rest == b) return 0;
    }
    return safeFmod(a, b);
}

inline Value moduloOfIntegers(Value a, Value b) {
    if (a.asInteger() >= 0 && b.asInteger() > 0) return Value::integer(a.asInteger() % b.asInteger());
    return Value::number(moduloOfDoubles(a.asNumber(), b.asNumber()));
}

String* concat(String* text, Value stringOrNumber);

// --- Letters, by a number of any kind; outside the text there is the empty one, and NaN for its code

String* charAt(MethodEnv* env, String* text, Value place);
double charCodeAt(String* text, Value place);

// Of any two values. Where one is a double so is the result, unless `add` joins texts.
Value add(MethodEnv* env, Value a, Value b);
Value subtract(MethodEnv* env, Value a, Value b);
Value multiply(MethodEnv* env, Value a, Value b);
Value divide(MethodEnv* env, Value a, Value b);
Value modulo(MethodEnv* env, Value a, Value b);

// --- Comparisons of any two values

bool equals(MethodEnv* env, Value a, Value b);
bool strictEquals(MethodEnv* env, Value a, Value b);
bool lessThan(MethodEnv* env, Value a, Value b);
bool lessEquals(MethodEnv* env, Value a, Value b);
bool greaterThan(MethodEnv* env, Value a, Value b);
bool greaterEquals(MethodEnv* env, Value a, Value b);

// --- Domain memory

[[noreturn]] void throwMemoryRangeError(MethodEnv* env);

}  // namespace ork2::late
