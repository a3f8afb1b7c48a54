#pragma once

#include "api/events/dispatcher.h"

namespace ork2 {

// Of classes written in OD3 whose errors, if nobody listens, name the place in the script that has made them.
class TracedDispatcherObject final : public EventDispatcherObject {
  public:
    TracedDispatcherObject(VTable* vtable, ScriptObject* prototype)
        : EventDispatcherObject(vtable, prototype) {
        captureCreationStack();
    }
};

}  // namespace ork2
