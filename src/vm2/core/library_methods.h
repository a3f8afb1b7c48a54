// Which method of the core library a MethodInfo is, for those that code does in place of a call. An override
// in a subclass is another MethodInfo, and so none of them.
//
// To do one more in place, give it a row in library_methods.def. Then each user of LibraryMethod decides for
// itself: libraryAccess (exec/late/properties.cpp) for receivers without a type, findIntrinsic
// (exec/verifier/intrinsics.cpp) and CallCode::emitCall (jit/lowering/calls.cpp) for those with one.
#pragma once

#include <cstdint>

namespace ork2 {

enum class LibraryMethod : uint8_t {
    kNone,
#define LIBRARY_METHOD(Name, type, name) k##Name,
#include "vm2/core/library_methods.def"
};

}  // namespace ork2
