#include "platform/linux/menu_bar.h"

#include <cctype>
#include <string_view>

#include "foundation/strings/letter_case.h"
#include "platform/linux/keyboard.h"

namespace host {
namespace {

constexpr uint8_t kReturnKey = 0x24;

bool typesSign(const KeyInput& input, char sign) {
    unsigned char typed = input.text.size() == 1 ? input.text[0] : 0;
    if (input.text.empty() || (input.text[0] & 0x80)) typed = americanSign(input.key);
    return typed != 0 && lowerCaseOf(typed) == lowerCaseOf(static_cast<unsigned char>(sign));
}

bool matches(std::string_view shortcut, const KeyInput& input) {
    uint32_t modifiers = 0;
    for (auto [name, bit] : {std::pair("Ctrl+", kCtrl), std::pair("Shift+", kShift), std::pair("Alt+", kAlt)})
        if (shortcut.starts_with(name)) {
            modifiers |= bit;
            shortcut.remove_prefix(std::string_view(name).size());
        }
    if (shortcut.empty()) return false;
    // Signs such as "+" need Shift on some keyboards and not on others.
    const bool isSign = shortcut.size() == 1 && !std::isalpha(static_cast<unsigned char>(shortcut[0]));
    const uint32_t compared = kCtrl | kAlt | (isSign ? 0 : kShift);
    if ((input.modifiers & compared) != (modifiers & compared)) return false;
    return shortcut == "Return" ? input.key == kReturnKey
                                : shortcut.size() == 1 && typesSign(input, shortcut[0]);
}

}  // namespace

std::vector<Menu>& menuBar() {
    static std::vector<Menu> menus;
    return menus;
}

MenuItem* findMenuItem(int menu, int item) {
    for (Menu& m : menuBar())
        if (m.id == menu)
            for (MenuItem& i : m.items)
                if (i.item == item) return &i;
    return nullptr;
}

void setMenuItem(int menu, int item, bool enabled, bool checked) {
    if (MenuItem* found = findMenuItem(menu, item)) {
        found->enabled = enabled;
        found->checked = checked;
    }
}

int findShortcut(const KeyInput& input) {
    for (const Menu& menu : menuBar())
        for (const MenuItem& item : menu.items)
            if (matches(item.shortcut, input)) return menu.id * 65536 + item.item;
    return 0;
}

}  // namespace host
