#pragma once

#include "display/looks.h"
#include "vm1/builtins/native_call.h"

// Accessors that clips, buttons and text fields share. They work on the display object of `this`.
void getFilters(Ork1NativeCall& call);
void setFilters(Ork1NativeCall& call);
void getCacheAsBitmap(Ork1NativeCall& call);
void setCacheAsBitmap(Ork1NativeCall& call);

// Draws the clip anew if it looks otherwise than before. From version 9 on, placement tags leave it alone
// from now on.
void scriptChanged(DisplayObject& clip, const Looks& before);

// A BlendMode by its name or number. False: there is no such mode.
bool parseBlendMode(Ork1Machine& machine, Ork1Atom value, uint8_t* mode);
