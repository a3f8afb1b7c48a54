#include "player/core/context_menu.h"

#include <utility>

#include "display/display_list.h"
#include "display/display_object.h"
#include "player/calls/menu.h"
#include "player/calls/text.h"
#include "player/core/devices.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "player/core/stage_view.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "vm1/object/ork1_object.h"

namespace {

// That of the object itself, else of the nearest one around it that has one, but is not around `other`.
std::optional<menu_calls::ScriptMenu> findScriptMenu(DisplayObject& target, CaptionCheck isAllowed,
                                                     const DisplayObject* other = nullptr) {
    for (DisplayObject* owner = &target; owner; owner = owner->parent) {
        if (other && other->isSelfOrDescendantOf(owner)) break;
        auto menu = owner->isOrk2Content() ? menu_calls::ork2Menu(*owner, target, isAllowed)
                                           : menu_calls::ork1Menu(*owner, target, isAllowed);
        if (menu) return menu;
    }
    return {};
}

// The mouse has no target where a movie of the first machine only shows something. Null: nothing is there.
DisplayObject* levelUnderMouse(Player& player) {
    const DisplayObject* const stage = player.displayList.stageRoot;
    DisplayObject* object = player.displayList.objectUnderPoint(player.devices.mousePixels);
    while (object && object->parent != stage) object = object->parent;
    return object;
}

// Clicks go through clips without handlers, like a frame or a tint. A text, a link or a button that they
// reach has its menu there, too.
bool hasMenuBelowClips(DisplayObject& clicked, Point pixels) {
    if (!clicked.isTextField()) return clicked.character->kind == kButtonKind;
    return text_calls::isSelectable(clicked) || text_calls::isOverLink(clicked, pixels);
}

}  // namespace

ContextMenu buildContextMenu(Player& player, DisplayObject* target, CaptionCheck isAllowed) {
    const bool isUnderMouse = !target;
    ContextMenu menu;
    const Movie& movie = *player.rootMovie;
    if (!movie.headerRead() || player.playback.badContent || player.isHeld()) return menu;
    menu.movie = movie.bytes;
    const Point pixels = player.devices.mousePixels;
    DisplayObject* front = nullptr;  // if it has a menu, that comes before the target's
    if (isUnderMouse) {
        target = player.displayList.mouseTargetAt(pixels, true);
        DisplayObject* const clicked = player.displayList.mouseTargetAt(pixels, false);
        if (!target) {
            front = levelUnderMouse(player);
        } else if (clicked && clicked != target && hasMenuBelowClips(*clicked, pixels)) {
            front = std::exchange(target, clicked);
        }
    }
    if (!target) target = movie.displayObject;
    if (!target) return menu;

    auto found = front ? findScriptMenu(*front, isAllowed, target) : std::nullopt;
    if (!found && target->isTextField()) {
        if (isUnderMouse) menu.link = text_calls::linkAt(*target, pixels);
        if (text_calls::isSelectable(*target)) menu.kind = ContextMenu::Kind::kText;
    }
    if (!found) found = findScriptMenu(*target, isAllowed);
    if (found) {
        menu.builtIn = found->builtIn;
        if (found->custom && !found->custom->items.empty()) menu.custom = std::move(found->custom);
        if (found->link) menu.link = std::move(found->link);
        if (menu.kind != ContextMenu::Kind::kText) menu.editCommands = found->editCommands;
        if (menu.editCommands) menu.kind = ContextMenu::Kind::kText;
        player.runQueuedScripts();
    }
    if (menu.link) menu.kind = ContextMenu::Kind::kLink;

    if (player.showsPartFullScreen()) menu.builtIn.zoom = false;
    if (player.rootMovie->frameCount < 2) menu.builtIn.play = menu.builtIn.loop = menu.builtIn.rewind = false;
    if (!player.stageView.showMenu) menu.builtIn = {false, false, false, false, false, false};
    return menu;
}
