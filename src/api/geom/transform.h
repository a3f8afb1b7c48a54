#pragma once

#include <memory>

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

    // Repaints the display object that it was read from, unless its settings are as they were.
    void changedFrom(const PerspectiveSettings& before);

    std::shared_ptr<PerspectiveSettings> settings = std::make_shared<PerspectiveSettings>();
    Member<DisplayObjectObject> owner;  // shares the settings; null for one that a script has made
};

}  // namespace ork2
