#pragma once

#include "vm1/ork1_object.h"

// The members "constructor" and "__proto__" of an object that has just been made. It has no others, no
// prototype whose setters could take a value, and nobody who watches it, so none of what
// Ork1Object::putMember() asks needs asking. False: nothing was done, because the object is not such a simple
// one.
bool startMembers(Ork1Object& object, Ork1Atom constructor, Ork1Atom proto);
