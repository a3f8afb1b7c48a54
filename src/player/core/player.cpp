/*
 * Sets up a player, returns it to an empty state between movies and tears it down, and counts the
 * dialogs that hold it up. What belongs to one movie lies in records that reset() overwrites with
 * fresh ones, and the destructor goes through the same reset() with lifetime.closing set. While a
 * script runs, reset() only raises flags, and the next play step that gets as far as ending the
 * movie calls it again. beginModal() and endModal() work as a pair on playback.modalCount, which a
 * reset puts back to 0 under them.
 */
#include "player/core/player.h"

#include <cassert>

#include "display/display_list.h"
#include "display/display_object.h"
#include "foundation/clock.h"
#include "foundation/interval_timers.h"
#include "foundation/patience.h"
#include "foundation/player_globals.h"
#include "memory/edge_record_allocator.h"
#include "memory/plain_account.h"
#include "memory/script_thread.h"
#include "platform/host/input_method.h"
#include "player/calls/api.h"
#include "player/calls/debug.h"
#include "player/calls/local_connections.h"
#include "player/calls/network.h"
#include "player/calls/ork1.h"
#include "player/calls/shader.h"
#include "player/calls/sound.h"
#include "player/calls/storage.h"
#include "player/calls/streaming.h"
#include "player/core/debugging.h"
#include "player/core/deferred_job.h"
#include "player/core/devices.h"
#include "player/core/input.h"
#include "player/core/lifetime.h"
#include "player/core/permissions.h"
#include "player/core/playback.h"
#include "player/core/printing.h"
#include "player/core/rendering.h"
#include "player/core/rights.h"
#include "player/core/script_run.h"
#include "player/core/stage_view.h"
#include "player/core/url_request.h"
#include "player/core/user_action.h"
#include "player/movie/character.h"
#include "player/movie/damage.h"
#include "player/movie/movie.h"
#include "raster/scan/raster_edge.h"
#include "security/asset_cache.h"
#include "security/policy_file_manager.h"
#include "security/security_manager.h"
#include "vm1/object/ork1_object.h"

// Its destructor has emptied those that name collected objects before the collector goes.
struct Player::Records : GCRootRegion {
    explicit Records(GC* gc) : GCRootRegion(gc) {}

    Input input;
    Playback playback;
    Rights rights;
    ScriptRun scriptRun;
    StageView stageView;
    Debugging debugging;
    Devices devices;
    Lifetime lifetime;
    Permissions permissions;
    Rendering rendering;
};

// The collector is made first and handed on, because both the root region base and collector_ need
// the same pointer.
Player::Player(PlayerGlobals* globals) : Player(globals, new GC(this)) {}

// The public records are references into records_, so an assignment such as playback = Playback()
// changes the record in place and whoever holds a reference sees the new values.
Player::Player(PlayerGlobals* globals, GC* collector)
    : GCRootRegion(collector),
      records_(std::make_unique<Records>(collector)),
      edgeRecords_(std::make_unique<EdgeRecordAllocator>(sizeof(RasterEdge))),
      collector_(collector),
      displayList_(std::make_unique<DisplayList>(collector)),
      timers_(std::make_unique<IntervalTimerManager>()),
      input(records_->input),
      playback(records_->playback),
      rights(records_->rights),
      scriptRun(records_->scriptRun),
      stageView(records_->stageView),
      debugging(records_->debugging),
      devices(records_->devices),
      lifetime(records_->lifetime),
      permissions(records_->permissions),
      rendering(records_->rendering),
      globals(globals),
      gc(collector),
      displayList(*displayList_),
      timers(*timers_),
      securityManager(std::make_unique<SecurityManager>(*this)),
      policyFileManager(std::make_unique<PolicyFileManager>(*this)),
      worker(this) {
    gc->onReserveUsed = [](Player* player) { player->stopForLackOfMemory(); };
    // A static hook, not one for each player: every player sets it to the same function.
    PlainAccount::dropSpare = BitmapCharacter::dropSurface;
    displayList.stageCharacter = new Character(nullptr, Character::kStageId, kStageKind);
    displayList.init(gc);
    displayList.setPlayer(this);
    displayList.setSurface(nullptr);
    ork1 = ork1_calls::create(*this);
    rootMovie = makeLevel(0);
    currentMovie = rootMovie;
    debug_calls::startProfile(*this);
}

Player::~Player() {
    assert(script_thread::isCurrent());
    worker.endWait();
    // Must come before reset(): it lets the reset go through even at a script depth above 0, and
    // keeps it from showing level 0 again.
    lifetime.closing = true;
    reset();
    debug_calls::destroy(*this);
    globals->streams.closeOwned(this);
    delete assetCache;
    releaseSurface();
    // These are roots. While they name the movie, the collection below could not free it.
    currentMovie = rootMovie = nullptr;
    displayList.stageRoot = nullptr;
    gc->collect();
    api_calls::destroy(*this);
    ork1_calls::destroy(ork1);
    // From here on forgetObject() no longer touches the display list, which is destroyed before
    // the collector.
    lifetime.onlyFinalizersLeft = true;
    records_->clear();
    displayList.clear();
    GCRootRegion::clear();
}

void Player::reset() {
    assert(script_thread::isCurrent());
    // Something called below may lead back here; the inner call then does nothing.
    if (lifetime.resetting) return;
    // The scripts on the stack still use what a reset would free, so they are told to abort and
    // the content is marked bad instead.
    if ((scriptRun.scriptDepth > 0 || api_calls::isRunning(*this)) && !lifetime.closing) {
        worker.endWait();
        scriptRun.abortScripts = true;
        api_calls::abortScripts(*this);
        return markBadContent();
    }
    lifetime.resetting = true;
    removeWindowTimers();
    print_jobs::end(*this);
    storage_calls::reset(*this);
    streaming_calls::reset(*this);
    network_calls::reset(*this);
    policyFileManager->clear();
    externalInterface.reset();
    globals->streams.notifyMatching(this);
    stopDrag();
    input.focus = Input::Focus();

    // Takes levels from the end of the chain: with 0, 1 and 5 loaded, 5 closes first, then 1, and
    // level 0 stays. The loop relies on closeLevel() unlinking the level.
    while (rootMovie->nextLevel) {
        Movie* last = rootMovie;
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
    // The queue holds plain pointers that it owns, so clearing it alone would leak the requests.
    for (UrlRequest* request : requests_) delete request;
    requests_.clear();

    displayList.reset(gc);
    if (!lifetime.closing) showLevel(rootMovie);

    currentMovie = rootMovie;
    securityManager->forgetMovies();
    // Has to read modalCount before the record is replaced below. The endModal() of a dialog still
    // open finds 0 and returns early, so it would not wake the platform task.
    if (playback.modalCount > 0) pausePlatformTask(false);
    input = Input();
    endAction(*this);
    devices.earlierActions = {};
    devices.dialogs.actedOn = {};
    playback = Playback();
    rights = Rights();
    scriptRun = ScriptRun();
    stageView = StageView();
    freeDeferredMovieData();
    lifetime.resetting = false;
}

bool Player::vectorOutput() const {
    return displayList.vectorOutput;
}

SecurityContext* Player::securityContextOfRoot() const {
    return rootMovie ? rootMovie->securityContext.get() : nullptr;
}

void Player::markBadContent() {
    playback.badContent = true;
}

// Called from inside an allocation, so it only sets flags.
void Player::stopForLackOfMemory() {
    scriptRun.abortScripts = playback.lacksMemory = true;
    api_calls::abortScripts(*this);
    markBadContent();
}

int Player::stackExhausted() {
    if (!script_thread::stackExhausted()) return 0;
    // Reported only while the content is not yet bad, so repeated checks in a deep recursion don't
    // repeat the message.
    if (!playback.badContent) reportTooDeep(*this);
    return -5;
}

// With no script running nothing is stored, and this share of the bytes ends with the call.
void Player::holdMovieData(std::shared_ptr<MovieBytes> bytes) {
    if (bytes && scriptRun.scriptDepth > 0) heldMovieData_.push_back(std::move(bytes));
}

void Player::freeDeferredMovieData() {
    heldMovieData_.clear();
}

// Dialogs nest. Only the first stops the watchdog, the local connections and the platform task; a
// second just raises the count to 2.
void Player::beginModal() {
    assert(script_thread::isCurrent());
    ++playback.modalCount;
    sound_calls::updatePause(*this);
    if (playback.modalCount > 1) return;
    playback.modalStart = Moment::now();
    api_calls::pauseWatchdog(*this, true);
    local_connection_calls::beginWait(*this);
    pausePlatformTask(true);
}

void Player::endModal() {
    assert(script_thread::isCurrent());
    if (playback.modalCount <= 0) return;  // a reset has ended them all
    --playback.modalCount;
    sound_calls::updatePause(*this);
    if (playback.modalCount) return;
    // Moves the start by the length of the wait: a script that had used 200 ms before a dialog of
    // 5000 ms has still used 200 ms after it.
    scriptRun.scriptStartTime = scriptRun.scriptStartTime + millisecondsSince(playback.modalStart);
    api_calls::pauseWatchdog(*this, false);
    local_connection_calls::endWait(*this);
    patience::renew();
    pausePlatformTask(false);
}

// Clears each plain or hidden reference that names the object, since none of them may outlive it.
// One object can fill several of these roles, so every test stands alone.
void Player::forgetObject(DisplayObject* object) {
    // Comes before the check for closing, because the display list is still there during most of
    // the teardown.
    if (!lifetime.onlyFinalizersLeft && displayList.lastFound.get() == object) displayList.lastFound = {};
    if (lifetime.closing) return;
    if (input.drag.object == object) input.drag = Input::Drag();
    if (input.focus.saved == object) input.focus.saved = nullptr;
    if (input.focus.object == object) {
        if (input.focus.rectShown) {
            displayList.invalidateFocusRect(object);
            displayList.dropKeyButton();
        }
        displayList.focusRect.setEmpty();
        input.focus.object = nullptr;
        input.focus.area.setEmpty();
        host::takeComposed(object);  // nobody wants it
        input.focus.rectShown = false;
    }
    if (input.trackedTarget.get() == object) input.trackedTarget = HiddenRef<DisplayObject>();
    if (input.mouseTarget.get() == object) input.mouseTarget = HiddenRef<DisplayObject>();
    if (input.pressedText.get() == object) input.pressedText = HiddenRef<DisplayObject>();
}
