#pragma once

#include <cstdint>

#include "vm1/object/ork1_atom.h"

struct Character;
class DisplayObject;
struct Ork1NativeCall;
class Player;

// How scripts put things into a clip.

// They count depths from the first one that timelines leave to them.
constexpr int32_t kFirstDepth = 16384;
int32_t storedDepth(Ork1NativeCall& call, uint32_t argument);  // wraps around

// In the place of what is at that depth. Null: it cannot be done.
DisplayObject* placeClip(Player& player, DisplayObject& parent, Character* character, Ork1Atom name,
                         int32_t depth, Ork1Object* initObject);
void removeMovieClip(Ork1NativeCall& call);  // `this`, unless a timeline has placed it
