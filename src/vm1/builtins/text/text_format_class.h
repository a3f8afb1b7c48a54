#pragma once

#include "vm1/object/ork1_atom.h"

class Ork1Machine;
struct Ork1NativeCall;
struct ScriptTextFormat;

// TextFormat objects, for the natives that take or answer one.

ScriptTextFormat* textFormatOf(Ork1Atom value);  // lives as long as the object; null: it is none
Ork1Atom newTextFormatObject(Ork1Machine& machine, ScriptTextFormat format);

void getTextExtent(Ork1NativeCall& call);  // text_extent.cpp
