#pragma once

#include "api/display/objects.h"
#include "bitmap/cache/perspective_settings.h"

namespace ork2 {

class TransformObject final : public ScriptObject {
  public:
    using ScriptObject::ScriptObject;

    DisplayObject* displayObject() const { return owner ? owner->nativeObject.get() : nullptr; }

    Member<DisplayObjectObject> owner;
};

class PerspectiveProjectionObject final : public ScriptObject {
  public:
    using ScriptObject::ScriptObject;

    PerspectiveSettings settings;
};

}  // namespace ork2
