#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <span>
#include <vector>

#include "foundation/geometry/rect.h"
#include "foundation/strings/char_buffer.h"
#include "foundation/url.h"
#include "memory/member.h"
#include "memory/root_region.h"
#include "player/core/player_worker.h"
#include "raster/raster_client.h"
#include "vm1/object/ork1_atom.h"

class AssetCache;
class DebuggerSession;
class DisplayList;
class DisplayObject;
class EdgeRecordAllocator;
class ExternalInterfaceBridge;
class IntervalTimerManager;
class MovieBytes;
class Movie;
class Ork1Machine;
class Ork1Object;
class PlatformFileStream;
class PlayerGlobals;
class PolicyFileManager;
class PrintSession;
class ProfilerOutput;
class RasterTarget;
class SecurityContext;
class SecurityManager;
class Timeline;
class UrlRequest;
struct KeyEvent;
struct PageRange;
struct StageMode;
enum class Message : int;  // messages.h
namespace ork2 {
class PlayerVmCore;
}
namespace text_calls {
enum class Mouse;
}

// What subsystems keep for a player. Each declares its record and makes it on first use.
struct BoundText;       // text fields bound to variables
struct MediaState;      // sounds that have ended, private sound levels, capture devices
struct NetworkState;    // file transfers, sockets
struct PrintState;      // the print job of a script
struct ShaderState;     // shader jobs that run
struct StorageState;    // stored objects, local connections, the settings panel
struct StreamingState;  // connections and streams that have something to do

// What the player itself keeps, by what it is about; each in player/core/<its name>.h, for those who ask it.
// These are made anew for each movie:
struct Input;      // what the mouse and the keys are on
struct Playback;   // frames, pauses, damage
struct Rights;     // of the running code
struct ScriptRun;  // the first script machine's depth and time
struct StageView;  // how the movie wants its stage to be shown
// These outlast the movies:
struct Debugging;
struct Devices;      // where the mouse is
struct Lifetime;     // from the first movie to the player's end
struct Permissions;  // what a page around the player could restrict
struct Rendering;    // surface and quality

// What a key does in a text field; the actions are the text field's numbers.
struct TextKeyBinding {
    enum Modifier : uint8_t { kShift = 1, kCtrl = 4, kAlt = 8 };
    uint8_t key;  // KeyEvent::SpecialKey
    uint8_t modifiers;
    uint8_t action;
};

CharBuffer fileUrl(const char* path);  // "file://" and the absolute path, escaped

// One player: what shows and runs a movie with everything it loads.
//
// Plain memory, and a root region: collected objects that its fields and records name stay alive. Script
// thread only. Platform operations are virtual; the ones here do nothing harmful, so a player runs without a
// window. What the layers above do for it stands in player/calls/.
class Player : public GCRootRegion, public RasterClient {
  private:
    // First, so that they go last: finalizers ask the records, and give edges back to the renderer.
    struct Records;
    const std::unique_ptr<Records> records_;
    std::unique_ptr<EdgeRecordAllocator> edgeRecords_;
    std::unique_ptr<GC> collector_;
    std::unique_ptr<DisplayList> displayList_;
    const std::unique_ptr<IntervalTimerManager> timers_;

  public:
    explicit Player(PlayerGlobals* globals);
    virtual ~Player();

    // --- player.cpp: life
    // As new, for another movie. While a script runs it only marks the content as bad, and the next play step
    // resets the player.
    void reset();
    void markBadContent();       // drawing stops at its next check, the next play step ends the movie
    void stopForLackOfMemory();  // the same, and the scripts of both machines end
    int stackExhausted();        // -5 when little native stack is left; the content is then bad. Else 0
    // A movie that goes away leaves its bytes here while scripts run, because these may lie in them.
    void holdMovieData(std::shared_ptr<MovieBytes> bytes);
    void freeDeferredMovieData();  // when the outermost run has ended
    // While a dialog waits for the user: the play step and all input rest, and so does the scripts' time
    // limit.
    void beginModal();
    void endModal();
    void forgetObject(DisplayObject* object);  // by the object's destructor
    // A script of another debugged player waits, or one of this one: nothing of this movie may move.
    bool isHeld() const { return PlayerWorker::waits() && worker.isRunning(); }

    // --- levels.cpp
    static constexpr int32_t kLastMovieLevel = 0x7EFFFFFC;  // those above are the player's own
    // An empty movie in the place of what was there; until its header has come it belongs to `loader`. Level
    // 0 resets the player. Null: the place is gone.
    Movie* openLevel(int32_t level, SecurityContext* loader = nullptr);
    Movie* openClip(DisplayObject& clip, SecurityContext* loader);
    void closeLevel(int32_t level);
    Movie* findLevel(int32_t level) const;  // null: there is none
    // Of "_level3"; -1: it names no level. `whole`: nothing but a "/" may follow.
    int32_t levelNumber(const char* text, bool whole = false) const;
    // Opens a movie in level 0; `text` is a path, or a URL unless `isFile`. False: the file cannot be read.
    // What comes from the network arrives later.
    bool openUrl(const char* text, bool isFile);
    // A movie in level 0 that lies in an open file, from its position on.
    bool playFile(PlatformFileStream& file, uint32_t length, const char* address);
    void gotoFrameAndRun(int32_t frame);
    void rootMovieOpened();  // its header is there: layout, window, frame timer
    void stopMovieActivity(Movie* movie);

    // --- play_step.cpp
    void playFrame();         // at each tick of the frame timer, ten times a frame
    void runQueuedScripts();  // of both machines, now
    void pause();
    void resume();
    void setActive(bool active);
    void setFrameRate();  // after a change of the root movie's frame period

    // --- window.cpp
    virtual void updateWindow();
    bool paint(bool render);  // false: there is nothing to paint on
    void paintAndPresent();
    void refreshWindow();  // when there is one
    void releaseSurface();
    void redrawDirtyRects();

    // --- script_control.cpp: the first script machine's limits and queues
    void runActions(bool nested);      // runs what waits in its queues; a debugger may put it off
    bool pushPendingActionContexts();  // contexts for waiting set-up code go on top; true when there was some
    void setScriptDepth(int32_t depth);
    void abortOnRecursionLimit();
    void checkScriptTimeout();
    Ork1Atom eventName(int32_t event);
    int32_t eventHandlerIndex(const Ork1Atom& name);  // of an interned name; -1: no event has it
    void setWorkerBusy(bool busy);
    void requestDebuggerBreak();
    int32_t suspendForDebugger();  // 0: the script must end
    void resumeFromDebugger(bool abort);

    // --- mouse.cpp; window pixels
    void mouseMove(int32_t x, int32_t y);
    void mouseDown(int32_t x, int32_t y);
    void mouseUp(int32_t x, int32_t y);
    void mouseWheel(int32_t delta, int32_t x, int32_t y);
    void mouseLeave();
    void contextClick(int32_t x, int32_t y);
    enum Cursor { kNoChange, kArrow, kPointingHand, kOpenHand, kIBeam, kHiddenCursor };
    Cursor updateCursor();               // what the pointer should look like
    bool setMouseVisible(bool visible);  // answers whether it was
    void mouseTargetChanged();           // objects may have moved under the pointer

    // --- keys.cpp
    virtual void keyDown(const KeyEvent& event);
    virtual void keyUp(const KeyEvent& event);
    bool deliverKeyToFocus(const KeyEvent& event);  // edit commands too; true: it was used
    uint32_t editMenuState();  // bits 1 to 5: cut, copy, paste, clear and select all are possible
    void blinkCaret();
    void showCaret();
    virtual void restartCaretBlink() { showCaret(); }  // after input in a text

    // --- focus.cpp
    enum FocusReason { kFocusByMouse = 0, kFocusByKey = 1, kFocusByScript = 3 };
    void setStageFocus(DisplayObject* object, FocusReason reason, bool mayShowRect = true);  // null: none
    void moveFocus(bool backward);  // to the next object in tab order
    void invalidateFocusRect();
    void resetFocusIfInside(DisplayObject* object);
    void saveFocusForPanel();
    void restoreFocusAfterPanel();
    bool isTabStop(DisplayObject& object) const;
    DisplayObject* focusedTextField() const;  // null: none, or it has left the stage

    // --- drag.cpp
    void startDrag(Timeline* clip, bool lockCentre, bool constrain, int32_t left, int32_t top, int32_t right,
                   int32_t bottom);
    void stopDrag();
    void updateDrag(Point mouse);  // as mousePosition

    // --- quality.cpp
    void setQuality(const char* name);
    const char* qualityName() const;
    void recalcLayout();
    void setStageMode(StageMode mode);
    void setShowMenu(bool shows);
    bool mayFillScreen(const SecurityContext* asker) const;
    bool requestFullScreen(bool on, SecurityContext* asker);  // false: it is not allowed
    bool showsPartFullScreen() const;      // a part of the stage, chosen by a script, fills the screen
    Point stagePoint(Point pixels) const;  // twips
    void notifyStageResize();
    void zoomRect(int32_t factor, const Point* centre);  // 16.16: of the shown area's sides; window pixels
    void showAll();
    void showActualSize();
    void setDisplayListDirty(int32_t mode);  // how redrawn areas are shown
    virtual bool isBitmapSizeAllowed(int32_t width, int32_t height, int32_t version) const;

    // --- requests.cpp
    // A page for the browser, in a window of that name or, without one, in its own.
    bool openUrlInWindow(const char* address, const char* window);
    bool submitRequest(UrlRequest* request);  // takes the request over; false: it was dropped
    void processLoadRequests();
    void pollStreams();        // every few milliseconds: what has arrived reaches its movie
    void loadPreloadMovies();  // of the configuration, with each root movie
    Url resolveMovieUrl(const char* text) const;  // relative ones start at the root movie

    // --- messages.cpp
    enum MessageKind { kInformation = 0, kWarning = 2, kError = 3, kNotice = 4 };
    virtual void logMessage(MessageKind kind, Message message, const char* a = nullptr,
                            const char* b = nullptr, const char* c = nullptr);
    void logPolicyFile(MessageKind kind, Message message, const char* a, const char* b = nullptr,
                       const char* c = nullptr);
    void reportDamagedContent();  // markBadContent() and its message
    // What one movie may not do with another; `reason` is a message of its own.
    void reportSandboxViolation(const char* target, const char* source, Message reason = {});
    void trace(const char* text);
    int movieVersion() const override;  // of the code that runs or has asked, else of the root movie

    // --- Platform operations
    // Ticks for the play step, several in each frame, and for the caret.
    virtual void installWindowTimers(int32_t tickMicroseconds, int32_t caretMilliseconds);
    virtual void removeWindowTimers() {}
    virtual void setWindowTitleAndSize(int32_t width, int32_t height);
    virtual bool isFullScreen() const { return false; }
    virtual Rect windowRect() const;  // what shows the stage, in pixels; empty: no window
    virtual RasterTarget* choosePresentationSurface(int32_t width, int32_t height);  // null: none can be had
    virtual void invalidateRect(const Rect& pixels);  // the window shows it again soon
    virtual void setCursor(Cursor cursor);
    // Held down now, or, for a lock, switched on; only while the window has the keyboard.
    virtual bool isKeyDown(int32_t scriptKeyCode) const;
    virtual std::span<const TextKeyBinding> textKeyBindings() const { return {}; }
    virtual int32_t doubleClickTime() const { return 500; }   // milliseconds
    virtual Rect screenRect() const { return windowRect(); }  // pixels of the screen that shows the window
    virtual void handleEvents() {}  // for some milliseconds, while a script waits for a debugger
    virtual bool askAbortScript() { return true; }         // a script does not end: stop it?
    virtual std::string askDebuggerHost() { return {}; }   // where a debugger waits; empty: nowhere
    virtual void showDebuggerMissing() {}                  // none answers there
    virtual void showScriptError(const char* /*text*/) {}  // one that no script has caught
    // The local movie at `path` was kept from `other`, a path or a host.
    virtual void showLocalSecurityDialog(const char* /*path*/, const char* /*other*/, bool /*otherIsLocal*/) {
    }
    virtual CharBuffer browseForPath(bool /*folder*/, const char* /*start*/) { return {}; }  // empty: none
    virtual void pausePlatformTask(bool pause);
    virtual bool handleFSCommand(const char* command, const char* arguments);  // false: unknown
    virtual void openUrlInBrowser(const UrlRequest& request);
    // Asks for a printer and which of these pages to print. Null: none.
    virtual std::unique_ptr<PrintSession> choosePrinter(PageRange* pages);

    EdgeRecordAllocator& edgeRecords() override { return *edgeRecords_; }
    bool vectorOutput() const override;
    void reportEdgeWithoutFill() override { reportDamagedContent(); }
    GCWorkHook* workHook() const override { return gc->workHook; }

    // --- Records
    Input& input;
    Playback& playback;
    Rights& rights;
    ScriptRun& scriptRun;
    StageView& stageView;
    Debugging& debugging;
    Devices& devices;
    Lifetime& lifetime;
    Permissions& permissions;
    Rendering& rendering;

    // --- Owners
    PlayerGlobals* const globals;
    GC* const gc;
    DisplayList& displayList;
    IntervalTimerManager& timers;
    std::unique_ptr<SecurityManager> securityManager;
    std::unique_ptr<PolicyFileManager> policyFileManager;
    DebuggerSession* debuggerSession = nullptr;
    ProfilerOutput* profilerOutput = nullptr;
    PlayerWorker worker;
    AssetCache* assetCache = nullptr;
    Ork1Machine* ork1 = nullptr;         // null until the machine is installed
    ork2::PlayerVmCore* ork2 = nullptr;  // the second script machine; null until a movie needs it

    // --- Movies
    Member<Movie> rootMovie;           // level 0, the first of the chain of levels
    Member<Movie> currentMovie;        // whose rules hold for names and texts
    std::vector<Movie*> loadedMovies;  // weak: a movie takes itself out
    Url url;
    CharBuffer baseUrl;
    SecurityContext* securityContextOfRoot() const;  // null before its header has arrived

    // --- Records of subsystems
    std::shared_ptr<BoundText> boundText;
    std::shared_ptr<ExternalInterfaceBridge> externalInterface;
    MediaState* media = nullptr;
    NetworkState* network = nullptr;
    PrintState* print = nullptr;
    ShaderState* shaders = nullptr;
    StorageState* storage = nullptr;
    StreamingState* streaming = nullptr;

  private:
    Player(PlayerGlobals* globals, GC* collector);
    bool acceptsInput() const;
    void finishEvent();
    void showRequestedUpdate();
    void restartPacing();
    void adjustQuality(double stepTime);
    void setMousePosition(int32_t x, int32_t y);
    DisplayObject* findMouseTarget();
    void sendClipEvent(uint32_t clipEvent);
    void broadcast(const char* object, const char* message);
    void sendTextMouse(text_calls::Mouse event);
    void sendKeyPress(const KeyEvent& event);
    bool isSelectableText(DisplayObject& object) const;
    Movie* makeLevel(int32_t level);
    void showLevel(Movie* movie);
    void updateDropTarget();
    void startRequest(std::unique_ptr<UrlRequest> request);
    friend struct PlayStep;

    std::deque<UrlRequest*> requests_;
    std::vector<std::shared_ptr<MovieBytes>> heldMovieData_;
    AtomMember1 eventNames_[26];
    int32_t messagesWritten_ = 0;
};
