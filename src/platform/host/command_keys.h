#pragma once

#include <bitset>
#include <cstdint>

namespace host {

using HeldKeys = std::bitset<128>;  // by their place on the keyboard

// Which keys may run a command with Ctrl. Whoever holds letters, arrows or the space bar is playing, and Ctrl
// is a key of the game. One that goes down then stays so until it comes up. Keys that have run a command do
// not count: people press Ctrl+C before they have let go of the A.
//
// The player keeps one. Whoever looks at keys before their turn lets a copy follow them.
class CommandKeys {
  public:
    explicit CommandKeys(HeldKeys played = {}) : played_(played) {}  // the keys that games are played with

    // A key goes down while `held` are. False: it runs no command.
    bool press(uint8_t key, HeldKeys held) {
        release(key);
        held.reset(key);
        const bool isPlaying = (held & played_ & ~spent_).any();
        if (key == kControlKey) isControlPlayed_ = isPlaying && mayPlay;
        return !isPlaying && !isControlPlayed_;
    }
    void release(uint8_t key) {
        spent_.reset(key);
        if (key == kControlKey) isControlPlayed_ = false;
    }
    void noteCommand(uint8_t key) { spent_.set(key); }
    bool hasRunCommand(uint8_t key) const { return spent_[key]; }  // and is down since

    // Nobody does who writes: there a letter may be up later than the next Ctrl is down.
    bool mayPlay = true;

  private:
    static constexpr uint8_t kControlKey = 0x37;
    HeldKeys played_, spent_;
    bool isControlPlayed_ = false;
};

}  // namespace host
