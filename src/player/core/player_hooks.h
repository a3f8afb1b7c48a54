#pragma once

#include <cstdint>

class DisplayObject;
class MovieThread;
class Player;
class TimelineThread;
class UrlRequest;

// Both with the numbers that a debugger and a profile see.
enum class DebuggerEvent { kRecursionLimit = 1, kEndlessPrototypeChain = 3, kScriptTooLong = 8 };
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

    // --- Debugger and profiler
    bool (*isDebugged)(const Player& player) = nullptr;         // a debugger is attached
    bool (*serviceDebugger)(Player& player) = nullptr;          // true: the movie stands still
    bool (*runsScriptsAtOnce)(const Player& player) = nullptr;  // the debugger or the settings panel asks
    Work serviceWhileHalted = nullptr;
    Work scriptResumed = nullptr;
    Work resetStepping = nullptr;
    Work framePaused = nullptr;  // at the end of each step
    void (*debuggerEvent)(Player& player, DebuggerEvent event) = nullptr;
    void (*debuggerText)(Player& player, const char* line) = nullptr;
    Work breakScript = nullptr;  // the running script wants to be stopped here
    // A script's path leads to no clip; `base`, where it began, may be null.
    void (*targetMissing)(Player& player, TimelineThread* base, const char* path) = nullptr;
    void (*profile)(Player& player, ProfileRecord record) = nullptr;

    // --- Network and devices, in the order of the play step
    Work serviceCameras = nullptr;
    Work endIdlePrintJob = nullptr;
    void (*printClip)(Player& player, const UrlRequest& request) = nullptr;  // the request's target

    Work resetServices = nullptr;    // print jobs of the old movie end
    Work destroyServices = nullptr;  // the player is being destroyed: its machine, managers and records go
    void (*movieStopped)(Player& player, MovieThread& movie) = nullptr;  // its listeners and connections go
};
extern PlayerHooks playerHooks;
