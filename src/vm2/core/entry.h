// The calling convention that interpreted, compiled and native methods share.
//
// `args` is a row of eight bytes for each: the receiver, then the declared parameters in the form of their
// types, then any further arguments. `*` and Object are Values, so a fraction needs no box; a Number is a
// double of any bits; int, uint and Boolean (0 or 1) are words in the lower half; everything else is an
// address without a tag. The caller has checked the count, which leaves out the receiver, and has converted
// the arguments; the callee fills in optional ones that are missing. The row is used up by the call.
#pragma once

#include <cstdint>

namespace ork2 {

class MethodEnv;
class Value;

// Comes back in two registers: a Number in `d`, anything else in `i`, in the form of an argument. Void gives
// undefined.
struct Result {
    uint64_t i;
    double d;
};

// `interfaceId` means something only to the dispatcher of an interface call.
using Entry = Result (*)(MethodEnv* env, int32_t argc, Value* args, uint32_t interfaceId);

// The way into a method for arguments of any type: a row of Values, as many as it has parameters, that the
// call uses up.
using ValueEntry = Value (*)(MethodEnv* env, int32_t argc, Value* args);

}  // namespace ork2
