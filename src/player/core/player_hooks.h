#pragma once

#include <cstdint>

class DisplayObject;
class MovieThread;
class Player;

// With the numbers that a profile holds.
enum class ProfileRecord : uint8_t {
    kFrameBegin = 0x27,
    kFrameEnd = 0x28,
    kPhaseBegin = 0x29,
    kPhaseEnd = 0x2A,
    kRenderBegin = 0x4B,
    kRenderEnd = 0x4C,
};

// What the player asks of subsystems that build on it; the first script machine's part is in ork1_hooks.h.
// Each owner fills in its members when it is installed. Null: nothing happens.
struct PlayerHooks {
    using Work = void (*)(Player& player);

    void (*profile)(Player& player, ProfileRecord record) = nullptr;

    Work resetServices = nullptr;    // print jobs of the old movie end
    Work destroyServices = nullptr;  // the player is being destroyed: its machine, managers and records go
    void (*movieStopped)(Player& player, MovieThread& movie) = nullptr;  // its listeners and connections go
};
extern PlayerHooks playerHooks;
