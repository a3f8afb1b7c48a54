#include "player/core/player.h"

#include "display/display_object.h"
#include "foundation/clock.h"
#include "foundation/patience.h"
#include "foundation/player_globals.h"
#include "memory/edge_record_allocator.h"
#include "memory/script_thread.h"
#include "player/calls/api.h"
#include "player/calls/debug.h"
#include "player/calls/network.h"
#include "player/calls/ork1.h"
#include "player/calls/shader.h"
#include "player/calls/sound.h"
#include "player/calls/storage.h"
#include "player/calls/streaming.h"
#include "player/core/deferred_job.h"
#include "player/core/printing.h"
#include "player/core/url_request.h"
#include "player/movie/character.h"
#include "player/movie/damage.h"
#include "player/movie/movie_thread.h"
#include "raster/scan/raster_edge.h"
#include "security/asset_cache.h"
#include "security/policy_file_manager.h"
#include "security/security_manager.h"
#include "vm1/object/ork1_object.h"

Player::Player(PlayerGlobals* globals) : Player(globals, new GC(this)) {}

Player::Player(PlayerGlobals* globals, GC* collector)
    : GCRootRegion(collector),
      edgeRecords_(std::make_unique<EdgeRecordAllocator>(sizeof(RasterEdge))),
      collector_(collector),
      globals(globals),
      gc(collector),
      securityManager(std::make_unique<SecurityManager>(*this)),
      policyFileManager(std::make_unique<PolicyFileManager>(*this)),
      worker(this) {
    gc->onReserveUsed = [](Player* player) { player->stopForLackOfMemory(); };
    displayList.stageCharacter = new Character(nullptr, Character::kStageId, kStageKind);
    displayList.init(gc);
    displayList.setPlayer(this);
    displayList.setSurface(nullptr);
    ork1 = ork1_calls::create(*this);
    rootMovie = makeLevel(0);
    currentMovie = rootMovie;
    timerBase = Moment::now();
    debug_calls::startProfile(*this);
}

Player::~Player() {
    worker.endWait();
    closing = true;
    reset();
    debug_calls::destroy(*this);
    globals->streams.closeOwned(this);
    delete assetCache;
    releaseSurface();
    currentMovie = rootMovie = nullptr;
    displayList.stageRoot = nullptr;
    gc->collect();
    api_calls::destroy(*this);
    ork1_calls::destroy(ork1);
    onlyFinalizersLeft = true;
    GCRootRegion::clear();
}

void Player::reset() {
    if (resetting) return;
    if ((scriptDepth > 0 || api_calls::isRunning(*this)) && !closing) {
        worker.endWait();
        abortScripts = true;
        api_calls::abortScripts(*this);
        return markBadContent();
    }
    resetting = true;
    removeWindowTimers();
    print_jobs::end(*this);
    storage_calls::reset(*this);
    streaming_calls::reset(*this);
    network_calls::reset(*this);
    policyFileManager->clear();
    externalInterface.reset();
    globals->streams.notifyMatching(this);
    stopDrag();
    focus = Focus();

    while (rootMovie->nextLevel) {
        MovieThread* last = rootMovie;
        while (last->nextLevel) last = last->nextLevel;
        closeLevel(last->levelNumber);
    }
    stopMovieActivity(rootMovie);
    rootMovie->reset();
    rootMovie->displayObject = nullptr;
    streaming_calls::reset(*this);  // again: connections that ended with their movies have brought it back
    sound_calls::reset(*this);
    shader_calls::reset(*this);
    debug_calls::endProfileFile(*this);
    timers.cancelAll();
    api_calls::reset(*this);
    for (UrlRequest* request : requests_) delete request;
    requests_.clear();

    displayList.timelines.clear();
    displayList.soundStreamTimelines.clear();
    displayList.loadingMovies.clear();
    displayList.deferredSeeks.clear();
    displayList.mouseButton.clear();
    displayList.keyButton.clear();
    displayList.focusRect.setEmpty();
    displayList.backgroundPriority = 0;
    displayList.setBackgroundColor(0xFFFFFFFF, -1);
    while (displayList.currentContext) displayList.popActionContext();  // of a run that was given up
    // A script limit has closed the old ones for good.
    for (Member<ActionQueue>& queue : displayList.actionQueues) queue = gcNew<ActionQueue>(gc, 0);
    displayList.seekTarget = displayList.seekSavedChildren = nullptr;
    displayList.removalsPending = false;
    displayList.instanceCounter = 0;
    displayList.createStageRoot(gc);
    if (!closing) showLevel(rootMovie);

    codeMovie = nullptr;
    currentMovie = rootMovie;
    securityContext = secondarySecurityContext = lastKeyContext = nullptr;
    trackedTarget = mouseTarget = HiddenRef<DisplayObject>();
    mouseHidden = inputBlocked = false;
    cursorChoice = kNoChange;
    stageMode = {};
    zoomRectangle.setEmpty();
    fullScreenSourceRect.setEmpty();
    showMenu = true;
    colorCorrection = 0;
    displayList.focusRectEnabled = true;
    soundBufferTime = 5;
    useCodepage = false;
    windowMode = WindowMode::kPlain;
    scriptDepth = nativeDepth = debugFrameDepth = 0;
    maxScriptDepth = 256;
    scriptTimeout = 15000;
    timerBase = Moment::now();
    securityManager->forgetMovies();
    abortScripts = actionsPending = eventFlagsDirty = false;
    badContent = renderAborted = paused = updateRequested = false;
    if (modalCount > 0) pausePlatformTask(false);
    modalCount = suspensionCount = 0;
    freeDeferredMovieData();
    resetting = false;
}

SecurityContext* Player::securityContextOfRoot() const {
    return rootMovie ? rootMovie->securityContext.get() : nullptr;
}

void Player::markBadContent() {
    badContent = true;
}

// Called from inside an allocation, so it only sets flags.
void Player::stopForLackOfMemory() {
    abortScripts = true;
    api_calls::abortScripts(*this);
    markBadContent();
}

int Player::stackExhausted() {
    if (!script_thread::stackExhausted()) return 0;
    if (!badContent) reportTooDeep(*this);
    return -5;
}

void Player::holdMovieData(std::shared_ptr<MovieBytes> bytes) {
    if (bytes && scriptDepth > 0) heldMovieData.push_back(std::move(bytes));
}

void Player::freeDeferredMovieData() {
    heldMovieData.clear();
}

void Player::beginModal() {
    if (modalCount++) return;
    modalStart = Moment::now();
    api_calls::pauseWatchdog(*this, true);
    pausePlatformTask(true);
}

void Player::endModal() {
    if (modalCount <= 0 || --modalCount) return;  // a reset has ended them all
    scriptStartTime = scriptStartTime + millisecondsSince(modalStart);
    api_calls::pauseWatchdog(*this, false);
    patience::renew();
    pausePlatformTask(false);
}

void Player::forgetObject(DisplayObject* object) {
    if (closing) return;
    if (drag.object == object) drag = Drag();
    if (focus.saved == object) focus.saved = nullptr;
    if (focus.object == object) {
        if (focus.rectShown) displayList.invalidateFocusRect(object);
        displayList.focusRect.setEmpty();
        focus.object = nullptr;
        focus.rectShown = false;
    }
    if (trackedTarget.get() == object) trackedTarget = HiddenRef<DisplayObject>();
    if (mouseTarget.get() == object) mouseTarget = HiddenRef<DisplayObject>();
}
