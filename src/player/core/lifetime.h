#pragma once

// Where a player stands between its first movie and its own end, whatever it plays.
struct Lifetime {
    bool closing = false;             // the destructor has begun
    bool onlyFinalizersLeft = false;  // the destructor is done: the display list is gone, too
    bool resetting = false;
    bool hasWindow = false;
    bool quitRequested = false;
    bool collectionRequested = false;  // a full one, at the end of the play step
    bool printing = false;             // movies stand still meanwhile
    bool inPlayStep = false;
    double stepStart = 0;  // of the frame that is played; milliseconds
    double frameDue = 0;   // when the next frame is played; milliseconds
};
