// Finds where a loop makes small objects of which nobody knows the last one any more when the next one is
// due. The next one then takes the last one's place in memory, which spares the collector both of them. So it
// is with functions, and with the objects that keep the variables which functions use.
//
// That asks for an object that only this method's variables and operands name. What it is read or changed by
// keeps it there; a call, or a store into another object, does not. But blocks that code seldom enters may do
// as they like: on the way there the makers forget their last objects, which from then on are like any other.
#pragma once

#include "vm2/jit/mir/mir.h"

namespace ork2::jit {

// Gives such makers a variable for the last object (Mir::lastMadeBy).
void findRemaking(Mir& mir);

}  // namespace ork2::jit
