// The menu that a script gives to an interactive object.
#pragma once

#include "api/events/dispatcher.h"
#include "api/net/url_request.h"

namespace ork2 {

class ContextMenuObject final : public EventDispatcherObject {
  public:
    using EventDispatcherObject::EventDispatcherObject;

    bool isBuiltInItemEnabled(String* name) const;    // without the object that tells so: true
    bool isClipboardItemEnabled(String* name) const;  // without: false

    Member<ScriptObject> builtInItems, clipboardItems;
    Member<URLRequestObject> link;
    Member<ArrayObject> customItems;
    bool clipboardMenu = false;
};

class ContextMenuItemObject final : public EventDispatcherObject {
  public:
    using EventDispatcherObject::EventDispatcherObject;

    Member<String> caption;
    bool separatorBefore = false, enabled = false, visible = false;
};

}  // namespace ork2
