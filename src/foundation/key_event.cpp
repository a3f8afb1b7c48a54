#include "foundation/key_event.h"

namespace {

struct SpecialKeyCode {
    KeyEvent::SpecialKey key;
    int32_t code;
};

constexpr SpecialKeyCode specialKeyCodes[] = {
    {KeyEvent::left, 37},   {KeyEvent::right, 39},    {KeyEvent::home, 36},       {KeyEvent::end, 35},
    {KeyEvent::insert, 45}, {KeyEvent::del, 46},      {KeyEvent::backspace, 8},   {KeyEvent::enter, 13},
    {KeyEvent::up, 38},     {KeyEvent::down, 40},     {KeyEvent::pageUp, 33},     {KeyEvent::pageDown, 34},
    {KeyEvent::tab, 9},     {KeyEvent::escape, 27},   {KeyEvent::capsLock, 20},   {KeyEvent::clear, 144},
    {KeyEvent::space, 32},  {KeyEvent::shiftKey, 16}, {KeyEvent::controlKey, 17}, {KeyEvent::optionKey, 18},
};

}  // namespace

int32_t KeyEvent::scriptKeyCode() const {
    if (knownScriptKeyCode != -1) {
        return knownScriptKeyCode;
    }
    if (!isSpecialKey) {
        // Letters of Windows-1252 count as their capitals.
        bool small = (key >= 'a' && key <= 'z') || (key >= 0xE0 && key <= 0xFE && key != 0xF7);
        return int32_t(small ? key - 32 : key);
    }
    if (key >= f1 && key <= f15) {
        return int32_t(112 + key - f1);
    }
    for (const SpecialKeyCode& special : specialKeyCodes) {
        if (special.key == key) {
            return special.code;
        }
    }
    return int32_t(key);
}

int32_t KeyEvent::characterCode() const {
    if (!isSpecialKey) return int32_t(key);
    constexpr SpecialKeyCode kCharacters[] = {{del, 127}, {backspace, 8}, {enter, 13},
                                              {tab, 9},   {escape, 27},   {space, 32}};
    for (const SpecialKeyCode& special : kCharacters) {
        if (special.key == key) return special.code;
    }
    return 0;
}
