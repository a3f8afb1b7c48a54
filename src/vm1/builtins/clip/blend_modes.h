#pragma once

#include <cstdint>

#include "vm1/object/ork1_atom.h"

class Ork1Machine;

// A BlendMode by its name or number. False: there is no such mode. In clip_looks.cpp.
bool parseBlendMode(Ork1Machine& machine, Ork1Atom value, uint8_t* mode);
