// The calling convention that interpreted, compiled and native methods share.
//
// `args` holds the receiver, then the declared parameters in the form of their types, then any further
// arguments as atoms. Number takes two slots; int, uint and Boolean (0 or 1) are plain words; `*` and Object
// are atoms; everything else is an address without a tag. The caller has checked the count, which leaves out
// the receiver, and has converted the arguments; the callee fills in optional ones that are missing.
#pragma once

#include <cstdint>

#include "memory/word.h"

namespace ork2 {

class MethodEnv;

// Comes back in two registers: a Number in `d`, anything else in the low half of `i`. Void gives undefined.
struct Result {
    uint64_t i;
    double d;
};

// `interfaceId` means something only to the dispatcher of an interface call.
using Entry = Result (*)(MethodEnv* env, int32_t argc, Slot* args, uint32_t interfaceId);

}  // namespace ork2
