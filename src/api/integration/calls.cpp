/*
 * Carries the player's calls into the second machine: running queued scripts, the stages of a
 * movie's loading, and changes to display objects. The functions hold no state of their own; each
 * finds its target through `player.ork2`, the movie's code context or LoaderInfo, or the script
 * object of a display object. The player-wide calls do nothing, or answer with a zero value, while
 * no machine exists. Most movie calls look up what has been made already, but dataArrived and
 * characterOfClass may create the code context, and with it the machine.
 */
#include "player/calls/api.h"

#include "api/display/construction.h"
#include "api/display/loading/guests.h"
#include "api/display/loading/loader.h"
#include "api/display/loading/loader_info.h"
#include "api/display/lost_clips.h"
#include "api/display/objects.h"
#include "api/display/simple_button.h"
#include "api/display/simple_button.natives.h"
#include "api/integration/code_context.h"
#include "api/integration/enter.h"
#include "api/integration/toplevel.h"
#include "api/text/text_field.h"
#include "bitmap/cache/perspective_settings.h"
#include "memory/script_thread.h"
#include "player/calls/api_text.h"
#include "player/calls/damage.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"

using namespace ork2;

namespace api_calls {

// --- The player

static void execute(Player& player, FrameEvents events) {
    if (player.ork2) {
        // The stack is cleared only after the queued scripts have returned; lost clips and guests
        // are dealt with last, since those scripts may have let go of them.
        ork2::executeQueued(*player.ork2, events);
        script_thread::clearUnusedStack();
        stopLostClips(*player.ork2);
        endLostGuests(*player.ork2);
    }
    // Outside the condition: scroll events are delivered also for a player without a second
    // machine.
    deliverScrollEvents(player);
}

void executeQueued(Player& player) {
    execute(player, FrameEvents::kLeaveOut);
}

void finishFrame(Player& player) {
    execute(player, FrameEvents::kSend);
}

std::vector<uint32_t> blocksToSpare(const Player& player) {
    // The qualifier is needed: an unqualified name would find this function first and call it
    // without end. The same holds for frameReached and frameEntered below.
    return ork2::blocksToSpare(player);
}

bool isRunning(const Player& player) {
    return player.ork2 && player.ork2->isRunning();
}

int runningVersion(const Player& player) {
    if (!isRunning(player)) return 0;
    const CodeContext* const context = currentCodeContext(*player.ork2);
    // Running code may have no context, as when the builtins are entered. Then the version counts
    // that playerPool() chose for the whole player.
    return context ? context->version : player.scriptRun.ork2Version;
}

void abortScripts(Player& player) {
    // Raises only the interrupt bit. The script goes on until the machine calls interrupt(), which
    // decides whether it ends.
    if (player.ork2) player.ork2->abortScripts();
}

void pauseWatchdog(Player& player, bool pause) {
    if (player.ork2) player.ork2->watchdog.pause(pause);
}

void reset(Player& player) {
    // Drops the services and the stage but keeps the machine, so the player's library need not be
    // parsed again.
    if (player.ork2) player.ork2->reset();
}

void destroy(Player& player) {
    // The pointer is cleared before the destructor runs, so whatever that calls finds no
    // half-destroyed machine here. Without a machine this deletes null, which does nothing.
    delete std::exchange(player.ork2, nullptr);
}

// --- Movies

void movieOpened(Movie& movie) {
    if (DisplayObject* const root = movie.displayObject) {
        // Until now it has passed for a clip of the first machine, and was set up as one.
        if (movie.usesOrk2()) root->flags &= ~DisplayObject::kInitialized;
        // A root of the first machine gets one only if it already has perspective settings.
        if (movie.usesOrk2() || root->ext->perspective) createRootPerspective(*root);
    }
    if (LoaderInfoObject* info = LoaderInfoObject::ifMade(movie)) info->opened(movie);
}

void movieRefused(Movie& movie) {
    LoaderInfoObject* const info = LoaderInfoObject::ifMade(movie);
    Load* const load = info && info->loader ? info->loader->find(movie) : nullptr;
    // Nobody is told if the movie has no LoaderInfo, no Loader, or a Loader that no longer knows
    // this load.
    if (!load) return;
    info->loader->refuse(*load, ErrorId::kSandboxLocalKinds, movie.loaderUrl.text.text(),
                         movie.url.text.text());
}

void dataArrived(Movie& movie) {
    if (!movie.arrivedCode.empty()) {
        // of() returns null while the movie has no rights or the player is closing. The code then
        // stays in `arrivedCode`, and the next call tries again.
        if (PlayerCodeContext* context = PlayerCodeContext::of(movie)) context->decodeArrivedCode();
    }
    // Told after decoding, so classes that could be linked by now are there when it hears of the
    // data.
    if (LoaderInfoObject* info = LoaderInfoObject::ifMade(movie)) info->dataArrived(movie);
}

void frameReached(Movie& movie, int32_t frame) {
    ork2::frameReached(movie, frame);
}

// A movie of the first machine tells of no frames, so its Loader hears of it here.
void movieStarted(Movie& movie) {
    if (movie.loaderInfo && !movie.usesOrk2() && movie.displayObject) constructGuest(*movie.displayObject);
}

void movieLoaded(Movie& movie) {
    if (LoaderInfoObject* info = LoaderInfoObject::ifMade(movie)) info->dataEnded(movie);
}

// True means that a Loader has been told; on false nothing has been done, and the caller must
// handle the damage.
bool movieDamaged(Movie& movie) {
    LoaderInfoObject* const info = LoaderInfoObject::ifMade(movie);
    if (!info || !info->loader) return false;
    info->loader->contentDamaged(movie);
    return true;
}

void movieStopped(Movie& movie) {
    if (movie.player->ork2) movie.player->ork2->movieStopped(movie);
}

void movieLeft(Movie& movie) {
    if (movie.player->ork2 && movie.usesOrk2()) endHiddenLoads(movie);
}

// --- Objects

Character* characterOfClass(Movie& movie, const char* className) {
    PlayerCodeContext* context = PlayerCodeContext::of(movie);
    if (!context) return nullptr;
    PlayerToplevel& top = context->toplevel();
    Character* found = nullptr;
    enterScripts(top.vm(), nullptr, context, [&] {
        const ClassClosure* linked = top.getClassByName(*context->domainEnv, top.core().newString(className));
        // Base classes are searched too: if B extends A and only A is linked, asking for B gives
        // A's character. `found` stays null unless the script gets this far.
        found = context->findCharacterForClass(linked->instanceTraits());
    });
    return found;
}

void frameEntered(Timeline& timeline) {
    ork2::frameEntered(timeline);
}

void objectPlaced(DisplayObject& object) {
    ork2::objectPlaced(object);
}

void removedByTimeline(DisplayObject& object, bool inJumpBack) {
    ork2::removedByTimeline(object, inJumpBack);
}

void addedToParent(DisplayObject& object) {
    announceAdded(object);
}

void removedFromParent(DisplayObject& object) {
    announceRemoved(object);
}

void releaseObject(DisplayObject& object) {
    // The script object may outlive the display object, so its pointer must go. Code that reads
    // `nativeObject`, as buttonStates does, has to expect null.
    DisplayObjectObject::of(&object)->nativeObject = nullptr;
}

// A movie may link a button to another class than SimpleButton.
static SimpleButtonObject* simpleButtonOf(const DisplayObject& button) {
    const DisplayObjectObject* object = DisplayObjectObject::of(&button);
    return PlayerToplevel::of(object).as<SimpleButtonObject>(object->atom(), SimpleButtonNatives::kClass);
}

void showButtonState(DisplayObject& button) {
    if (SimpleButtonObject* const simple = simpleButtonOf(button))
        simple->showState(shownButtonState(button));
}

// In the order up, over, down. An entry is null if that state is unset or its display object has
// been released; all three are null for a button of another class.
std::array<DisplayObject*, 3> buttonStates(const DisplayObject& button) {
    const SimpleButtonObject* const simple = simpleButtonOf(button);
    if (!simple) return {};
    const auto shown = [](DisplayObjectObject* state) { return state ? state->nativeObject.get() : nullptr; };
    return {shown(simple->upState), shown(simple->overState), shown(simple->downState)};
}

void contentReplaced(DisplayObject& object) {
    if (object.character->kind == kEditTextKind) {
        if (TextFieldObject* const text = TextFieldObject::of(object)) text->takeField();
    } else if (object.character->kind == kButtonKind) {
        if (SimpleButtonObject* const button = simpleButtonOf(object)) button->rebuild();
    } else if (object.character->kind == kPlacedBitmapKind) {
        queueConstruction(object);  // a timeline on its way to another frame may still replace it
    }
}

void mouseRules(const DisplayObject& object, MouseRules* out) {
    DisplayObjectObject::of(&object)->describeMouse(out);
}

std::optional<bool> preference(const DisplayObject& object, const char* name) {
    const InteractiveObjectObject* interactive = InteractiveObjectObject::of(&object);
    // Empty also for an object whose class is not interactive, so the caller needs a default of
    // its own.
    return interactive ? interactive->preference(name) : std::nullopt;
}

}  // namespace api_calls
