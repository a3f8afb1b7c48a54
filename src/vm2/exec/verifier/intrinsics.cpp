/*
 * Recognizes calls of small library methods and supplies the functions behind those of Math.
 * findIntrinsic goes through a constant table, where a row fits only if the method, the number of
 * arguments and all machine forms agree; otherwise there is no intrinsic. mathFunctionOf does not
 * use the table and turns an intrinsic into a plain function of two doubles.
 */
#include "vm2/exec/verifier/intrinsics.h"

#include "vm2/core/math_utils.h"
#include "vm2/core/method.h"

namespace ork2 {

namespace {

// One accepted signature. All arguments of a row share a single form, so a method that mixes forms
// cannot be described by it.
struct Row {
    LibraryMethod method;
    int32_t argc;
    Rep arguments, result;
    Intrinsic intrinsic;
};

// A method may have several rows: kStringCharAt has one for an int index and one for a Number, and
// both lead to the same intrinsic. In rows without arguments the form of the arguments is not
// looked at.
constexpr Row kRows[] = {
    {LibraryMethod::kStringLength, 0, Rep::kAtom, Rep::kInt, Intrinsic::kStringLength},
    {LibraryMethod::kStringCharCodeAt, 1, Rep::kInt, Rep::kNumber, Intrinsic::kCharCodeAt},
    {LibraryMethod::kStringCharCodeAt, 1, Rep::kNumber, Rep::kNumber, Intrinsic::kCharCodeAt},
    {LibraryMethod::kStringCharAt, 1, Rep::kInt, Rep::kString, Intrinsic::kCharAt},
    {LibraryMethod::kStringCharAt, 1, Rep::kNumber, Rep::kString, Intrinsic::kCharAt},
    {LibraryMethod::kIntVectorLength, 0, Rep::kAtom, Rep::kUint, Intrinsic::kVectorLength},
    {LibraryMethod::kUintVectorLength, 0, Rep::kAtom, Rep::kUint, Intrinsic::kVectorLength},
    {LibraryMethod::kDoubleVectorLength, 0, Rep::kAtom, Rep::kUint, Intrinsic::kVectorLength},
    {LibraryMethod::kObjectVectorLength, 0, Rep::kAtom, Rep::kUint, Intrinsic::kVectorLength},
    {LibraryMethod::kMathAbs, 1, Rep::kNumber, Rep::kNumber, Intrinsic::kAbs},
    {LibraryMethod::kMathSqrt, 1, Rep::kNumber, Rep::kNumber, Intrinsic::kSqrt},
    {LibraryMethod::kMathFloor, 1, Rep::kNumber, Rep::kNumber, Intrinsic::kFloor},
    {LibraryMethod::kMathCeil, 1, Rep::kNumber, Rep::kNumber, Intrinsic::kCeil},
    {LibraryMethod::kMathRound, 1, Rep::kNumber, Rep::kNumber, Intrinsic::kRound},
    {LibraryMethod::kMathSin, 1, Rep::kNumber, Rep::kNumber, Intrinsic::kSin},
    {LibraryMethod::kMathCos, 1, Rep::kNumber, Rep::kNumber, Intrinsic::kCos},
    {LibraryMethod::kMathMin, 2, Rep::kNumber, Rep::kNumber, Intrinsic::kMin},
    {LibraryMethod::kMathMax, 2, Rep::kNumber, Rep::kNumber, Intrinsic::kMax},
};

// Forms must be equal, not just convertible: an int parameter does not fit a row for Number.
// Arguments count from 1 in paramRep.
bool hasSignature(const MethodInfo& method, const Row& row) {
    if (method.paramCount != row.argc || method.returnRep != row.result) return false;
    for (int32_t i = 1; i <= row.argc; ++i) {
        if (method.paramRep(i) != row.arguments) return false;
    }
    return true;
}

}  // namespace

// The call's own argument count has to match as well as the declared one, so kMathMin called with
// three arguments finds nothing. At most one row can fit a method, which makes their order
// irrelevant.
std::optional<Intrinsic> findIntrinsic(const MethodInfo& method, uint32_t argc) {
    for (const Row& row : kRows) {
        if (method.library == row.method && static_cast<int32_t>(argc) == row.argc &&
            hasSignature(method, row))
            return row.intrinsic;
    }
    return std::nullopt;
}

MathFunction mathFunctionOf(Intrinsic which) {
    switch (which) {
        case Intrinsic::kAbs:
            // A lambda that captures nothing converts to the plain function pointer that
            // MathFunction is.
            return [](double x, double) { return std::fabs(x); };
        case Intrinsic::kSqrt:
            return [](double x, double) { return std::sqrt(x); };
        case Intrinsic::kFloor:
            return [](double x, double) { return std::floor(x); };
        case Intrinsic::kCeil:
            return [](double x, double) { return std::ceil(x); };
        case Intrinsic::kRound:
            return [](double x, double) { return roundHalfUp(x); };
        case Intrinsic::kSin:
            return [](double x, double) { return std::sin(x); };
        case Intrinsic::kCos:
            return [](double x, double) { return std::cos(x); };
        case Intrinsic::kMin:
            return MathUtils::min;
        case Intrinsic::kMax:
            return MathUtils::max;
        // The string and vector intrinsics have no such function, so a caller must not call the
        // result for them.
        default:
            return nullptr;
    }
}

}  // namespace ork2
