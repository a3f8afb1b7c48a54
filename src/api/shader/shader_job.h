// A shader that fills a bitmap or numbers, beside the scripts or at once. While it runs, the player keeps the
// job alive.
#pragma once

#include <memory>

#include "api/events/dispatcher.h"

namespace ork2 {

class ShaderObject;
class ShaderJobWork;

class ShaderJobObject final : public EventDispatcherObject {
  public:
    using EventDispatcherObject::EventDispatcherObject;

    Member<ShaderObject> shader;
    AtomField target = Atom::null();
    int32_t width = 0, height = 0;  // of numbers; a bitmap has its own

    std::shared_ptr<ShaderJobWork> work;  // null until it is started
    AtomField filled = Atom::null();      // the target that it was started with
};

}  // namespace ork2
