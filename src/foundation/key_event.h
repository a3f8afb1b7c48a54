#pragma once

#include <cstdint>

// One key that went down or up, as the player's core receives it.
//
// `key` is a character code, or with `isSpecialKey` one of the numbers of SpecialKey.
struct KeyEvent {
    enum SpecialKey : uint32_t {
        left = 1,
        right = 2,
        home = 3,
        end = 4,
        insert = 5,
        del = 6,
        clearCommand = 7,
        backspace = 8,
        cutCommand = 9,
        copyCommand = 10,
        pasteCommand = 11,
        selectAllCommand = 12,
        enter = 13,
        up = 14,
        down = 15,
        pageUp = 16,
        pageDown = 17,
        tab = 18,
        escape = 19,
        capsLock = 23,
        clear = 24,  // Num Lock on other keyboards
        space = 32,
        f1 = 41,
        f15 = 55,
        shiftKey = 101,
        controlKey = 102,
        optionKey = 104,
    };

    // Some values of scriptKeyCode()
    static constexpr int32_t kShiftCode = 16, kControlCode = 17, kAltCode = 18;
    static constexpr int32_t kCapsLockCode = 20, kNumLockCode = 144, kScrollLockCode = 145;

    uint32_t key = 0;
    int32_t knownScriptKeyCode = -1;  // -1: derived from `key`
    bool isSpecialKey = false;
    bool shift = false;
    bool controlOrCommand = false;
    bool control = false;
    bool option = false;
    bool command = false;
    bool keypad = false;
    uint8_t states[2] = {0, 0};
    uint32_t location = 0;  // 3 for keys of the numeric keypad
    uint32_t lastWord = 0;

    int32_t scriptKeyCode() const;  // the number that scripts compare with
    int32_t characterCode() const;  // 0 for a key that writes nothing
    bool pressesButtons() const { return key == enter || key == space; }
};
