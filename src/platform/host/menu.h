#pragma once

#include <string>
#include <vector>

#include "platform/host/window.h"

// The menu bar, the same one in every window. Main thread only.
//
// Menus and items go by the player's numbers. A shortcut is text like "Ctrl+O"; the layer only shows it:
// every key press goes to WindowEvents::key, and the player asks findShortcut when no movie wants the key.
namespace host {

struct MenuItem {
    int item = 0, command = 0;
    std::string text = {}, shortcut = {};  // text "-": a separator
    bool enabled = true, checked = false;
    int submenu = 0;  // id of the menu that opens here, 0 for none
};

struct Menu {
    int id = 0;
    std::string title;  // empty: only a submenu of others
    std::vector<MenuItem> items;
};

void setMenuBar(const std::vector<Menu>& menus);  // for present and future windows
void openMenuBar(Window* window);                 // for the keyboard; nothing in full screen, which has none
void setMenuItem(int menu, int item, bool enabled, bool checked);

// Opens a menu of its own at that place of the view and returns at once. A choice arrives as menuChosen.
void popUpMenu(Window* window, int x, int y, const Menu& menu);

// menu * 65536 + item of the item with that shortcut, enabled or not; else 0.
int findShortcut(const KeyInput& input);

}  // namespace host
