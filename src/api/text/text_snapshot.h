#pragma once

#include <memory>

#include "display/text_snapshot.h"
#include "vm2/core/object.h"

namespace ork2 {

class TextSnapshotObject final : public ScriptObject {
  public:
    TextSnapshotObject(VTable* vtable, ScriptObject* prototype);  // only for the player

    std::unique_ptr<TextSnapshot> snapshot;
};

}  // namespace ork2
