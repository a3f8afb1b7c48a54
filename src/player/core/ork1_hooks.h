#pragma once

#include "vm1/ork1_atom.h"

class Ork1Object;
class Player;
class TimelineThread;

// What the player and its clips ask of the first script machine, which fills this in when it is installed.
// Null members: nothing happens, movies play without scripts.
struct Ork1Hooks {
    // Runs what waits in the display list's queues. `nested`: from native code inside a run, to the end of
    // the context that was pushed for it.
    void (*runActions)(Player& player, bool nested) = nullptr;

    // The interned name for a text of a movie of that version.
    Ork1Atom (*makeName)(Player& player, const char* text, int movieVersion) = nullptr;

    Ork1Object* (*newClipObject)(TimelineThread& clip) = nullptr;
    void (*applyInitObject)(TimelineThread& clip) = nullptr;  // the members of clip.pendingInitObject
    void (*initClipClass)(TimelineThread& clip) =
        nullptr;  // runs the constructor of the clip's registered class
};
extern Ork1Hooks ork1Hooks;
