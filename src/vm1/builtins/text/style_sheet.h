#pragma once

#include "vm1/object/ork1_atom.h"

class Ork1Machine;
class TextField;
class TextStyleSheetRef;

// Between a text field and a StyleSheet object, whose member "_styles" holds a TextFormat for each selector.

TextStyleSheetRef* newStyleSheetRef(Ork1Machine& machine, Ork1Atom sheet);
Ork1Atom styleSheetOf(const TextField& field);  // of a field of this machine; undefined: it has none
