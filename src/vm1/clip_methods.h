#pragma once

#include "vm1/object/ork1_atom.h"

class Ork1Machine;

// Clips of another site have the same built-in methods as the caller's own. So he calls his own, which work
// with his rights and reach what he hands them; those of the clip work for both sites.

// False: his class MovieClip has no such method, or a script's.
bool findOwnClipMethod(Ork1Machine& machine, Ork1Atom name, Ork1Atom* function);
