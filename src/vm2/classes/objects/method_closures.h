// Of one method: from receivers to the closures that have been made for them, both held weakly.
#pragma once

#include "memory/member.h"
#include "vm2/core/tables.h"

namespace ork2 {

class MethodClosures final : public WeakKeyHashtable {
  public:
    Member<GCWeakRef> newest;
};

}  // namespace ork2
