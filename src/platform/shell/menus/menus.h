#pragma once

class StandalonePlayer;
namespace host {
struct KeyInput;
}

// The menus by their numbers. A menu of the bar is brought up to date as it opens.
enum MenuId {
    kHelpMenu = 128,
    kFileMenu,
    kEditMenu,
    kControlMenu,
    kViewMenu,
    kQualityMenu = 192,
    kContextQualityMenu,  // the same, opened from a context menu
    kMovieContextMenu = 13241,
    kTextContextMenu = 13242,
    kLinkContextMenu = 13300,
};

void installMenuBar();
void updateMenu(int menu, StandalonePlayer& player);
void chooseMenuItem(int menu, int item, StandalonePlayer& player);  // of the bar
// True: the key was the shortcut of a command that can be used now, and it has run.
bool runShortcut(const host::KeyInput& input, StandalonePlayer& player);

// Where the user has clicked, in the view. With Alt it also tells the version.
void openContextMenuByMouse(StandalonePlayer& player, int x, int y, bool withVersion);
// Keys open the menu bar, and the context menu of the object that has the keyboard. False: this is none of
// them.
bool openMenuByKey(const host::KeyInput& input, StandalonePlayer& player);
void chooseContextItem(int choice, StandalonePlayer& player);
