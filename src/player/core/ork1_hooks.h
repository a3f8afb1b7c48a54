#pragma once

#include "vm1/object/ork1_atom.h"

class DisplayObject;
class MovieThread;
class Ork1Machine;
class Ork1Object;
class Player;
class TimelineThread;
class UrlRequest;

// What the player and its clips ask of the first script machine, which fills this in when it is installed.
// Null members: nothing happens, movies play without scripts.
struct Ork1Hooks {
    Ork1Machine* (*create)(Player& player) = nullptr;  // by the player's constructor
    void (*destroy)(Ork1Machine* machine) = nullptr;   // before its collector goes

    // Runs what waits in the display list's queues. `nested`: from native code inside a run, to the end of
    // the context that was pushed for it.
    void (*runActions)(Player& player, bool nested) = nullptr;

    // Whether there is code of more than one domain; else the machine need not check what it accesses.
    void (*domainsDiffer)(Player& player, bool differ) = nullptr;

    // Calls that were put off while a debugged script waited.
    void (*runQueuedCalls)(Player& player) = nullptr;

    // Sends a message to the listeners of a global object: "Key", "Mouse", "Selection" or "Stage".
    void (*broadcast)(Player& player, const char* object, const char* message, const Ork1Atom* arguments,
                      int count) = nullptr;
    // The focus has moved; either may be null. The objects and the listeners of "Selection" hear of it.
    void (*focusChanged)(Player& player, DisplayObject* from, DisplayObject* to) = nullptr;
    void (*printClip)(Player& player, const UrlRequest& request) = nullptr;  // the request's target
    char* (*targetPath)(TimelineThread& clip) = nullptr;  // with "/"; a new text (operator delete[])
    void (*movieOpened)(MovieThread& movie) = nullptr;    // it has its header and its own rights
    void (*movieLoaded)(MovieThread& movie) =
        nullptr;  // nothing more will arrive, and its first frame has run
    void (*refreshEventFlags)(TimelineThread& clip) = nullptr;  // of its script object

    // The interned name for a text of a movie of that version.
    Ork1Atom (*makeName)(Player& player, const char* text, int movieVersion) = nullptr;

    Ork1Object* (*newClipObject)(TimelineThread& clip) = nullptr;
    void (*clearClipObject)(Ork1Object& object) = nullptr;    // of a movie that is used again
    void (*applyInitObject)(TimelineThread& clip) = nullptr;  // the members of clip.pendingInitObject
    void (*initClipClass)(TimelineThread& clip) =
        nullptr;  // runs the constructor of the clip's registered class

    // A member of a clip's script object, or inherited by it, as a boolean. Without one, or when it is
    // undefined, the default.
    bool (*boolMember)(TimelineThread& clip, const char* name, bool defaultValue) = nullptr;
    DisplayObject* (*hitArea)(TimelineThread& clip) = nullptr;  // the clip that its "hitArea" names; or null
};
extern Ork1Hooks ork1Hooks;
