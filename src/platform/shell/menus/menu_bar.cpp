/*
 * Describes the menu bar in tables, hands it to the host and runs what is chosen from it or by a
 * shortcut. After installMenuBar, both sides speak of an item by its menu's id and its number,
 * which findItem turns back into a row with its Command. updateMenu sets what is enabled and
 * checked, and runIfEnabled asks again when a command is about to run. The quality menu that opens
 * from the context menu lives here too, but its commands run with the clicked point.
 */
#include <algorithm>
#include <iterator>

#include "platform/host/menu.h"
#include "platform/shell/menus/commands.h"
#include "platform/shell/menus/menus.h"
#include "platform/shell/standalone_player.h"

namespace {

struct BarItem {
    int item;  // free numbers between two are a separator
    Command command;
    const char* text;
    const char* shortcut = "";
};

constexpr BarItem kFile[] = {{1, Command::kOpen, "Open...", "Ctrl+O"},
                             {2, Command::kClose, "Close", "Ctrl+W"},
                             {4, Command::kPrint, "Print...", "Ctrl+P"},
                             {6, Command::kCreateProjector, "Create Projector..."},
                             {8, Command::kQuit, "Quit", "Ctrl+Q"}};
constexpr BarItem kEdit[] = {{1, Command::kCut, "Cut", "Ctrl+X"},
                             {2, Command::kCopy, "Copy", "Ctrl+C"},
                             {3, Command::kPaste, "Paste", "Ctrl+V"},
                             {4, Command::kDelete, "Delete"},
                             {6, Command::kSelectAll, "Select All", "Ctrl+A"}};
constexpr BarItem kControl[] = {{1, Command::kPlay, "Play", "Ctrl+Return"},
                                {2, Command::kRewind, "Rewind", "Ctrl+R"},
                                {7, Command::kLoop, "Loop", "Ctrl+L"},
                                {9, Command::kDebugger, "Debugger..."}};
constexpr BarItem kView[] = {
    {1, Command::kActualSize, "100%", "Ctrl+1"},        {2, Command::kShowAll, "Show All", "Ctrl+2"},
    {4, Command::kZoomIn, "Zoom In", "Ctrl++"},         {5, Command::kZoomOut, "Zoom Out", "Ctrl+-"},
    {7, Command::kFullScreen, "Full Screen", "Ctrl+F"}, {9, Command::kHighQuality, "Quality"},
    {11, Command::kRedrawRegions, "Redraw Regions"}};
// Has to stay the number of the Quality row in kView, since shownMenu and updateMenu know the row
// by it.
constexpr int kQualityItem = 9;  // of kView: opens the menu below
// Two menus share these rows, one for the bar and one for the context menu. Their ids differ, so
// that chooseMenuItem can tell where a choice comes from.
constexpr BarItem kQuality[] = {{1, Command::kLowQuality, "Low"},
                                {2, Command::kMediumQuality, "Medium"},
                                {3, Command::kHighQuality, "High"}};
constexpr BarItem kHelp[] = {{1, Command::kAbout, "About Zindo Player"}};

struct Menu {
    MenuId id;
    const char* title;  // empty: opens from another menu
    std::span<const BarItem> items;
};
constexpr Menu kMenus[] = {{kFileMenu, "File", kFile},          {kEditMenu, "Edit", kEdit},
                           {kControlMenu, "Control", kControl}, {kViewMenu, "View", kView},
                           {kHelpMenu, "Help", kHelp},          {kQualityMenu, "", kQuality},
                           {kContextQualityMenu, "", kQuality}};

// What else people press for a command, with Ctrl.
constexpr std::pair<const char*, Command> kOtherShortcuts[] = {
    {"=", Command::kZoomIn}, {"_", Command::kZoomOut}, {"0", Command::kActualSize}};

host::Menu shownMenu(const Menu& menu) {
    host::Menu shown{menu.id, menu.title, {}};
    int next = 1;
    for (const BarItem& item : menu.items) {
        // `next` is the number that would follow without a gap. In File, 4 comes when `next` is 3,
        // so a separator goes between. The wider gap from 2 to 7 in Control also gives just one.
        if (item.item > next) shown.items.push_back({.text = "-"});
        host::MenuItem entry{.item = item.item, .text = item.text, .shortcut = item.shortcut};
        if (menu.id == kViewMenu && item.item == kQualityItem) entry.submenu = kQualityMenu;
        shown.items.push_back(entry);
        next = item.item + 1;
    }
    return shown;
}

// Null if the tables have no such menu or no such number in it.
const BarItem* findItem(int menu, int item) {
    for (const Menu& m : kMenus) {
        if (m.id != menu) continue;
        for (const BarItem& i : m.items) {
            if (i.item == item) return &i;
        }
    }
    return nullptr;
}

bool runIfEnabled(Command command, StandalonePlayer& player) {
    // Asked at this moment, because the player may have changed since the menu was last updated.
    // The result says whether the command has run.
    if (!isEnabled(command, player)) return false;
    run(command, player);
    return true;
}

}  // namespace

void installMenuBar() {
    std::vector<host::Menu> menus;
    // The menus without a title go along, so that an item's `submenu` can refer to them by id.
    for (const Menu& menu : kMenus) menus.push_back(shownMenu(menu));
    host::setMenuBar(menus);
}

void updateMenu(int menu, StandalonePlayer& player) {
    for (const Menu& m : kMenus) {
        if (m.id != menu) continue;
        for (const BarItem& item : m.items) {
            // The Quality row has kHighQuality only to be enabled along with it. A check mark
            // would say no more than that the quality is high, so it gets none.
            const bool opensMenu = menu == kViewMenu && item.item == kQualityItem;
            host::setMenuItem(menu, item.item, isEnabled(item.command, player),
                              !opensMenu && isChecked(item.command, player));
        }
    }
}

void chooseMenuItem(int menu, int item, StandalonePlayer& player) {
    const BarItem* found = findItem(menu, item);
    // While all keys are trapped, Quit is the one command that still works from a menu here.
    if (!found || (player.trapsAllKeys && found->command != Command::kQuit)) return;
    // The point makes setQuality turn on bestQuality as well, as for other choices from the
    // context menu.
    if (menu == kContextQualityMenu)
        run(found->command, player, player.clickedX, player.clickedY);
    else
        runIfEnabled(found->command, player);
}

bool runShortcut(const host::KeyInput& input, StandalonePlayer& player) {
    // The menu's id comes in the upper 16 bits and the item's number in the lower ones; 0 means no
    // shortcut. The pair has to be one that installMenuBar gave to the host. A disabled command
    // gives false, as if the key were no shortcut.
    if (const int found = host::findShortcut(input)) {
        return runIfEnabled(findItem(found >> 16, found & 0xFFFF)->command, player);
    }
    // Ctrl has to be down and Alt up. Shift is not looked at, so that a "_" typed with it still
    // zooms out.
    if ((input.modifiers & (host::kCtrl | host::kAlt)) != host::kCtrl) return false;
    for (const auto& [text, command] : kOtherShortcuts) {
        if (input.text == text) return runIfEnabled(command, player);
    }
    return false;
}
