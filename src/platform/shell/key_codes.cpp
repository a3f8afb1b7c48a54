/*
 * Turns a key's place on the keyboard and the character that it types into the event that movies
 * get, and tells which keys are held. Two tables drive it: kScriptCodes gives a place its script
 * code, and kClasses says how a key counts. buildKeyEvent joins both with the typed character;
 * asEditKey can then turn the finished event into an editing command. heldKeys reads the state of
 * the keyboard, isKeyHeld searches that by script code, and gameKeys picks its keys by kClasses
 * alone. Nothing is kept between calls.
 */
#include "platform/shell/key_codes.h"

#include <cctype>
#include <utility>

#include "platform/host/window.h"

namespace {

// Keys are numbered 0 to 127. This sizes kScriptCodes and the map of held keys, 128 / 8 = 16 bytes
// at one bit a key, so a key used as an index has to stay below it.
constexpr int kKeys = 128;

// What scripts call each key; 0: nothing.
constexpr uint8_t kScriptCodes[kKeys] = {
    0x41, 0x53, 0x44, 0x46, 0x48, 0x47, 0x5A, 0x58, 0x43, 0x56, 0x00, 0x42, 0x51, 0x57, 0x45, 0x52,
    0x59, 0x54, 0x31, 0x32, 0x33, 0x34, 0x36, 0x35, 0xBB, 0x39, 0x37, 0xBD, 0x38, 0x30, 0xDD, 0x4F,
    0x55, 0xDB, 0x49, 0x50, 0x0D, 0x4C, 0x4A, 0xDE, 0x4B, 0xBA, 0xDC, 0xBC, 0xBF, 0x4E, 0x4D, 0xBE,
    0x09, 0x20, 0xC0, 0x08, 0x0D, 0x1B, 0x00, 0x11, 0x10, 0x14, 0x12, 0x11, 0x10, 0x00, 0x11, 0x00,
    0x00, 0x6E, 0x00, 0x6A, 0x00, 0x6B, 0x00, 0x90, 0x00, 0x00, 0x00, 0x6F, 0x0D, 0x00, 0x6D, 0x00,
    0x00, 0x00, 0x60, 0x61, 0x62, 0x63, 0x64, 0x65, 0x66, 0x67, 0x00, 0x68, 0x69, 0x00, 0x00, 0x00,
    0x74, 0x75, 0x76, 0x72, 0x77, 0x78, 0x00, 0x7A, 0x00, 0x7C, 0x00, 0x7D, 0x00, 0x79, 0x00, 0x7B,
    0x00, 0x7E, 0x2D, 0x24, 0x21, 0x2E, 0x73, 0x23, 0x71, 0x22, 0x70, 0x25, 0x27, 0x28, 0x26, 0x00,
};

enum KeyKind : uint8_t {
    kPlain,      // stands for the character that it types
    kFixedCode,  // the same, and `code` is its script code in every movie
    kSpecial,    // `code` is a special key's number
    kKeypad,     // `code` is its character
};
// How one key counts. What `code` means depends on `kind`; 0 is no code, and then the typed
// character stands for the key.
struct KeyClass {
    uint8_t key, code;
    KeyKind kind;
};
// The kFixedCode rows repeat what kScriptCodes has for the key: 0x12 has 49 here and 0x31, the
// same number, there. Change both together, since events take the code from here and isKeyHeld
// takes it from the other table.
constexpr KeyClass kClasses[] = {
    {0x12, 49, kFixedCode},
    {0x13, 50, kFixedCode},
    {0x14, 51, kFixedCode},
    {0x15, 52, kFixedCode},
    {0x16, 54, kFixedCode},
    {0x17, 53, kFixedCode},
    {0x18, 187, kFixedCode},
    {0x19, 57, kFixedCode},
    {0x1A, 55, kFixedCode},
    {0x1B, 189, kFixedCode},
    {0x1C, 56, kFixedCode},
    {0x1D, 48, kFixedCode},
    {0x1E, 221, kFixedCode},
    {0x21, 219, kFixedCode},
    {0x24, KeyEvent::kEnter, kSpecial},
    {0x27, 222, kFixedCode},
    {0x29, 186, kFixedCode},
    {0x2A, 220, kFixedCode},
    {0x2B, 188, kFixedCode},
    {0x2C, 191, kFixedCode},
    {0x2F, 190, kFixedCode},
    {0x30, KeyEvent::kTab, kSpecial},
    {0x31, KeyEvent::kSpace, kSpecial},
    {0x32, 192, kFixedCode},
    {0x33, KeyEvent::kBackspace, kSpecial},
    {0x34, 13, kPlain},
    {0x35, KeyEvent::kEscape, kSpecial},
    {0x37, KeyEvent::kControlKey, kSpecial},
    {0x38, KeyEvent::kShiftKey, kSpecial},
    {0x39, KeyEvent::kCapsLock, kSpecial},
    {0x3A, KeyEvent::kOptionKey, kSpecial},
    {0x3B, KeyEvent::kControlKey, kSpecial},
    {0x3C, KeyEvent::kShiftKey, kSpecial},
    {0x3D, KeyEvent::kOptionKey, kSpecial},
    {0x3E, KeyEvent::kControlKey, kSpecial},
    {0x41, '.', kKeypad},
    {0x43, '*', kKeypad},
    {0x45, '+', kKeypad},
    {0x47, KeyEvent::kClear, kSpecial},
    {0x4B, '/', kKeypad},
    {0x4C, KeyEvent::kEnter, kSpecial},
    {0x4E, '-', kKeypad},
    {0x51, '=', kKeypad},
    {0x52, '0', kKeypad},
    {0x53, '1', kKeypad},
    {0x54, '2', kKeypad},
    {0x55, '3', kKeypad},
    {0x56, '4', kKeypad},
    {0x57, '5', kKeypad},
    {0x58, '6', kKeypad},
    {0x59, '7', kKeypad},
    {0x5B, '8', kKeypad},
    {0x5C, '9', kKeypad},
    {0x60, KeyEvent::kF1 + 4, kSpecial},
    {0x61, KeyEvent::kF1 + 5, kSpecial},
    {0x62, KeyEvent::kF1 + 6, kSpecial},
    {0x63, KeyEvent::kF1 + 2, kSpecial},
    {0x64, KeyEvent::kF1 + 7, kSpecial},
    {0x65, KeyEvent::kF1 + 8, kSpecial},
    {0x67, KeyEvent::kF1 + 10, kSpecial},
    {0x69, KeyEvent::kF1 + 12, kSpecial},
    {0x6B, KeyEvent::kF1 + 13, kSpecial},
    {0x6D, KeyEvent::kF1 + 9, kSpecial},
    {0x6F, KeyEvent::kF1 + 11, kSpecial},
    {0x71, KeyEvent::kF1 + 14, kSpecial},
    {0x72, KeyEvent::kInsert, kSpecial},
    {0x73, KeyEvent::kHome, kSpecial},
    {0x74, KeyEvent::kPageUp, kSpecial},
    {0x75, KeyEvent::kDelete, kSpecial},
    {0x76, KeyEvent::kF1 + 3, kSpecial},
    {0x77, KeyEvent::kEnd, kSpecial},
    {0x78, KeyEvent::kF1 + 1, kSpecial},
    {0x79, KeyEvent::kPageDown, kSpecial},
    {0x7A, KeyEvent::kF1, kSpecial},
    {0x7B, KeyEvent::kLeft, kSpecial},
    {0x7C, KeyEvent::kRight, kSpecial},
    {0x7D, KeyEvent::kDown, kSpecial},
    {0x7E, KeyEvent::kUp, kSpecial},
};

KeyClass classOf(uint8_t key) {
    for (const KeyClass& c : kClasses) {
        if (c.key == key) return c;
    }
    // Keys without a row, the letters among them, need nothing but their character.
    return {key, 0, kPlain};
}

}  // namespace

// Settles what the key is called, then its script code, and last corrects both if the key typed
// something other than what it stands for. An 'a' typed at 0x00 gives key 97 and
// knownScriptKeyCode 65, and needs no correction. `key` has to be below kKeys, as it indexes the
// table.
KeyEvent buildKeyEvent(uint32_t character, uint8_t key, uint32_t modifiers) {
    constexpr uint32_t kLastWithCode = 0xFF;  // other characters tell scripts nothing about their key
    const KeyClass found = classOf(key);
    // Without this test such a key would still report its digit; with it, event.key becomes the
    // character, which is 0.
    const bool isUnlocked = found.kind == kKeypad && !character;  // the 5, while the others are arrows
    KeyEvent event;
    event.key = found.code && found.kind != kFixedCode && !isUnlocked ? found.code : character;
    event.isSpecialKey = found.kind == kSpecial;
    event.keypad = found.kind == kKeypad;
    event.location = event.keypad ? 3 : 0;
    // Signs have the numbers of arrows and other keys. Some keyboards have them where others have letters.
    const bool isSign = character < 0x80 && !std::isalnum(int(character));
    // A ';' typed at 0x0C, whose table code 0x51 is Q, is such a sign: it gets knownScriptKeyCode
    // 0 and placeCode 81 below. A character of 0 counts as a sign too, being below 0x80 and
    // neither letter nor digit.
    const bool isSignForLetter = isSign && found.kind == kPlain && std::isalpha(kScriptCodes[key]);
    // Letters come first, so that they win over the place and the kind of the key. Clearing 0x20
    // makes 'a', 0x61, the same 65 as 'A'.
    if (character < 0x80 && std::isalpha(int(character))) {
        event.knownScriptKeyCode = int32_t(character & ~0x20u);  // wherever the keyboard has the letter
    } else if (found.kind == kFixedCode) {
        event.knownScriptKeyCode = found.code;
    } else if (key == host::kNoKey) {
        // Without a place there is nothing to look up: signs, and no character at all, get 0;
        // digits and characters beyond ASCII get -1.
        event.knownScriptKeyCode = isSign ? 0 : -1;
    } else if (character > kLastWithCode || event.keypad) {
        // Here the place decides for certain. A '1' typed on the keypad at 0x53 gives 0x61, which
        // is 97, and not the 49 of the other 1.
        event.knownScriptKeyCode = kScriptCodes[key];
    } else {
        if (isSignForLetter) event.knownScriptKeyCode = 0;
        event.placeCode = kScriptCodes[key];
    }
    // The key typed something other than what it stands for. If the keypad's 0x41 types ','
    // instead of '.', the key becomes 44, while `keypad`, `location` and the script code 110 stay.
    if (character && character != event.key) {
        // The space bar ends accents, and keypads differ by country. Any other special key has only ended the
        // work of an input method: no form is to be sent for that.
        if (event.isSpecialKey) event.knownScriptKeyCode = event.key == KeyEvent::kSpace ? ' ' : 0;
        event.placeCode = -1;
        event.key = character;
        event.isSpecialKey = false;
    }
    event.shift = modifiers & host::kShift;
    event.command = event.controlOrCommand = modifiers & host::kCtrl;
    event.option = modifiers & host::kAlt;
    event.states[1] = 1;
    return event;
}

// Special keys, keys without Ctrl and keys with Alt pass unchanged. A command is a fresh event
// with two fields set, so the modifiers and script codes of the old one do not go along.
KeyEvent asEditKey(const KeyEvent& event) {
    constexpr std::pair<char, KeyEvent::SpecialKey> kShortcuts[] = {{'x', KeyEvent::kCutCommand},
                                                                    {'c', KeyEvent::kCopyCommand},
                                                                    {'v', KeyEvent::kPasteCommand},
                                                                    {'a', KeyEvent::kSelectAllCommand}};
    if (event.isSpecialKey || !event.command || event.option) return event;
    for (const auto& [letter, command] : kShortcuts) {
        // Setting 0x20 folds capitals: 'X', 0x58, becomes 'x', 0x78, so Shift and Caps Lock make
        // no difference.
        if ((event.key | 0x20) == uint32_t(letter)) return {.key = command, .isSpecialKey = true};
    }
    return event;
}

host::HeldKeys heldKeys() {
    uint8_t map[kKeys / 8];
    host::keyMap(map);
    host::HeldKeys held;
    // Eight keys to a byte, the lowest bit first: key 0x31 is bit 1 of byte 6.
    for (int key = 0; key < kKeys; ++key) held[key] = map[key >> 3] >> (key & 7) & 1;
    return held;
}

bool isKeyHeld(int32_t scriptKeyCode) {
    const host::HeldKeys held = heldKeys();
    for (int key = 0; key < kKeys; ++key) {
        // 0 marks the keys that have no code and would match any of them, so it is never held.
        // Keys can share a code: 16 is at 0x38 and at 0x3C, and either is enough.
        if (scriptKeyCode && kScriptCodes[key] == scriptKeyCode && held[key]) return true;
    }
    return false;
}

host::HeldKeys gameKeys() {
    host::HeldKeys keys;
    // Starts with everything and takes keys out, so a key without a row in kClasses stays in.
    keys.set().reset(host::kNoKey);
    for (const KeyClass& c : kClasses) {
        const bool isArrow = c.code == KeyEvent::kLeft || c.code == KeyEvent::kRight ||
                             c.code == KeyEvent::kUp || c.code == KeyEvent::kDown;
        // Only special keys are taken out; on the keypad `code` is a character, so comparing it
        // with the arrows would mean nothing.
        if (c.kind == kSpecial && !isArrow && c.code != KeyEvent::kSpace) keys.reset(c.key);
    }
    return keys;
}
