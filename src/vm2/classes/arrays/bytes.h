#pragma once

#include "vm2/classes/arrays/elements.h"
#include "vm2/core/object.h"

namespace ork2 {

// What the player's ByteArray is to code, which reads and writes its bytes in place. An index beyond the end
// reads as undefined, and storing there makes it longer.
class BytesObject : public ScriptObject {
  protected:
    BytesObject(VTable* vtable, ScriptObject* prototype) : ScriptObject(vtable, prototype, 0) {
        traits()->flags |= Traits::kHoldsBytes;
    }

    Elements<uint8_t> bytes_;

  private:
    friend struct Layout;
};

}  // namespace ork2
