// Who is asking, when a native is one of another site's class library?
#pragma once

#include "api/integration/toplevel.h"
#include "player/movie/movie_thread.h"
#include "security/asker.h"

namespace ork2 {

// In whose name a native asks for data and uses what the user does. A guest may hand its host such a function
// as a listener; then it is the guest that asks. It reaches objects with the rights of the running movie.
inline SecurityContext& askerOf(const NativeCall& call) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    SecurityContext& caller = top.currentSecurityContext();
    const SecurityContext* const own = top.firstMovie->securityContext;
    SecurityContext* const guest = own ? guestServed(top.player(), caller, *own) : nullptr;
    return guest ? *guest : caller;
}

}  // namespace ork2
