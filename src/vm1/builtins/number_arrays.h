#pragma once

#include <span>

#include "vm1/object/ork1_atom.h"

class Ork1Machine;

// Between arrays of scripts and the floats of native records.

// Places beyond the array's length become 0. False: the value is no object, and `out` stays. Scripts may run.
bool ork1ArrayToFloats(Ork1Machine& machine, Ork1Atom array, std::span<float> out);
Ork1Atom floatsToOrk1Array(Ork1Machine& machine, std::span<const float> values);
