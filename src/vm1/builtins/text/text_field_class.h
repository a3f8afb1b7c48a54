#pragma once

#include <cstdint>
#include <string>

#include "foundation/geometry/point.h"
#include "vm1/object/ork1_atom.h"

class DisplayObject;
class Ork1Machine;
struct Ork1NativeCall;
class TextField;

// What the natives of TextField, TextFormat and StyleSheet share.

std::string bytesFor(const TextField& field, Ork1Machine& machine, Ork1Atom value);  // of the field's movie

// The field of `this`, with the latest value of its variable; null: it has none.
TextField* thisField(Ork1NativeCall& call);

// An empty field in a clip; its size is in pixels. Null: it cannot be made.
TextField* placeEmptyField(DisplayObject& parent, Ork1Atom name, int32_t depth, int32_t width,
                           int32_t height);

void installFieldProperties(Ork1Object& field);  // into its prototype, with the first field
