#pragma once

#include <memory>

#include "vm1/builtins/native_call.h"

class BitmapFilter;
class DisplayObjectFilterList;

// The classes in zindo.filters, for other native code. Each object has a filter of its own.

std::shared_ptr<BitmapFilter> ork1FilterOfAtom(Ork1Atom value);  // null: it is no filter

// Arrays of new objects, and clones of the filters in an array; what is none is passed over.
Ork1Atom filtersToOrk1Array(Ork1NativeCall& call, const DisplayObjectFilterList& filters);
void filtersFromOrk1Array(Ork1Machine& machine, Ork1Atom array, DisplayObjectFilterList* out);
