#pragma once

#include <memory>
#include <optional>

#include "player/core/context_menu.h"

// What the context menu asks of the script machines; vm1/context_menu.cpp and api/ui/context_menu.cpp answer.
namespace menu_calls {

// The menu that a script has given to an object. Its handlers have run, and may have taken the object away.
struct ScriptMenu {
    BuiltInItems builtIn;
    std::unique_ptr<CustomMenu> custom;
    std::unique_ptr<UrlRequest> link;      // the object is a link
    std::optional<uint32_t> editCommands;  // that the object takes: bits as of Player::editMenuState
};

// None: the object has no menu. `target`: what is under the mouse, `owner` itself or in it.
std::optional<ScriptMenu> ork1Menu(DisplayObject& owner, DisplayObject& target, CaptionCheck isAllowed);
std::optional<ScriptMenu> ork2Menu(DisplayObject& owner, DisplayObject& target, CaptionCheck isAllowed);

}  // namespace menu_calls
