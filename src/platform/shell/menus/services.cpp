#include "platform/shell/menus/services.h"

namespace {

bool isMissing(StandalonePlayer&) {
    return false;
}

constexpr MenuService kMissing = {isMissing, isMissing, nullptr};

}  // namespace

const MenuService printService = kMissing;
const MenuService debuggerService = kMissing;
const MenuService settingsService = kMissing;
