#pragma once

#include "vm1/ork1_machine.h"

// A movie's function has that movie's rights. The functions of the class library, and natives that movies
// have made, have none of their own: whose rights count is decided here, for each call.

inline bool isLibrarys(const Ork1Object& function) {
    const SecurityContext* const owner = function.securityContext;
    return function.ext->native || (owner && owner->isClone);
}

bool runsLibrary(const Ork1Machine& machine);  // the code that runs is a script of the library

// Before such a function is called. The rights are then those of all whom the call concerns, together.
void askAllConcerned(Ork1Machine& machine, const Ork1Machine::Call& call, const Ork1Object& function,
                     Ork1Atom thisValue);

// Adds the rights of each movie that may use the object, and so can have brought about what is done with it.
void askWhoMayUse(const Ork1Object& object);
