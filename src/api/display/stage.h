// The script object of the stage's root. There is one, made by the player; it belongs to the root movie, and
// most of its members are closed to code that may not access that.
#pragma once

#include "api/display/objects.h"

namespace ork2 {

class StageObject final : public DisplayObjectContainerObject {
  public:
    StageObject(VTable* vtable, ScriptObject* prototype) : DisplayObjectContainerObject(vtable, prototype) {
        requirePlacedByPlayer();
    }

    void describeMouse(MouseRules* rules) const override;
};

}  // namespace ork2
