#pragma once

#include "vm1/object/ork1_atom.h"

class DisplayObject;

// The first machine looks for every name in a clip among its children, too. Most names never belonged to a
// display object, and this spares the search for them.
void setClipName(DisplayObject& object, Ork1Atom name);

// Whether a display object may have the name, the case of letters aside. Never wrongly false.
bool mayNameClip(Ork1Atom name);
