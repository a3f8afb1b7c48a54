#pragma once

#include <gtk/gtk.h>

#include <bitset>
#include <cstdint>
#include <map>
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

// What the player will make of key events that still wait.
class KeysAhead {
  public:
    explicit KeysAhead(const Window& window);
    // The shortcut of the command that this one runs, such as "Ctrl+W"; empty: none.
    std::string follow(const GdkEventKey& event);

  private:
    CommandKeys commandKeys_;
    std::map<unsigned, uint8_t> held_;  // by Linux event code
};

}  // namespace host
