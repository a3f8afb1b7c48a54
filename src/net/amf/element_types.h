#pragma once

#include "api/integration/toplevel.h"

// How AMF3 names the type of a vector's elements: a class by its alias, and one whose instances need none by
// its own name, as "Date" or "Vector.<String>". Readers that do not know this take such a name for a class
// without an alias, as they do the empty one, and make a vector of objects.

namespace ork2 {

String* elementTypeName(PlayerToplevel& top, Traits* type);         // null: any
ClassClosure* elementTypeNamed(PlayerToplevel& top, String* name);  // null: any

}  // namespace ork2
