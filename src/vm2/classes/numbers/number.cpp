/*
 * Converts values for the numeric classes and writes numbers as text. The three precision methods
 * share one range check and differ in the mode they pass on.
 */
#include "vm2/classes/numbers/number.h"

#include "vm2/classes/numbers/number.natives.h"
#include "vm2/core/number_text.h"
#include "vm2/exec/exception.h"
#include "vm2/exec/native.h"

namespace ork2 {

namespace {

String* withPrecision(NativeCall& call, double value, NumberText::Mode mode, int32_t precision) {
    constexpr int32_t kSpan = 20;
    // Precision counts from 1 and so allows 1 to 21; the other modes allow 0 to 20.
    const int32_t lowest = mode == NumberText::Mode::kPrecision ? 1 : 0;
    if (precision < lowest || precision > lowest + kSpan) {
        call.toplevel().throwRangeError(ErrorId::kPrecisionRange, precision, lowest, lowest + kSpan);
    }
    return String::fromChars(call.gc(), NumberText(value, mode, precision));
}

}  // namespace

Atom NumericClass::construct(int32_t argc, Atom* argv) {
    // argv[0] is the receiver, so the first argument is argv[1]. Without one, 0 is converted to
    // the type of the class.
    return toplevel().coerce(argc ? argv[1] : Atom::fromSmallInt(0), instanceTraits());
}

String* NumberNatives::toString(NativeCall& call, double self, int32_t radix) {
    constexpr double kExactLimit = 0x1p53;
    // Stands before the range check, so NaN and infinities accept whatever radix is given.
    if (radix == 10 || !std::isfinite(self)) return String::fromDouble(call.gc(), self);
    if (radix < 2 || radix > MathUtils::kNoDigit)
        call.toplevel().throwRangeError(ErrorId::kRadixRange, radix);
    // Below 2 to the power of 53 the whole part fits an int64_t exactly; larger values need the
    // slower conversion from double.
    if (std::fabs(self) < kExactLimit)
        return String::fromChars(call.gc(), NumberText::ofInteger(int64_t(self), radix));
    Unwound<std::string> digits(MathUtils::convertDoubleToRadixString(self, radix));
    return String::fromUTF8(call.gc(), *digits);
}

String* NumberNatives::toFixed(NativeCall& call, double self, int32_t digits) {
    return withPrecision(call, self, NumberText::Mode::kFixed, digits);
}

String* NumberNatives::toExponential(NativeCall& call, double self, int32_t digits) {
    return withPrecision(call, self, NumberText::Mode::kExponential, digits);
}

String* NumberNatives::toPrecision(NativeCall& call, double self, Atom digits) {
    // An undefined precision means the plain conversion and skips the range check.
    if (digits.isUndefined()) return String::fromDouble(call.gc(), self);
    return withPrecision(call, self, NumberText::Mode::kPrecision, call.core.integer(digits));
}

}  // namespace ork2
