// Who is asking, when a native is one of another site's class library?
#pragma once

#include "api/integration/toplevel.h"

namespace ork2 {

// In whose name a native asks for data and uses what the user does. What an object loads goes to whoever
// listens there: a guest's asks for its guest, too, also when the host calls it by its name.
inline SecurityContext& askerOf(const NativeCall& call) {
    return *PlayerToplevel::of(call).contextForLater().securityContext;
}

}  // namespace ork2
