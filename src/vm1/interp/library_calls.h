#pragma once

#include "vm1/object/ork1_string.h"
#include "vm1/ork1_machine.h"

// For whom the functions of the class library work, and natives that movies have made. What a movie has
// written has that movie's rights. These have none of their own: each call gives them the rights of all whom
// it concerns, together, and library_calls.cpp tells who that is.

inline bool isLibrarys(const Ork1Object& function) {
    const SecurityContext* const owner = function.securityContext;
    return function.ext->native || (owner && owner->isClone);
}

// The running code is a script of the class library.
bool runsLibrary(const Ork1Machine& machine);

// The call names the function as the library does. Messages from outside may name any function, so there that
// tells nothing.
inline bool isByLibrarysName(const Ork1Machine& machine, const Ork1Machine::Call& call,
                             const Ork1Object& function) {
    return call.by != Ork1Machine::CalledBy::kMessage && call.name.isNonEmptyName() &&
           function.functionName.get().isNonEmptyName() &&
           machine.isSameName(call.name.text(), function.functionName);
}

// What askAllConcerned() leaves to do in all but the usual calls.
void askOthersConcerned(Ork1Machine& machine, const Ork1Machine::Call& call, const Ork1Object& function,
                        Ork1Atom thisValue, bool isByItsName);

// Before a function for which isLibrarys() holds is called: from now on whatever is asked of the player's
// rights is asked of all whom the call concerns. The caller gives the old rights back (CalleeRights).
inline void askAllConcerned(Ork1Machine& machine, const Ork1Machine::Call& call, const Ork1Object& function,
                            Ork1Atom thisValue) {
    const bool isByItsName = machine.domainsDiffer && isByLibrarysName(machine, call, function);
    const bool isCallersOwn = !machine.domainsDiffer || (isByItsName && function.ext->native);
    if (call.sender || !isCallersOwn) askOthersConcerned(machine, call, function, thisValue, isByItsName);
}

// From now on the movies that may use the object are asked, too: any of them can have brought about what is
// done with it.
void askWhoMayUse(const Ork1Object& object);
