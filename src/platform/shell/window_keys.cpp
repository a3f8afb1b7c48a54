/*
 * Takes each key event of the window through a fixed order: first the player's own commands, then
 * the modifier keys, then ordinary keys for the movie and the text field with the focus. A key
 * that has run a command is spent, and its repeats and release go no further. Beside this,
 * modifiers that the desktop reports without a held key are latched to a press until it is
 * released, and isModifierDown() counts them in.
 */
#include "platform/shell/window_keys.h"

#include <string>
#include <utility>

#include "foundation/strings/utf.h"
#include "platform/shell/menus/menus.h"
#include "platform/shell/standalone_player.h"

// Pairs the key code that scripts ask for with the desktop's bit for the same modifier.
static constexpr struct {
    int32_t scriptCode;
    uint32_t bit;
} kModifiers[] = {{KeyEvent::kShiftCode, host::kShift},
                  {KeyEvent::kControlCode, host::kCtrl},
                  {KeyEvent::kAltCode, host::kAlt}};

void WindowKeys::latchModifiers(int press, uint32_t modifiers) {
    // Set to zero first, so that a new press of the same key or button keeps nothing from an
    // earlier one. Only modifiers whose own key is not held are added.
    uint32_t& latched = latchedModifiers_[press] = 0;
    for (const auto& modifier : kModifiers)
        if (!isKeyHeld(modifier.scriptCode)) latched |= modifiers & modifier.bit;
}

// Takes the entry out, so a second call for the same press returns 0.
uint32_t WindowKeys::releaseModifiers(int press) {
    const auto latched = latchedModifiers_.extract(press);
    return latched ? latched.mapped() : 0;
}

bool WindowKeys::isModifierDown(int32_t scriptKeyCode) const {
    uint32_t modifiers = eventModifiers;
    // A modifier counts as long as at least one press still has it latched, even if the current
    // event does not carry it.
    for (const auto& [press, latched] : latchedModifiers_) modifiers |= latched;
    for (const auto& modifier : kModifiers)
        if (scriptKeyCode == modifier.scriptCode && modifiers & modifier.bit) return true;
    return false;
}

// Ctrl, Shift and Caps Lock count as keys of their own, Alt does not. False: it is an ordinary key.
bool WindowKeys::sendModifier(const host::KeyInput& input) {
    constexpr uint8_t kCapsLockKey = 0x39;
    KeyEvent event = buildKeyEvent(0, input.key, input.modifiers);
    if (!event.isSpecialKey) return false;
    if (event.key != KeyEvent::kShiftKey && event.key != KeyEvent::kControlKey &&
        event.key != KeyEvent::kOptionKey && event.key != KeyEvent::kCapsLock) {
        return false;
    }
    // True without an event: Alt and repeats are swallowed here and do not reach sendKey().
    if (event.key == KeyEvent::kOptionKey || input.repeat) return true;
    bool down = input.down;
    if (input.key == kCapsLockKey) {
        // Caps Lock reports its state, not its key: the press that turns it on is sent as down,
        // the press that turns it off as up, and releases are dropped.
        if (!input.down) return true;
        down = isKeyHeld(KeyEvent::kCapsLockCode);  // the lock is on
    }
    if (down) {
        player_.keyDown(event);
    } else {
        player_.keyUp(event);
    }
    return true;
}

// 0: there is none, or it is a word of an input method.
static uint32_t onlyCharacter(const std::string& text) {
    char16_t first = 0, second = 0;
    const int length = utf8CharToUtf16(text.data(), text.size(), &first, &second);
    // The first character took fewer bytes than there are, so the text holds more than one.
    if (size_t(length) < text.size()) return 0;
    // Joins a surrogate pair: D83D and DE00 give 0x10000 + 0xF400 + 0x200, which is 0x1F600.
    return second ? 0x10000 + ((first & 0x3FF) << 10) + (second & 0x3FF) : first;
}

void WindowKeys::sendKey(uint32_t character, const host::KeyInput& input) {
    // A word comes from an input method, for which the key has done its work.
    const bool isWord = !character && !input.text.empty();
    KeyEvent event = buildKeyEvent(character, isWord ? host::kNoKey : input.key, input.modifiers);
    event.isRepeated = input.repeat;
    if (!input.down) return player_.keyUp(event);
    if (input.repeat && event.controlOrCommand) return;
    player_.keyDown(event);
    // Reads and clears the flag that tells of a button pressed by this key. The key is remembered,
    // so that its repeats type nothing either, until handle() sees a new press.
    if (std::exchange(player_.devices.keyPressedButton, false)) buttonKeys_.set(input.key);
    if (isWord) {
        player_.deliverKeyToFocus({.word = input.text});
    } else if (!buttonKeys_[input.key]) {
        player_.deliverKeyToFocus(asEditKey(event));
    }
    // Escape ends full screen only after the movie has heard the key, and not at all for a user's
    // program that traps all keys.
    const bool isMoviesOwn = player_.trapsAllKeys && player_.isUsersProgram();
    if (event.isSpecialKey && event.key == KeyEvent::kEscape && player_.fullScreen.isOn() && !isMoviesOwn)
        player_.fullScreen.setForUser(false);
}

host::CommandKeys WindowKeys::commandKeys() const {
    // A copy with mayPlay brought up to date; runCommand() stores it back before it judges the
    // press.
    host::CommandKeys now = commandKeys_;
    now.mayPlay = player_.movieHears() && !player_.writtenField();
    return now;
}

bool WindowKeys::runCommand(const host::KeyInput& input) {
    commandKeys_ = commandKeys();
    // Called even if the movie traps all keys, so that commandKeys_ hears of each press. Its
    // answer holds back shortcuts only; a menu may open regardless.
    const bool mayRun = commandKeys_.press(input.key, heldKeys());
    if (player_.trapsAllKeys || !((mayRun && runShortcut(input, player_)) || openMenuByKey(input, player_)))
        return false;
    if (input.key != host::kNoKey) commandKeys_.noteCommand(input.key);
    return true;
}

// The keys with which a window is closed or full screen ends.
static bool isToLeave(const host::KeyInput& input) {
    const KeyEvent event = buildKeyEvent(0, input.key, input.modifiers);
    return event.isSpecialKey && (event.key == KeyEvent::kEscape || event.key == KeyEvent::kControlKey ||
                                  event.key == KeyEvent::kOptionKey);
}

void WindowKeys::handle(const host::KeyInput& input) {
    const bool isPress = input.down && !input.repeat;
    // Asked before release() below, so that the release of a key that ran a command still counts
    // as spent.
    const bool isSpent = !isPress && commandKeys_.hasRunCommand(input.key);
    if (!input.down) commandKeys_.release(input.key);
    if (isSpent) return;
    if (isPress) {
        player_.fullScreen.userActs();
        beginKey(player_);
        buttonKeys_.reset(input.key);
        if (runCommand(input)) return;
        if (!isToLeave(input)) noteUse(player_);
    }
    // Modifier keys are offered to sendModifier() first; what it declines is an ordinary key.
    if (!sendModifier(input)) sendKey(onlyCharacter(input.text), input);
}
