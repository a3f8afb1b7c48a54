#pragma once

#include <cstdint>
#include <map>

#include "platform/host/window.h"
#include "platform/shell/key_codes.h"

class StandalonePlayer;

// The keyboard of a player's window: its commands, and what the movie and the text field with the focus hear.
class WindowKeys {
  public:
    explicit WindowKeys(StandalonePlayer& player) : player_(player) {}

    void handle(const host::KeyInput& input);
    host::CommandKeys commandKeys() const;

    // --- Ctrl, Shift and Alt
    //
    // What the desktop says of them counts beside their keys: whoever cannot hold two keys at once presses
    // these first, and has them with the next key or click until that comes up.
    static constexpr int kPrimaryButton = 0x100;  // what is pressed, where it is no key
    void latchModifiers(int press, uint32_t modifiers);
    uint32_t releaseModifiers(int press);
    bool isModifierDown(int32_t scriptKeyCode) const;

    uint32_t eventModifiers = 0;  // of the event that is handled

  private:
    bool runCommand(const host::KeyInput& input);
    void sendKey(uint32_t character, const host::KeyInput& input);
    bool sendModifier(const host::KeyInput& input);

    StandalonePlayer& player_;
    std::map<int, uint32_t> latchedModifiers_;   // by key, or kPrimaryButton
    host::CommandKeys commandKeys_{gameKeys()};  // the movie hears nothing of those that have run one
    host::HeldKeys buttonKeys_;  // held down since they pressed a button of the movie; they type nothing
};
