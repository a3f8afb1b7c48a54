#include "vm2/exec/verifier/intrinsics.h"

#include "vm2/core/core.h"
#include "vm2/core/math_utils.h"
#include "vm2/core/method.h"

namespace ork2 {

namespace {

struct Row {
    Traits* BuiltinTraits::*receiver;
    std::string_view name;
    int32_t argc;
    Rep arguments, result;
    Intrinsic intrinsic;
};

constexpr Row kRows[] = {
    {&BuiltinTraits::string, "length", 0, Rep::kAtom, Rep::kInt, Intrinsic::kStringLength},
    {&BuiltinTraits::string, "charCodeAt", 1, Rep::kInt, Rep::kNumber, Intrinsic::kCharCodeAt},
    {&BuiltinTraits::string, "charCodeAt", 1, Rep::kNumber, Rep::kNumber, Intrinsic::kCharCodeAt},
    {&BuiltinTraits::string, "charAt", 1, Rep::kInt, Rep::kString, Intrinsic::kCharAt},
    {&BuiltinTraits::string, "charAt", 1, Rep::kNumber, Rep::kString, Intrinsic::kCharAt},
    {&BuiltinTraits::intVector, "length", 0, Rep::kAtom, Rep::kUint, Intrinsic::kVectorLength},
    {&BuiltinTraits::uintVector, "length", 0, Rep::kAtom, Rep::kUint, Intrinsic::kVectorLength},
    {&BuiltinTraits::doubleVector, "length", 0, Rep::kAtom, Rep::kUint, Intrinsic::kVectorLength},
    {&BuiltinTraits::objectVector, "length", 0, Rep::kAtom, Rep::kUint, Intrinsic::kVectorLength},
    {&BuiltinTraits::mathClass, "abs", 1, Rep::kNumber, Rep::kNumber, Intrinsic::kAbs},
    {&BuiltinTraits::mathClass, "sqrt", 1, Rep::kNumber, Rep::kNumber, Intrinsic::kSqrt},
    {&BuiltinTraits::mathClass, "floor", 1, Rep::kNumber, Rep::kNumber, Intrinsic::kFloor},
    {&BuiltinTraits::mathClass, "ceil", 1, Rep::kNumber, Rep::kNumber, Intrinsic::kCeil},
    {&BuiltinTraits::mathClass, "round", 1, Rep::kNumber, Rep::kNumber, Intrinsic::kRound},
    {&BuiltinTraits::mathClass, "sin", 1, Rep::kNumber, Rep::kNumber, Intrinsic::kSin},
    {&BuiltinTraits::mathClass, "cos", 1, Rep::kNumber, Rep::kNumber, Intrinsic::kCos},
    {&BuiltinTraits::mathClass, "min", 2, Rep::kNumber, Rep::kNumber, Intrinsic::kMin},
    {&BuiltinTraits::mathClass, "max", 2, Rep::kNumber, Rep::kNumber, Intrinsic::kMax},
};

bool hasSignature(const MethodInfo& method, const Row& row) {
    if (method.paramCount != row.argc || method.returnRep != row.result) return false;
    for (int32_t i = 1; i <= row.argc; ++i) {
        if (method.paramRep(i) != row.arguments) return false;
    }
    return true;
}

}  // namespace

std::optional<Intrinsic> findIntrinsic(const Traits& receiver, const String& name, const MethodInfo& method,
                                       uint32_t argc) {
    if (!method.is(MethodInfo::kNative) || !method.is(MethodInfo::kBuiltin)) return std::nullopt;
    for (const Row& row : kRows) {
        if (method.declaringTraits == receiver.core->traits.*row.receiver && name.equalsLatin1(row.name) &&
            static_cast<int32_t>(argc) == row.argc && hasSignature(method, row)) {
            return row.intrinsic;
        }
    }
    return std::nullopt;
}

MathFunction mathFunctionOf(Intrinsic which) {
    switch (which) {
        case Intrinsic::kAbs:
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
        default:
            return nullptr;
    }
}

}  // namespace ork2
