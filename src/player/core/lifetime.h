#pragma once

#include "player/core/awaited_files.h"

// Where a player stands between its first movie and its own end, whatever it plays.
struct Lifetime {
    bool closing = false;             // the destructor has begun
    bool onlyFinalizersLeft = false;  // the destructor is done: the display list is gone, too
    bool resetting = false;
    bool hasWindow = false;
    bool quitRequested = false;
    // At the end of the play step: a full collection; or one that leaves what may still do something by
    // itself, though no script knows it.
    bool collectionRequested = false, searchRequested = false;
    bool printing = false;      // movies stand still meanwhile
    AwaitedFiles awaitedFiles;  // likewise
    bool inPlayStep = false;
    double stepStart = 0;  // of the frame that is played; milliseconds
    double frameDue = 0;   // when the next frame is played; milliseconds
};
