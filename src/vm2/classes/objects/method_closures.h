// Of one method: from receivers to the closures that have been made for them, both held weakly.
//
// A library's method works for whoever has taken it (foreign_objects.h). So for each toplevel of another site
// whose code has taken one there is a table of its own behind the first.
#pragma once

#include "memory/member.h"
#include "vm2/core/tables.h"

namespace ork2 {

class MethodClosures final : public WeakKeyHashtable {
  public:
    Member<GCWeakRef> newest;
    Member<MethodClosures> next;
    Member<GCWeakRef> taker;  // null in the first one
};

}  // namespace ork2
