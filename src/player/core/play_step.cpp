#include <algorithm>
#include <cassert>
#include <cmath>
#include <utility>

#include "display/action_queue.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "foundation/clock.h"
#include "foundation/interval_timers.h"
#include "foundation/patience.h"
#include "foundation/player_globals.h"
#include "memory/large_blocks.h"
#include "memory/plain_account.h"
#include "memory/script_thread.h"
#include "memory/work_scope.h"
#include "player/calls/api.h"
#include "player/calls/debug.h"
#include "player/calls/events.h"
#include "player/calls/local_connections.h"
#include "player/calls/network.h"
#include "player/calls/ork1.h"
#include "player/calls/shader.h"
#include "player/calls/sound.h"
#include "player/calls/storage.h"
#include "player/calls/streaming.h"
#include "player/calls/text.h"
#include "player/core/collections.h"
#include "player/core/devices.h"
#include "player/core/lifetime.h"
#include "player/core/play_step.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "player/core/printing.h"
#include "player/core/script_run.h"
#include "player/movie/damage.h"
#include "player/movie/movie.h"
#include "security/policy_file_manager.h"
#include "vm1/object/ork1_object.h"

// The work of one frame.
struct PlayStep {
    // --- Whether there is anything to do; false ends the step

    static bool begin(Player& player) {
        return !player.lifetime.closing && player.playback.suspensionCount <= 0;
    }

    static bool finishMovie(Player& player) {
        if (player.lifetime.quitRequested) {
            player.lifetime.quitRequested = false;
            player.handleFSCommand("FSCommand:quit", "");
            return false;
        }
        if (!player.playback.badContent || guestWasTooDeep(player)) return true;
        // The window stays and shows the last frame; other players go on.
        player.reset();
        player.gc->collect();  // no further step will, and they may need the memory
        return false;
    }

    static bool isFree(Player& player) { return !player.isHeld(); }

    static bool debugger(Player& player) { return !debug_calls::service(player); }

    // Users also open it while the movie is paused.
    static bool settingsPanel(Player& player) {
        if (player.playback.modalCount <= 0 && !player.lifetime.printing)
            storage_calls::serviceSettings(player);
        return true;
    }

    static bool isPlaying(Player& player) {
        return player.playback.modalCount <= 0 && !player.lifetime.printing && !player.playback.paused;
    }

    // What a movie has loaded from the disk is there when it plays on.
    static bool hasFiles(Player& player) { return !player.lifetime.awaitedFiles; }

    // Frames follow the clock. One that comes late is made up for, but not more than two periods: what was
    // missed then is dropped, never played in a burst.
    static bool isDue(Player& player) {
        const double now = readMicroseconds() / 1000.0;
        const double period = player.rootMovie->framePeriod;
        if (std::abs(now - player.lifetime.frameDue) > 2 * period) player.lifetime.frameDue = now;
        if (now < player.lifetime.frameDue) {
            player.timers.fireDue();  // their intervals are in milliseconds, not in frames
            local_connection_calls::catchUp(player);
            player.showRequestedUpdate();
            return false;
        }
        player.lifetime.frameDue += period;
        player.lifetime.stepStart = now;
        return true;
    }

    // --- The frame

    static bool purgeStreams(Player& player) {
        player.globals->streams.purgeFinished(&player);
        return true;
    }

    template <void (*work)(Player&)>
    static bool always(Player& player) {
        work(player);
        return true;
    }

    static bool policyFiles(Player& player) {
        player.policyFileManager->serviceAll();
        return true;
    }

    static void refreshEventFlags(Player& player) {
        if (!player.scriptRun.eventFlagsDirty) return;
        player.scriptRun.eventFlagsDirty = false;
        SafeList<Timeline>::Iterator all(player.displayList.timelines);
        while (Timeline* timeline = all.next()) ork1_calls::refreshEventFlags(*timeline);
    }

    // Pictures and sounds have no functions that a handler could call.
    static bool hasNewScripts(Player& player) {
        SafeList<Movie>::Iterator loading(player.displayList.loadingMovies);
        while (const Movie* movie = loading.next()) {
            if (movie->awaitsStep() && movie->contentKind == Movie::kMovie) return true;
        }
        return false;
    }

    // A movie that has arrived starts behind the frames of this step: its first scripts find what theirs
    // make. Then the handlers come last, for one that has waited for the movie calls it at once.
    static bool timelines(Player& player) {
        if (player.playback.awaitsMainMovie) return true;  // it comes in this step
        const WorkScope work(player.gc, "[enter-frame]");
        const bool handlersWait = hasNewScripts(player);
        refreshEventFlags(player);
        SafeList<Timeline>::Iterator all(player.displayList.timelines);
        SafeList<Timeline>::Iterator waiting(player.displayList.timelines);
        while (Timeline* timeline = all.next()) {
            if (!handlersWait) timeline->dispatchClipEvent(kEnterFrameEvent);
            if (!sound_calls::followStream(*timeline)) timeline->step();
            if (player.playback.badContent) return false;
        }
        SafeList<Movie>::Iterator loading(player.displayList.loadingMovies);
        while (Movie* movie = loading.next()) movie->startIfReady();
        if (!handlersWait) return !player.playback.badContent;
        while (Timeline* timeline = waiting.next()) {
            const bool isLeaving = timeline->state & Timeline::kUnloadSent;  // with this step
            if (!isLeaving) timeline->dispatchClipEvent(kEnterFrameEvent);
        }
        return !player.playback.badContent;
    }

    static bool intervalTimers(Player& player) {
        player.timers.fireDue();
        return true;
    }

    static bool deferredActions(Player& player) {
        auto& queues = player.displayList.actions.actionQueues;
        queues[Ork1Actions::kMainQueue]->prependQueue(queues[Ork1Actions::kDeferredQueue]);
        return true;
    }

    static bool actions(Player& player) {
        player.runActions(false);
        text_calls::updateAllFields(player);
        return true;
    }

    static bool loadedMovies(Player& player) {
        SafeList<Movie>::Iterator all(player.displayList.loadingMovies);
        while (Movie* movie = all.next()) {
            const bool hasArrived = (movie->hasEnded() || movie->hasFailed()) && !movie->isImporting();
            // What has come in this frame starts with the next: now its scripts would run too late.
            if (!hasArrived || movie->awaitsStep() || debug_calls::holdsBack(*movie)) continue;
            player.displayList.loadingMovies.remove(movie);
            ork1_calls::movieLoaded(*movie);
            api_calls::movieLoaded(*movie);
            debug_calls::movieLoaded(*movie);
        }
        return true;
    }

    static bool loadRequests(Player& player) {
        player.processLoadRequests();
        return true;
    }

    static bool mouse(Player& player) {
        player.updateDrag(player.devices.mousePosition);
        player.mouseTargetChanged();
        return true;
    }

    // Before what looks for objects that scripts have dropped.
    static bool clearStack(Player&) {
        script_thread::clearUnusedStack();
        return true;
    }

    static bool collect(Player& player) {
        collections::carryOut(player);
        player.gc->reapZeroCountTable();
        player.gc->step();
        return true;
    }

    static bool window(Player& player) {
        player.updateWindow();
        return true;
    }

    static bool quality(Player& player) {
        player.adjustQuality(readMicroseconds() / 1000.0 - player.lifetime.stepStart);
        return true;
    }

    template <ProfileRecord record>
    static bool profile(Player& player) {
        debug_calls::profile(player, record);
        return true;
    }
};

// What happens in one frame, in this order. Each line answers whether the step goes on.
static constexpr bool (*kPlayStepLines[])(Player& player) = {
    PlayStep::begin,
    PlayStep::finishMovie,
    PlayStep::isFree,
    PlayStep::debugger,
    PlayStep::settingsPanel,
    PlayStep::isPlaying,
    PlayStep::hasFiles,
    PlayStep::always<text_calls::announceImages>,  // scripts may scroll to them before they are seen
    PlayStep::isDue,
    PlayStep::profile<ProfileRecord::kFrameBegin>,
    PlayStep::always<print_jobs::endIdle>,  // before scripts may ask for the next
    PlayStep::purgeStreams,
    PlayStep::policyFiles,
    PlayStep::always<network_calls::reportSocketTimeouts>,
    PlayStep::always<streaming_calls::service>,
    PlayStep::always<network_calls::serviceFiles>,
    PlayStep::always<local_connection_calls::service>,
    PlayStep::always<sound_calls::serviceMicrophones>,
    PlayStep::always<sound_calls::serviceCameras>,
    PlayStep::always<api_calls::serviceSounds>,
    PlayStep::always<shader_calls::service>,
    PlayStep::timelines,
    PlayStep::always<event_calls::enterFrame>,
    PlayStep::intervalTimers,
    PlayStep::always<sound_calls::deliverComplete>,
    PlayStep::deferredActions,
    PlayStep::profile<ProfileRecord::kPhaseBegin>,
    PlayStep::actions,
    PlayStep::clearStack,
    PlayStep::always<api_calls::finishFrame>,
    PlayStep::loadedMovies,
    PlayStep::always<endDamagedMovies>,
    PlayStep::always<storage_calls::serviceObjects>,
    PlayStep::always<streaming_calls::sendCalls>,
    PlayStep::loadRequests,
    PlayStep::always<text_calls::announceImages>,
    PlayStep::mouse,
    PlayStep::clearStack,
    PlayStep::collect,
    PlayStep::window,
    PlayStep::quality,
    PlayStep::profile<ProfileRecord::kPhaseEnd>,
    PlayStep::profile<ProfileRecord::kFrameEnd>,
    PlayStep::always<debug_calls::framePlayed>,
};

void Player::playFrame() {
    assert(script_thread::isCurrent());
    if (lifetime.inPlayStep) return;
    const PlainAccount::Scope work(gc);
    lifetime.inPlayStep = true;
    patience::renew();
    large_blocks::trim();  // in a paused movie, too
    for (const auto line : kPlayStepLines) {
        if (!line(*this)) break;
    }
    lifetime.inPlayStep = false;
}

// Ten ticks a frame. The settings panel and loads go on in between.
static double tickOf(const Player& player) {
    constexpr double kLongest = 100'000;
    const double tick = std::min(std::rint(player.rootMovie->framePeriod * 100), kLongest);
    return tick < 1 ? 100 : tick;  // microseconds
}

// Whoever adds to what a step does between frames adds to this. Scripts' timers wait for the next tick, as
// ever: movies go by how often that lets them run.
double restsUntil(const Player& player) {
    constexpr double kLateness = 1;  // a tick is heard that late and may find a timer due
    const Playback& playback = player.playback;
    const bool isWaitedFor = playback.badContent || playback.updateRequested ||
                             player.lifetime.quitRequested || player.debuggerSession || player.isHeld() ||
                             storage_calls::isPanelShown(player) || local_connection_calls::isBehind(player);
    if (isWaitedFor) return 0;
    constexpr double kBetweenLooks = 100;  // milliseconds; the settings panel also opens in a paused movie
    if (playback.paused) return readMicroseconds() / 1000.0 + kBetweenLooks;
    const double frame = player.lifetime.frameDue, timer = double(player.timers.nextDue()) / 1000;
    const double tick = tickOf(player) / 1000;
    return timer < frame ? frame - std::floor((frame - timer + kLateness) / tick) * tick : frame;
}

void Player::runQueuedScripts() {
    assert(script_thread::isCurrent());
    runActions(false);
    api_calls::executeQueued(*this);
}

void Player::pause() {
    assert(script_thread::isCurrent());
    if (!std::exchange(playback.paused, true)) local_connection_calls::beginWait(*this);
    sound_calls::updatePause(*this);
}

void Player::resume() {
    assert(script_thread::isCurrent());
    if (std::exchange(playback.paused, false)) local_connection_calls::endWait(*this);
    sound_calls::updatePause(*this);
    restartPacing();
}

// What is shown now stays for a whole period.
void Player::restartPacing() {
    lifetime.frameDue = readMicroseconds() / 1000.0 + rootMovie->framePeriod;
}

void Player::setActive(bool active) {
    if (lifetime.closing) return;
    if (active) storage_calls::putOffPanel(*this);  // something else was in front of it
    event_calls::activated(*this, active);
}

void Player::setFrameRate() {
    constexpr int32_t kCaretPeriod = 400;
    removeWindowTimers();
    installWindowTimers(static_cast<int32_t>(tickOf(*this)), kCaretPeriod);
    restartPacing();
}
