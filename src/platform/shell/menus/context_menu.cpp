/*
 * Builds the context menu of a link, a text or the movie, shows it and carries out what is chosen.
 * openContextMenu gets a model of what lies there, has MenuBuilder turn it into items, and leaves
 * the model and the clicked point with the player before the menu pops up. chooseContextItem picks
 * them up there when an item's number comes back. The range of that number tells a command from a
 * link's item and from one of the movie's own.
 */
#include "player/core/context_menu.h"

#include <algorithm>
#include <iterator>

#include "display/display_list.h"
#include "display/display_object.h"
#include "display/window_pixels.h"
#include "platform/host/menu.h"
#include "platform/shell/menus/commands.h"
#include "platform/shell/menus/menus.h"
#include "platform/shell/standalone_player.h"
#include "player/core/capabilities.h"
#include "player/core/input.h"
#include "player/core/player.h"
#include "player/core/stage_view.h"
#include "player/movie/movie.h"
#include "text/classic/editing/clipboard_text.h"
#include "vm1/object/ork1_object.h"

namespace {

// What an item sends back when it is chosen: a Command, or one of these. The movie's own items count from the
// last.
enum Choice { kOpenLink = 100, kCopyLink, kFirstCustomItem = 700 };

// `leftBy` points to a member of BuiltInItems, so the tables can name a flag while there is no
// model yet.
struct Item {
    const char* text;  // "-": a separator
    Command command{};
    bool BuiltInItems::*leftBy = nullptr;  // the movie can take it out by this; null: it cannot
};

// The separators stand here as if no group were ever taken out; MenuBuilder joins them. Without
// Play, Loop and Rewind, the three between Quality and Print become one.
constexpr Item kMovieItems[] = {{"Zoom In", Command::kZoomIn, &BuiltInItems::zoom},
                                {"Zoom Out", Command::kZoomOut, &BuiltInItems::zoom},
                                {"100%", Command::kActualSize, &BuiltInItems::zoom},
                                {"Show All", Command::kShowAll, &BuiltInItems::zoom},
                                {"-"},
                                {"Quality", Command::kHighQuality, &BuiltInItems::quality},
                                {"-"},
                                {"Play", Command::kPlay, &BuiltInItems::play},
                                {"Loop", Command::kLoop, &BuiltInItems::loop},
                                {"-"},
                                {"Rewind", Command::kRewind, &BuiltInItems::rewind},
                                {"-"},
                                {"Print...", Command::kPrint, &BuiltInItems::print},
                                {"-"}};
constexpr Item kAuthorItems[] = {
    {"Redraw Regions", Command::kRedrawRegions}, {"Debugger...", Command::kDebugger}, {"-"}};
constexpr Item kTextItems[] = {{"Cut", Command::kCut},
                               {"Copy", Command::kCopy},
                               {"Paste", Command::kPaste},
                               {"Delete", Command::kDelete},
                               {"-"},
                               {"Select All", Command::kSelectAll}};
constexpr Item kLastItems[] = {
    {"-"}, {"Settings...", Command::kSettings}, {"About Zindo Player", Command::kAbout}};
constexpr const char *kOpenLinkText = "Open Link in New Window", *kCopyLinkText = "Copy Link";

// Tells whether a caption differs from those in the tables and from the two for links. The
// comparison is exact, capitals included, and "-" is refused as well, since the tables have it.
bool isAllowedCaption(std::string_view caption) {
    auto isIt = [caption](const Item& item) { return caption == item.text; };
    return std::ranges::none_of(kMovieItems, isIt) && std::ranges::none_of(kAuthorItems, isIt) &&
           std::ranges::none_of(kTextItems, isIt) && std::ranges::none_of(kLastItems, isIt) &&
           caption != kOpenLinkText && caption != kCopyLinkText;
}

// Collects items in the order of the calls. It keeps references to the player and the model, so
// both have to outlive it.
class MenuBuilder {
  public:
    MenuBuilder(StandalonePlayer& player, const ContextMenu& model) : player_(player), model_(model) {}

    void add(std::span<const Item> items) {
        for (const Item& item : items) {
            if (*item.text == '-') {
                addSeparator();
            } else if (!item.leftBy || model_.builtIn.*item.leftBy) {
                add(item.text, int(item.command), isEnabled(item), isChecked(item));
                // add has just put the item at the end, so back() is this item and not a separator
                // before it.
                if (item.command == Command::kHighQuality) menu.items.back().submenu = kContextQualityMenu;
            }
        }
    }

    void add(const std::string& text, int choice, bool enabled = true, bool checked = false) {
        // A separator is written only when an item follows it and another came before. So those at
        // either end vanish, and several in a row become one.
        if (separatorIsDue_ && !menu.items.empty()) menu.items.push_back({.text = "-"});
        separatorIsDue_ = false;
        // An item's number is its place in the list from 1 on, separators counted: after one item
        // and a separator, the next is 3.
        menu.items.push_back({.item = int(menu.items.size()) + 1,
                              .command = choice,
                              .text = text,
                              .enabled = enabled,
                              .checked = checked});
    }

    void addSeparator() { separatorIsDue_ = true; }  // between two items only

    host::Menu menu;

  private:
    bool isEnabled(const Item& item) const {
        const int edit = int(item.command) - int(Command::kCut);
        const bool isEdit = edit >= 0 && edit < int(std::size(kTextItems));
        // The model's own mask goes before the player's answer. Its bits begin at 1 for Cut, so
        // Paste, two commands on, reads bit 3.
        if (isEdit && model_.editCommands) return *model_.editCommands >> (edit + 1) & 1;
        return ::isEnabled(item.command, player_);
    }
    bool isChecked(const Item& item) const {
        // This item only opens the menu of qualities, where the check mark belongs.
        return item.command != Command::kHighQuality && ::isChecked(item.command, player_);
    }

    StandalonePlayer& player_;
    const ContextMenu& model_;
    bool separatorIsDue_ = false;
};

void copyLink(const ContextMenu& model, Player& player) {
    // The clipboard gets the address as resolved for the movie, not as the link has it. The model
    // must still own its link here.
    setClipboardText(player.resolveMovieUrl(model.link->url.text()).text.text());
}

}  // namespace

namespace {

// For that object; null: for what lies under the mouse.
void openContextMenu(StandalonePlayer& player, DisplayObject* target, int x, int y, bool withVersion) {
    // On the heap, because the model has to outlast this call until an item is chosen.
    auto model = std::make_unique<ContextMenu>(buildContextMenu(player, target, isAllowedCaption));
    if (!player.window()) return;  // a script has closed it
    MenuBuilder builder(player, *model);
    const bool isLink = model->kind == ContextMenu::Kind::kLink,
               isText = model->kind == ContextMenu::Kind::kText;
    builder.menu.id = isLink ? kLinkContextMenu : isText ? kTextContextMenu : kMovieContextMenu;
    if (isLink) {
        builder.add(kOpenLinkText, kOpenLink);
        builder.add(kCopyLinkText, kCopyLink);
    } else if (model->custom) {
        // The index goes into the choice: the third item is 702, and chooseContextItem takes the
        // 700 off again.
        for (size_t i = 0; i < model->custom->items.size(); ++i) {
            const CustomMenu::Item& item = model->custom->items[i];
            if (item.separatorBefore) builder.addSeparator();
            builder.add(item.caption, kFirstCustomItem + int(i), item.enabled);
        }
        builder.addSeparator();
    }
    if (isText) builder.add(kTextItems);
    if (!isLink && !isText) builder.add(kMovieItems);
    // The debugger decides for the whole group, so Redraw Regions is absent without it too.
    if (!isLink && !isText && player.stageView.showMenu && isEnabled(Command::kDebugger, player))
        builder.add(kAuthorItems);
    builder.add(kLastItems);
    // Disabled, because its 0 is also the number of Command::kOpen.
    if (withVersion) builder.add(kPlayerVersion, 0, false);
    // Model and point are in place before the menu opens, since chooseContextItem reads them.
    // Moving the pointer leaves the model itself where it is, so the builder's reference holds.
    player.contextMenu = std::move(model);
    player.clickedX = x;
    player.clickedY = y;
    host::popUpMenu(player.window(), x, y, builder.menu);
}

// In the middle of the object that has the keyboard; without one, of the view.
void openContextMenuByKey(StandalonePlayer& player) {
    const host::Box view = player.view();
    // The whole view, as left, right, top and bottom; the bounds of a focused object take its
    // place.
    Rect place{0, view.w, 0, view.h};
    DisplayObject* const focused = player.input.focus.object;
    if (focused) {
        Matrix toPixels;
        player.displayList.pixelMatrix(&toPixels);
        focused->focusBounds(&place);
        toPixels.transformRect(place, &place);
    }
    // Both edges added and halved give the middle. An object's bounds are in pixels of the
    // picture, so its density divides them too: from 100 to 300 at density 2 is 400 / 4 = 100 in
    // the view. The clamp keeps the point in the view when the object lies outside.
    const int twice = focused ? 2 * pictureDensity(player) : 2;
    openContextMenu(player, focused, std::clamp((place.xmin + place.xmax) / twice, 0, view.w),
                    std::clamp((place.ymin + place.ymax) / twice, 0, view.h), false);
}

}  // namespace

void openContextMenuByMouse(StandalonePlayer& player, int x, int y, bool withVersion) {
    openContextMenu(player, nullptr, x, y, withVersion);
}

// Returns true if it has opened a menu for the key. In full screen F10 alone gives false, while
// Shift+F10 and the menu key still open the context menu.
bool openMenuByKey(const host::KeyInput& input, StandalonePlayer& player) {
    constexpr uint8_t kF10Key = 0x6D, kMenuKey = 0x6E;
    if (input.modifiers & (host::kCtrl | host::kAlt)) return false;
    const bool hasShift = input.modifiers & host::kShift;
    if (input.key == kMenuKey || (input.key == kF10Key && hasShift)) {
        openContextMenuByKey(player);
        return true;
    }
    if (input.key != kF10Key || player.isFullScreen()) return false;
    host::openMenuBar(player.window());
    return true;
}

void chooseContextItem(int choice, StandalonePlayer& player) {
    // A choice uses the model up: the player no longer has it, and it is deleted when this
    // returns, whichever way that is.
    const std::unique_ptr<ContextMenu> model = std::move(player.contextMenu);
    // While all keys are trapped, only the movie's own items work.
    if (player.trapsAllKeys && choice < kFirstCustomItem) return;
    // Commands act on whatever movie plays now, so they need no model and come before the test of
    // it. The choices below belong to the movie for which the menu was built.
    if (choice < kOpenLink) return run(Command(choice), player, player.clickedX, player.clickedY);
    if (!model || model->movie != player.rootMovie->bytes) return;  // another movie plays by now
    if (choice == kOpenLink) {
        // release() hands the link over; otherwise it would be deleted with the model at the end
        // of this function.
        player.submitRequest(model->link.release());
    } else if (choice == kCopyLink) {
        copyLink(*model, player);
    } else {
        model->custom->choose(size_t(choice - kFirstCustomItem));
    }
}
