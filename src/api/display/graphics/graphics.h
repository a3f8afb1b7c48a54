#pragma once

#include "api/display/objects.h"
#include "display/graphics.h"

namespace ork2 {

// The drawing of a Shape or a Sprite. Only they make one.
class GraphicsObject final : public ScriptObject {
  public:
    GraphicsObject(VTable* vtable, ScriptObject* prototype, DisplayObjectObject* drawnInto)
        : ScriptObject(vtable, prototype), owner(drawnInto) {}

    // Null when the display object has lost its native half. Not to be kept beyond a call of a script.
    Graphics* drawing() const { return owner->nativeObject ? &Graphics::of(*owner->nativeObject) : nullptr; }

    const Member<DisplayObjectObject> owner;
};

}  // namespace ork2
