#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "memory/root_region.h"
#include "player/core/url_request.h"

class DisplayObject;
class MovieBytes;
class Player;

// The player's own items that a movie leaves in the menu. Movies name some more that this player does not
// have.
struct BuiltInItems {
    bool zoom = true, quality = true, play = true, loop = true, rewind = true, print = true;
};

// The items that a movie adds. The machine whose objects they are derives from it and keeps them alive: the
// movie plays on while the menu is open, and may take away whatever they belong to.
class CustomMenu : public GCRootRegion {
  public:
    static constexpr size_t kMaxItems = 15;

    struct Item {
        std::string caption;  // UTF-8
        bool separatorBefore, enabled;
    };

    virtual void choose(size_t index) = 0;  // runs its script

    std::vector<Item> items;  // those that are visible

  protected:
    using GCRootRegion::GCRootRegion;
};

// What the user gets for a click with the second button.
struct ContextMenu {
    enum class Kind { kMovie, kText, kLink };

    Kind kind = Kind::kMovie;
    BuiltInItems builtIn;
    std::unique_ptr<CustomMenu> custom;  // null: none
    std::unique_ptr<UrlRequest> link;    // of a link: opens it in a new window
    // That a script takes: bits as of Player::editMenuState. None: those that are possible, as always in a
    // text that can be selected.
    std::optional<uint32_t> editCommands;
    std::shared_ptr<MovieBytes> movie;  // that it was made for
};

// Refuses captions that no item of a movie may have.
using CaptionCheck = bool (*)(std::string_view caption);

// For that object; null: for what lies under the mouse. Scripts that prepare the menu run first.
ContextMenu buildContextMenu(Player& player, DisplayObject* target, CaptionCheck isAllowed);
