#pragma once

#include <cstdint>
#include <string_view>

// One key that went down or up, as the player's core receives it.
//
// `key` is a character code, or with `isSpecialKey` one of the numbers of SpecialKey.
struct KeyEvent {
    enum SpecialKey : uint32_t {
        kLeft = 1,
        kRight = 2,
        kHome = 3,
        kEnd = 4,
        kInsert = 5,
        kDelete = 6,
        kClearCommand = 7,
        kBackspace = 8,
        kCutCommand = 9,
        kCopyCommand = 10,
        kPasteCommand = 11,
        kSelectAllCommand = 12,
        kEnter = 13,
        kUp = 14,
        kDown = 15,
        kPageUp = 16,
        kPageDown = 17,
        kTab = 18,
        kEscape = 19,
        kCapsLock = 23,
        kClear = 24,  // Num Lock on other keyboards
        kSpace = 32,
        kF1 = 41,
        kF15 = 55,
        kShiftKey = 101,
        kControlKey = 102,
        kOptionKey = 104,
    };

    // Some values of scriptKeyCode()
    static constexpr int32_t kShiftCode = 16, kControlCode = 17, kAltCode = 18;
    static constexpr int32_t kCapsLockCode = 20, kNumLockCode = 144, kScrollLockCode = 145;

    uint32_t key = 0;
    int32_t knownScriptKeyCode = -1;  // -1: derived from `key`
    int32_t placeCode = -1;           // by the key's place, for movies from version 10 on; -1: as for others
    bool isSpecialKey = false;
    bool shift = false;
    bool controlOrCommand = false;
    bool control = false;
    bool option = false;
    bool command = false;
    bool keypad = false;
    bool isRepeated = false;  // it has been down for a while
    uint8_t states[2] = {0, 0};
    uint32_t location = 0;       // 3 for keys of the numeric keypad
    std::string_view word = {};  // for a text, in one piece: what several keys have written together

    // The number that scripts compare with, in movies of that version.
    int32_t scriptKeyCode(int movieVersion) const;
    int32_t characterCode() const;  // 0 for a key that writes nothing
    bool pressesButtons() const { return key == kEnter || key == kSpace; }
};
