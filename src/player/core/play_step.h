#pragma once

#include "player/core/player_hooks.h"

class Player;

// What happens in one frame, in this order. The player's own lines answer whether the step goes on.
struct PlayStepLine {
    const char* name;
    bool (*run)(Player& player) = nullptr;
    PlayerHooks::Work PlayerHooks::*hook = nullptr;
};
extern const PlayStepLine playStepLines[];
extern const int playStepLineCount;
