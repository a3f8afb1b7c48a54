#pragma once

#include "foundation/strings/byte_text.h"
#include "vm1/object/ork1_atom.h"

class Ork1Machine;

// What scripts tell their author, in logs and in a debugger: UTF-8, whatever bytes the movie has for its
// texts.

OwnedText authorText(Ork1Machine& machine, Ork1Atom value);
void trace(Ork1Machine& machine, Ork1Atom value);
