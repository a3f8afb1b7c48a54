// Native methods of the core library that are so small that code does their work itself where it knows the
// callee. None of them can throw or be overridden, so only a profile could tell.
#pragma once

#include <cstdint>
#include <optional>

namespace ork2 {

class MethodInfo;

// The operands are the receiver, then the arguments.
enum class Intrinsic : uint8_t {
    kStringLength,
    kCharCodeAt,  // these two by an int or a Number
    kCharAt,
    kVectorLength,
    // Of Math: Numbers in and out
    kAbs,
    kSqrt,
    kFloor,
    kCeil,
    kRound,
    kSin,
    kCos,
    kMin,
    kMax,
};

std::optional<Intrinsic> findIntrinsic(const MethodInfo& method, uint32_t argc);

// What computes one of Math's. Those of one argument ignore the second.
using MathFunction = double (*)(double, double);
MathFunction mathFunctionOf(Intrinsic which);

}  // namespace ork2
