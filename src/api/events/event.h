// The objects of zindo.events.Event and of its subclasses, whose further members are slots of scripts.
//
// Nothing clears an event after its dispatch. One that has a target is used up: dispatchEvent sends a clone.
#pragma once

#include "vm2/core/object.h"

namespace ork2 {

class EventObject : public ScriptObject {
  public:
    enum class Phase : uint8_t { kCapturing = 1, kAtTarget = 2, kBubbling = 3 };

    using ScriptObject::ScriptObject;

    bool isStopped() const { return propagationStopped || immediatePropagationStopped; }

    Member<String> type;  // interned; null until the constructor has run
    Member<ScriptObject> target, currentTarget;
    Phase eventPhase = Phase::kAtTarget;
    bool bubbles = false, cancelable = false;
    bool propagationStopped = false, immediatePropagationStopped = false, defaultPrevented = false;
};

class MouseEventObject final : public EventObject {
  public:
    using EventObject::EventObject;

    double localX = 0, localY = 0;  // pixels of the target
};

}  // namespace ork2
