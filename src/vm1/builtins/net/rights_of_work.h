#pragma once

#include "player/core/player.h"
#include "player/core/rights.h"
#include "security/context.h"
#include "vm1/builtins/native_call.h"
#include "vm1/object/ork1_object.h"

// Sockets, files and messages are those of the movie that has made the object. Whoever that movie merely lets
// in can call the object's methods, but only with his own rights. Null: nobody's.
inline SecurityContext* rightsOfWork(const Ork1NativeCall& call, const Ork1Object& object) {
    SecurityContext* const owner = object.effectiveContext();
    SecurityContext* const caller = call.player.rights.currentGlobalContext();
    return !owner || !caller || caller == owner || caller->isTrustedBy(*owner) ? owner : caller;
}
