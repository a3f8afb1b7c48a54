#pragma once

#include <cstdint>

#include "foundation/clock.h"
#include "memory/member.h"

class Movie;
class Player;
class Ork1ActionContext;

// The first script machine's runs in the movie that is played: how deep they are, since when they last, and
// what ends them. Made anew for each.
struct ScriptRun {
    bool abortScripts = false;
    bool installingClassLibrary = false;
    bool settingUpGlobals = false;
    bool actionsPending = false;  // some were queued since a timer began its call
    bool eventFlagsDirty = false;
    bool ignoreLockroot = false;
    bool useCodepage = false;
    int32_t scriptDepth = 0;
    int32_t maxScriptDepth = 256;
    int32_t nativeDepth = 0;
    int32_t debugFrameDepth = 0;
    // By which the second machine goes: that of the main movie, or where that belongs to the first machine,
    // of the first movie that does not. 0: it has not begun.
    int32_t ork2Version = 0;
    Moment scriptStartTime = Moment::now();
    Moment timerBase = Moment::now();  // from when scripts count their time
    int32_t scriptTimeout = 15000;     // milliseconds
    Member<Movie> codeMovie;           // that owns the running code, or null
    // Its innermost code, while that waits for the second machine.
    const Ork1ActionContext* waiting = nullptr;
};

// Scripts may run on from now for as long as they may, and so may what the engines do for them.
void startScriptTime(Player& player);
