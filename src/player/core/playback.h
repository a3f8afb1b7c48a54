#pragma once

#include <cstdint>

#include "foundation/clock.h"

// How the movie that is played is getting on. Made anew for each.
struct Playback {
    bool badContent = false;  // the next play step ends it
    bool lacksMemory = false;
    bool renderAborted = false;
    bool paused = false;
    bool awaitsMainMovie = false;  // another one, which takes the place of this one before its next frame
    bool updateRequested = false;  // by the event that is being handled: the window shows its effect at once
    int32_t modalCount = 0;
    int32_t suspensionCount = 0;
    Moment modalStart;
    int32_t soundBufferTime = 5;  // seconds of stream sound to wait for
};
