#pragma once

#include <optional>

#include "platform/host/system.h"
#include "platform/host/window.h"

class StandalonePlayer;

// A player's window that fills the screen: as the user wishes, and as a movie does. What he has left stays
// left until his next click or key.
class FullScreen {
  public:
    explicit FullScreen(StandalonePlayer& player) : player_(player) {}

    bool isOn() const { return isOn_; }
    void set(bool on);
    void setForUser(bool on);
    void setForMovie(bool on);
    void userActs() { windowWanted_ = false; }

    void keepScreenOn();  // or no longer

  private:
    StandalonePlayer& player_;
    bool isOn_ = false;
    host::Box windowed_;         // the view before that
    bool windowWanted_ = false;  // by the user, who has left full screen
    std::optional<host::AwakeScreen> awakeScreen_;
};
