#pragma once

#include <cstdint>

#include "foundation/key_event.h"
#include "platform/host/command_keys.h"

// From keys by their place on the keyboard to what movies call them.

// `character`: what the key types, 0 for nothing. `modifiers` are those of the platform's key events.
KeyEvent buildKeyEvent(uint32_t character, uint8_t key, uint32_t modifiers);

// For text fields: Ctrl with X, C, V or A becomes the command that it stands for.
KeyEvent asEditKey(const KeyEvent& event);

// A key with that script code is held down now, or its lock is on.
bool isKeyHeld(int32_t scriptKeyCode);

host::HeldKeys heldKeys();  // now, and the locks that are on

// The keys that write, the arrows and the space bar.
host::HeldKeys gameKeys();
