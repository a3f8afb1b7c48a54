/*
 * Translates a key event into the numbers that scripts see. `scriptKeyCode` names the key and
 * tries its sources in a fixed order, from the place code to the table; `characterCode` names the
 * character written and uses only `key`.
 */
#include "foundation/key_event.h"

namespace {

struct SpecialKeyCode {
    KeyEvent::SpecialKey key;
    int32_t code;
};

constexpr SpecialKeyCode kSpecialKeyCodes[] = {
    {KeyEvent::kLeft, 37},       {KeyEvent::kRight, 39},     {KeyEvent::kHome, 36},
    {KeyEvent::kEnd, 35},        {KeyEvent::kInsert, 45},    {KeyEvent::kDelete, 46},
    {KeyEvent::kBackspace, 8},   {KeyEvent::kEnter, 13},     {KeyEvent::kUp, 38},
    {KeyEvent::kDown, 40},       {KeyEvent::kPageUp, 33},    {KeyEvent::kPageDown, 34},
    {KeyEvent::kTab, 9},         {KeyEvent::kEscape, 27},    {KeyEvent::kCapsLock, 20},
    {KeyEvent::kClear, 144},     {KeyEvent::kSpace, 32},     {KeyEvent::kShiftKey, 16},
    {KeyEvent::kControlKey, 17}, {KeyEvent::kOptionKey, 18},
};

}  // namespace

int32_t KeyEvent::scriptKeyCode(int movieVersion) const {
    constexpr int kFirstWithPlaces = 10;
    // The place code wins even over `knownScriptKeyCode`, but older movies never get it.
    if (movieVersion >= kFirstWithPlaces && placeCode != -1) return placeCode;
    if (knownScriptKeyCode != -1) {
        return knownScriptKeyCode;
    }
    // 'a' (97) gives 65 and 0xE9 gives 0xC9. 0xF7 is the division sign, not a letter, so it stays.
    if (!isSpecialKey) {
        // Letters of Windows-1252 count as their capitals.
        bool small = (key >= 'a' && key <= 'z') || (key >= 0xE0 && key <= 0xFE && key != 0xF7);
        return int32_t(small ? key - 32 : key);
    }
    // The function keys are consecutive in both numberings: kF1 gives 112, kF15 gives 126.
    if (key >= kF1 && key <= kF15) {
        return int32_t(112 + key - kF1);
    }
    for (const SpecialKeyCode& special : kSpecialKeyCodes) {
        if (special.key == key) {
            return special.code;
        }
    }
    // Special keys without an entry, such as the editing commands, keep their own number.
    return int32_t(key);
}

int32_t KeyEvent::characterCode() const {
    if (!isSpecialKey) return int32_t(key);
    constexpr SpecialKeyCode kCharacters[] = {{kDelete, 127}, {kBackspace, 8}, {kEnter, 13},
                                              {kTab, 9},      {kEscape, 27},   {kSpace, 32}};
    for (const SpecialKeyCode& special : kCharacters) {
        if (special.key == key) return special.code;
    }
    return 0;
}
