#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "display/display_list.h"
#include "foundation/char_buffer.h"
#include "foundation/interval_timers.h"
#include "foundation/key_event.h"
#include "foundation/name_table.h"
#include "foundation/ptr_array.h"
#include "foundation/rect.h"
#include "foundation/url.h"
#include "memory/edge_record_allocator.h"
#include "memory/member.h"
#include "memory/root_region.h"
#include "raster/raster_client.h"
#include "vm1/ork1_atom.h"

class AssetCache;
class DebuggerSession;
class DeferredJob;
class GradientRampCache;
class MovieThread;
class Ork1ActionStack;
struct Ork1Names;
class Ork1Object;
class PlayerGlobals;
class PlayerVmCore;
class PlayerWorker;
class PolicyFileManager;
class ProfilerOutput;
class RasterTarget;
class ScopedCurrentMovie;
class SecurityManager;
class SettingsManager;
class TimelineThread;
class UrlRequest;

// The records of later subsystems: declared and made by their owners, null until then.
struct ApiState;      // second machine: broadcast lists, render listeners, invalidating contexts
struct BoundText;     // text fields bound to variables
struct FocusState;    // keyboard focus, focus rectangle, caret
struct MediaState;    // sounds that have ended, private sound levels, capture devices
struct NetworkState;  // connections, file transfers, sockets
struct PrintState;

// One player: what shows and runs a movie with everything it loads.
//
// Plain memory, and a root region: collected objects that its fields name, those of the embedded display list
// included, stay alive. Script thread only. Platform operations are virtual; the ones here do nothing
// harmful, so a player runs without a window.
class Player : public GCRootRegion, public RasterClient {
  public:
    explicit Player(PlayerGlobals* globals);
    virtual ~Player();

    // --- player.cpp: life
    void reset();           // as new, for another movie
    void markBadContent();  // drawing stops at its next check, the next play step ends the movie
    int stackExhausted();   // -5 when little native stack is left; the content is then bad. Else 0
    void freeDeferredMovieData();

    // --- levels.cpp
    MovieThread* openLevel(int32_t level, uint32_t flags, bool force);
    void closeLevel(int32_t level);
    MovieThread* findLevel(int32_t level) const;  // null: there is none
    void openUrl(const char* text, bool isFile);
    void gotoFrameAndRun(int32_t frame);
    void rootMovieOpened();  // its header is there: layout, window, frame timer
    void stopMovieActivity(MovieThread* movie);

    // --- play_step.cpp
    void playFrame();
    virtual void updateWindow();
    bool paint(bool render);
    void paintAndPresent();
    void refreshWindow();
    void releaseSurface();
    void runQueuedScripts();  // of both machines, now
    void pause();
    void resume();
    void setActive(bool active);
    void setFrameRate();  // after a change of the root movie's frame period

    // --- script_control.cpp: the first script machine's limits and queues
    bool pushPendingActionContexts();  // contexts for waiting set-up code go on top; true when there was some
    void setScriptDepth(int32_t depth);
    void abortOnRecursionLimit();
    void checkScriptTimeout();
    Ork1Atom eventName(int32_t event) const;
    int32_t eventHandlerIndex(const Ork1Atom& name) const;  // -1: no event has that name

    // --- input.cpp; window pixels
    void mouseMove(int32_t x, int32_t y);
    void mouseDown(int32_t x, int32_t y);
    void mouseUp(int32_t x, int32_t y);
    void mouseWheel(int32_t delta, int32_t x, int32_t y);
    void mouseLeave();
    virtual void keyDown(const KeyEvent& event);
    virtual void keyUp(const KeyEvent& event);
    void setStageFocus(DisplayObject* object, int reason);
    void invalidateFocusRect();
    void resetFocusIfInside(DisplayObject* object);

    // --- drag.cpp
    void startDrag(TimelineThread* clip, bool lockCentre, bool constrain, int32_t left, int32_t top,
                   int32_t right, int32_t bottom);
    void stopDrag();
    void updateDrag(Point mouse);

    // --- quality.cpp
    void setQuality(const char* name);
    void recalcLayout(int mode);
    void notifyStageResize();
    virtual bool isBitmapSizeAllowed(int32_t width, int32_t height, int32_t version) const;

    // --- messages.cpp
    enum MessageKind { kWarning = 2, kError = 3, kNotice = 4 };
    static constexpr int kDamagedContent = 28, kDepthTaken = 29, kNoCharacter = 30;
    virtual void logMessage(MessageKind kind, int number, const char* a = nullptr, const char* b = nullptr,
                            const char* c = nullptr);
    void reportDamagedContent();  // markBadContent() and its message
    void trace(const char* text);
    int movieVersion() const override;  // of the movie whose code runs, else of the root movie

    EdgeRecordAllocator& edgeRecords() override { return *edgeRecords_; }
    bool vectorOutput() const override { return displayList.vectorOutput; }
    void reportEdgeWithoutFill() override { reportDamagedContent(); }

    // --- Owners
    PlayerGlobals* const globals;
    GC* const gc;
    DisplayList displayList;
    IntervalTimerManager timers;
    SecurityManager* securityManager = nullptr;
    PolicyFileManager* policyFileManager = nullptr;
    SettingsManager* settingsManager = nullptr;
    DebuggerSession* debuggerSession = nullptr;
    ProfilerOutput* profilerOutput = nullptr;
    PlayerWorker* worker = nullptr;
    AssetCache* assetCache = nullptr;
    PlayerVmCore* ork2 = nullptr;  // the second script machine
    GradientRampCache* gradientRamps = nullptr;

    // --- Life
    bool closing = false;  // the destructor has begun
    bool resetting = false;
    bool badContent = false;
    bool renderAborted = false;
    bool quitRequested = false;
    bool paused = false;
    bool hasWindow = false;
    bool inPlayStep = false;
    bool playStepGuard = false;
    int32_t modalCount = 0;
    int32_t suspensionCount = 0;

    // --- Movies
    Member<MovieThread> rootMovie;             // level 0, the first of the chain of levels
    Member<MovieThread> currentMovie;          // whose rules hold for names and texts
    Member<MovieThread> codeMovie;             // that owns the running code, or null
    std::vector<MovieThread*> loadedMovies;    // weak: a movie takes itself out
    Member<TimelineThread> destroyedTimeline;  // its object is being destroyed: nothing may be placed in it
    Url url;
    CharBuffer baseUrl;

    // --- First script machine
    const Ork1Names* names = nullptr;  // interned names, events and clip properties
    Ork1ActionStack* operandStack = nullptr;
    Ork1ActionStack* thrownValues = nullptr;
    Ork1Atom* frameRegisters = nullptr;
    int32_t unwindState = 0;  // 1: a thrown value is pending, 2: a return through finally blocks
    bool abortScripts = false;
    bool actionsEnabled = true;
    bool installingClassLibrary = false;
    bool settingUpGlobals = false;
    bool nestedRunFlag = false;  // calls from native code run at once
    bool actionsPending = false;
    bool eventFlagsDirty = false;
    bool ignoreLockroot = false;
    bool useCodepage = false;
    uint16_t actionTicks = 0;
    int32_t scriptDepth = 0;
    int32_t maxScriptDepth = 256;
    int32_t nativeDepth = 0;
    int32_t debugFrameDepth = 0;
    int64_t currentActionAddress = -1;
    uint32_t currentActionOffset = 0;
    int32_t scriptStartTime = 0;  // milliseconds
    int32_t scriptTimeout = 15000;

    // --- Security
    Member<SecurityContext> securityContext;  // of the code that runs; null: full access
    Member<SecurityContext> secondarySecurityContext;
    bool reportSandboxViolations = true;
    bool allowTrustPrompt = true;

    // --- Debugger
    bool workerBusy = false;
    bool breakRequested = false;
    bool showScriptErrors = false;
    int32_t debugFileMode = 2;  // 2: undecided, 1: for the second machine's movies, 0: for the first's
    PtrArray<DeferredJob> deferredJobs;

    // --- Input; twips
    Point mousePosition;
    bool mouseIsDown = false;
    bool mouseHidden = false;
    bool inputBlocked = false;
    HiddenRef<DisplayObject> trackedTarget;
    HiddenRef<DisplayObject> mouseTargets[4];
    struct Drag {
        Member<DisplayObject> object;
        Point lastMouse;
        Rect constraint;  // empty: none
        bool suspended = false;
    } drag;
    KeyEvent lastKeyEvent;
    Member<SecurityContext> lastKeyContext;  // of the object that had the focus

    // --- Stage
    uint32_t stageMode = 0;                   // scale mode in bits 0 to 3, alignment above
    int32_t stageWidth = 0, stageHeight = 0;  // pixels
    Rect zoomRect;
    Rect fullScreenSourceRect;
    bool showMenu = true;
    bool fullScreenAllowed = true;
    int32_t redrawRegionMode = 0;
    int32_t windowMode = 0;  // 3: direct blit, 4: composited by the graphics card
    RasterTarget* presentationSurface = nullptr;

    // --- Quality
    int32_t quality = 2;  // 0 to 2; the antialias scale is 1 << quality
    bool bestQuality = false;
    bool automaticQuality = false;

    // --- Later subsystems
    ApiState* api = nullptr;
    BoundText* boundText = nullptr;
    FocusState* focus = nullptr;
    MediaState* media = nullptr;
    NetworkState* network = nullptr;
    PrintState* print = nullptr;

  private:
    std::unique_ptr<EdgeRecordAllocator> edgeRecords_;
};
