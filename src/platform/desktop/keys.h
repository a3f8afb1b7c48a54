#pragma once

#include <gtk/gtk.h>

#include <bitset>
#include <cstdint>
#include <string>

#include "platform/host/window.h"

namespace host {

// A key that the player has heard going down, and not yet coming up.
struct HeardKey {
    unsigned code;  // Linux event code
    uint8_t key;
    std::string text;
};

constexpr size_t kKeyCodes = 248;  // that X11 has, as Linux event codes

void connectKeys(Window* window);

// When the keyboard comes back to a window: brings up to date which keys are down, and tells the player of
// those that have come up elsewhere.
void askForHeldKeys(GtkWidget* window);
void tellMissedReleases(Window* window);

std::bitset<kKeyCodes> keysDown();  // by Linux event code
uint32_t modifiersOf(guint state);

// Which keys but modifiers will be down once events that still wait have been handled, and whether Ctrl will
// then belong to a game.
class KeysAhead {
  public:
    explicit KeysAhead(const Window& window);
    bool follow(const GdkEventKey& event);  // true: this key goes down, and may be a command with Ctrl

  private:
    const bool isWritten_;  // nobody plays while he writes
    bool controlIsKept_;
    std::bitset<kKeyCodes> down_;  // by Linux event code
};

}  // namespace host
