#pragma once

#include "foundation/clock.h"
#include "player/core/awaited_files.h"
#include "player/core/collections.h"

// Where a player stands between its first movie and its own end, whatever it plays.
struct Lifetime {
    bool closing = false;             // the destructor has begun
    bool onlyFinalizersLeft = false;  // the destructor is done: the display list is gone, too
    bool resetting = false;
    bool hasWindow = false;
    bool quitRequested = false;
    Collection wantedCollection = Collection::kNone;  // by this play step
    uint64_t lastRareCollection = 0;                  // microseconds
    HeldMemory afterFullCollection;                   // nothing: it was not looked at yet
    bool printing = false;                            // movies stand still meanwhile
    AwaitedFiles awaitedFiles;                        // likewise
    bool inPlayStep = false;
    double stepStart = 0;  // of the frame that is played; milliseconds
    double frameDue = 0;   // when the next frame is played; milliseconds
    Moment streamsPolled;  // when their last turn ended
};
