#pragma once

#include <cstdint>
#include <memory>

#include "foundation/geometry/point.h"

class DisplayObject;
class MovieThread;
struct KeyEvent;
class Player;
class TimelineThread;
class UrlRequest;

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
    // 1: scripts are nested too deeply, 8: a script runs too long
    void (*debuggerEvent)(Player& player, int event) = nullptr;
    void (*debuggerText)(Player& player, const char* line) = nullptr;
    Work breakScript = nullptr;  // the running script wants to be stopped here
    // A script's path leads to no clip; `base`, where it began, may be null.
    void (*targetMissing)(Player& player, TimelineThread* base, const char* path) = nullptr;
    void (*profile)(Player& player, int record) = nullptr;

    // --- Network, devices and stored objects, in the order of the play step
    Work servicePolicyFiles = nullptr;
    Work serviceSockets = nullptr;
    Work serviceConnections = nullptr;
    Work serviceFileReferences = nullptr;
    Work serviceLocalConnections = nullptr;
    Work processPanelResponse = nullptr;
    Work serviceMicrophones = nullptr;
    Work serviceCameras = nullptr;
    Work startPendingSounds = nullptr;
    // Keeps the frames with the timeline's stream sound. False: the timeline takes an ordinary step.
    bool (*followStreamSound)(TimelineThread& timeline) = nullptr;
    Work deliverSoundComplete = nullptr;
    void (*pauseSounds)(Player& player, bool pause) = nullptr;
    Work resetMedia = nullptr;  // the old movie's sounds and microphones go, after its clips
    Work flushSharedObjects = nullptr;
    Work endIdlePrintJob = nullptr;
    void (*printClip)(Player& player, const UrlRequest& request) = nullptr;  // the request's target

    Work resetServices = nullptr;    // sounds, stored objects, print jobs and settings of the old movie end
    Work destroyServices = nullptr;  // the player is being destroyed: its machine, managers and records go
    void (*movieStopped)(Player& player, MovieThread& movie) = nullptr;  // its listeners and connections go

    // Starts to load for the request's LoadTarget. Null: only the root movie can be opened, from a file.
    void (*load)(Player& player, std::unique_ptr<UrlRequest> request) = nullptr;

    // --- Second script machine
    void (*pauseWatchdog)(Player& player, bool pause) = nullptr;  // of its scripts' time
    void (*pauseOrk2)(Player& player, bool pause) = nullptr;
    Work dispatchEnterFrame = nullptr;
    Work executeQueued = nullptr;
    Work dispatchRender = nullptr;
    Work stageResized = nullptr;
    void (*activated)(Player& player, bool active) = nullptr;
    enum MouseEvent { kMouseMove, kMouseDown, kMouseUp, kMouseWheel, kMouseLeave };
    void (*mouseEvent)(Player& player, MouseEvent event, DisplayObject* target, int32_t delta) = nullptr;
    void (*keyEvent)(Player& player, const KeyEvent& event, bool down) = nullptr;
    // Before the user moves the focus; either object may be null. True: it stays where it is.
    bool (*keepsFocus)(Player& player, DisplayObject* from, DisplayObject* to, int reason) = nullptr;
    void (*focusChanged)(Player& player, DisplayObject* from, DisplayObject* to) = nullptr;

    // --- Objects in space
    void (*drag3D)(Player& player, DisplayObject& object, Point mouse, bool byCentre) = nullptr;

    // --- Text fields: `field` shows an editable text
    enum TextMouse { kPress, kMove, kRelease };
    void (*textMouse)(DisplayObject& field, TextMouse event, Point pixels) = nullptr;
    void (*scrollSelection)(DisplayObject& field) = nullptr;  // once a frame while the button is held
    void (*showLinkUnderMouse)(Player& player) = nullptr;     // in all text fields, after each mouse event
    void (*textWheel)(DisplayObject& field, int32_t delta) = nullptr;
    bool (*textKey)(DisplayObject& field, const KeyEvent& event) = nullptr;  // true: it used the key
    void (*textFocus)(DisplayObject& field, bool gained, int reason) = nullptr;
    void (*placeCaret)(DisplayObject& field, Point pixels) = nullptr;
    void (*blinkCaret)(DisplayObject& field, bool show) = nullptr;  // show: now, else the other way round
    bool (*isSelectable)(DisplayObject& field) = nullptr;
    bool (*isInput)(DisplayObject& field) = nullptr;  // else Tab passes it over
    bool (*isOverLink)(DisplayObject& field, Point pixels) = nullptr;
    // Bits 1 to 5: cut, copy, paste, clear and select all are possible.
    uint32_t (*editMenuState)(DisplayObject& field) = nullptr;
};
extern PlayerHooks playerHooks;
