/*
 * Implements the functions of Math. Those of one number are stamped out by a macro around a C++
 * function, while min and max share a loop over their arguments. Calling or constructing the class
 * itself throws a type error.
 */
#include "vm2/classes/numbers/math_class.h"

#include <cmath>
#include <functional>

#include "vm2/classes/numbers/math.natives.h"
#include "vm2/core/math_utils.h"
#include "vm2/exec/native.h"

namespace ork2 {

namespace {

// Stops converting at the first NaN.
template <class Better>
double best(OrkCore& core, Rest values, double result, Better better) {
    // With no values the starting result comes back, so min() gives Infinity and max() gives
    // -Infinity. For max(1, NaN, x) the loop returns at NaN and x is not converted.
    for (const Atom value : values) {
        const double x = core.number(value);
        if (isNaN(x)) return x;
        if (better(x, result)) result = x;
    }
    return result;
}

}  // namespace

MathClass::MathClass(VTable* vtable) : ClassClosure(vtable) {}

Atom MathClass::call(int32_t, Atom*) {
    // No return follows, because the throw leaves the function.
    toplevel().throwTypeError(ErrorId::kMathNotFunction);
}

Atom MathClass::construct(int32_t, Atom*) {
    toplevel().throwTypeError(ErrorId::kMathNotConstructor);
}

// The argument arrives as a double, so these bodies need no conversion.
#define UNARY(name, function)                                     \
    double MathNatives::name(NativeCall&, MathClass*, double x) { \
        return function(x);                                       \
    }
UNARY(abs, std::fabs)
UNARY(acos, std::acos)
UNARY(asin, std::asin)
UNARY(atan, std::atan)
UNARY(ceil, std::ceil)
UNARY(cos, std::cos)
UNARY(exp, std::exp)
UNARY(floor, std::floor)
UNARY(log, std::log)
UNARY(round, roundHalfUp)
UNARY(sin, std::sin)
UNARY(sqrt, std::sqrt)
UNARY(tan, std::tan)
#undef UNARY

double MathNatives::atan2(NativeCall&, MathClass*, double y, double x) {
    return std::atan2(y, x);
}

double MathNatives::pow(NativeCall&, MathClass*, double x, double y) {
    return MathUtils::pow(x, y);
}

double MathNatives::random(NativeCall&, MathClass* self) {
    // Scales by 2 to the power of -31: a state value of 1073741824 gives 0.5. The result stays
    // below 1 as long as randomNext() stays below 2147483648.
    return randomNext(self->random.get()) * 0x1p-31;
}

double MathNatives::min(NativeCall& call, MathClass*, Rest values) {
    return best(call.core, values, makeInfinity(), std::less());
}

double MathNatives::max(NativeCall& call, MathClass*, Rest values) {
    return best(call.core, values, -makeInfinity(), std::greater());
}

double MathNatives::_min(NativeCall&, MathClass*, double a, double b) {
    // NaN in either place wins: a NaN `a` is caught by the test, and a NaN `b` makes the
    // comparison false and is returned itself.
    return a < b || isNaN(a) ? a : b;
}

double MathNatives::_max(NativeCall&, MathClass*, double a, double b) {
    return a > b || isNaN(a) ? a : b;
}

}  // namespace ork2
