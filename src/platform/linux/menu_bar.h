#pragma once

#include <vector>

#include "platform/host/menu.h"

namespace host {

// The menus that are in force, which the display half shows and the shortcuts are looked up in.
std::vector<Menu>& menuBar();

MenuItem* findMenuItem(int menu, int item);  // null when there is none

}  // namespace host
