#include "api/display/lost_clips.h"

#include <algorithm>
#include <array>
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "api/display/loading/guests.h"
#include "api/display/loading/loader.h"
#include "api/display/movie_clip.natives.h"
#include "api/display/objects.h"
#include "api/display/simple_button.h"
#include "api/display/simple_button.natives.h"
#include "api/events/broadcasts.h"
#include "api/events/mouse_tracker.h"
#include "api/integration/toplevel.h"
#include "display/display_list.h"
#include "display/tree_walk.h"
#include "foundation/clock.h"
#include "memory/references.h"
#include "memory/survey.h"
#include "net/local/local_connection.h"
#include "player/calls/sound.h"
#include "player/core/collections.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "vm2/exec/call_stack.h"

namespace ork2 {
namespace {

struct LostClips : ApiService {
    explicit LostClips(PlayerVmCore& core) : ApiService(core), removed(core.gc) {}

    // The top of a tree that is not on the stage.
    struct Away {
        uint32_t askedIn = 0;  // the frame in which it was last found out
        bool isReached = true;
        bool isOver = false;  // its code has failed when nobody reached it
        bool isKept = false;  // it has outlived a collection since: an old word on the stack looks like it
        GrowingPause untilSurvey;
    };

    void presweep() override {
        std::erase_if(away, [](const auto& each) { return !GC::isMarked(each.first) || each.first->parent; });
        std::erase_if(unloaded, [](const auto* each) { return !GC::isMarked(each); });
        for (auto& [top, state] : away) state.isKept |= std::exchange(state.isOver, false);
        collections::measureAnew(core_.player);
    }

    CollectedList<Member<DisplayObject>> removed;  // in this frame
    // What has left the tree and plays on, or has failed elsewhere. It must not stay for this.
    std::unordered_map<const DisplayObject*, Away> away;
    std::vector<const Movie*> unloaded;  // what they have made goes with them
    uint32_t frame = 1;
    GrowingPause untilCollection, untilNextForUnloaded;
    uint64_t surveysPaidUntil = 0;  // microseconds
};

// By its name; or null.
DisplayObjectObject* formerParentThatKnows(const DisplayObject& lost) {
    const DisplayObjectObject* object = DisplayObjectObject::of(&lost);
    DisplayObjectObject* former = object ? DisplayObjectObject::of(object->formerParent) : nullptr;
    return former && former->knowsByName(lost) ? former : nullptr;
}

// Could a script still come back to something in the tree, or does it show elsewhere? Apart from its own
// frame scripts, and what has known it by name, only the native object names an object that is lost.
bool isInUse(const DisplayObject& root) {
    const bool isKnown = formerParentThatKnows(root);
    for (const DisplayObject* o = &root; o; o = o->nextInTree(&root)) {
        if (o->hasFlag(DisplayObject::kIsMask)) return true;
        const DisplayObjectObject* object = DisplayObjectObject::of(o);
        if (!object) continue;
        if (o->timeline == o->player().rootMovie) return true;  // nobody needs to refer to that one
        const auto* clip =
            PlayerToplevel::of(object).as<MovieClipObject>(object->atom(), MovieClipNatives::kClass);
        const uint32_t own = 1 + (clip ? clip->frameScriptsBoundToIt() : 0) + (o == &root && isKnown);
        if (referencesTo(*object) > own) return true;
    }
    return false;
}

bool hearsFrames(const DisplayObject& object) {
    const EventDispatcherObject* listener = EventDispatcherObject::of(object);
    return listener && hearsFrames(*listener);
}

// Those have no parent. Null: there is none, or it shows.
std::array<DisplayObject*, 4> hiddenStates(const DisplayObject& object) {
    const DisplayObjectObject* script = DisplayObjectObject::of(&object);
    const auto* button = script ? PlayerToplevel::of(script).as<SimpleButtonObject>(
                                      script->atom(), SimpleButtonNatives::kClass)
                                : nullptr;
    if (!button) return {};
    const auto hidden = [](const DisplayObjectObject* state) -> DisplayObject* {
        return state && state->nativeObject && !state->nativeObject->parent ? state->nativeObject.get()
                                                                            : nullptr;
    };
    return {hidden(button->upState), hidden(button->overState), hidden(button->downState),
            hidden(button->hitTestState)};
}

// Whether the answer is true for any object of the tree or of the hidden states in it. Each is asked once:
// scripts may give one state to several buttons, and a button to itself.
template <class Answer>
bool anyPart(DisplayObject& root, Answer answer) {
    std::vector<DisplayObject*> states;
    std::unordered_set<const DisplayObject*> known;
    DisplayObject* top = &root;
    for (size_t next = 0;; top = states[next++]) {
        for (DisplayObject* o = top; o; o = o->nextInTree(top)) {
            if (answer(*o)) return true;
            for (DisplayObject* state : hiddenStates(*o)) {
                if (state && state != &root && known.insert(state).second) states.push_back(state);
            }
        }
        if (next == states.size()) return false;
    }
}

bool mayReturn(DisplayObject& root) {
    return anyPart(root, [](const DisplayObject& o) { return hearsFrames(o); });
}

bool playsOn(DisplayObject& root) {
    return anyPart(root, [](const DisplayObject& o) {
        const bool plays =
            o.hasOwnTimeline() && o.timeline->frameCount > 1 && (o.timeline->state & Timeline::kPlaying);
        return plays || isFirstMachinesMovie(o);
    });
}

// Else each round of a sound would keep its clip for another one.
void releaseStreams(DisplayObject& root) {
    anyPart(root, [](const DisplayObject& o) {
        if (o.hasOwnTimeline()) sound_calls::releaseStream(*o.timeline);
        return false;
    });
}

void stopTimelines(DisplayObject& root) {
    for (DisplayObject* o = &root; o; o = o->nextInTree(&root)) {
        if (o->hasOwnTimeline()) o->timeline->stop();
    }
}

bool isAnyUnseen(const LostClips& clips) {
    return std::ranges::any_of(clips.away, [](const auto& each) {
        auto& top = const_cast<DisplayObject&>(*each.first);
        return !top.parent && playsOn(top) && !mayReturn(top);
    });
}

// Code may hold what only the stack names.
bool isCodeRunning(const PlayerVmCore& core) {
    for (const CallStackNode* node = core.callStack; node; node = node->next) {
        if (node->env) return true;
    }
    return false;
}

const DisplayObject* topOf(const EventDispatcherObject& listener) {
    return listener.nativeObject ? &::topOf(*listener.nativeObject) : nullptr;
}

// What shows, or what scripts reach.
void reachWhatIsKnown(PlayerVmCore& core, LostClips& clips, GCSurvey& found) {
    if (!clips.removed.empty()) found.leaveOut(clips.removed.begin());
    core.service<MouseTracker>().leaveOutOf(found);
    found.reachFromRoots();
}

// Which of those that are away are reached by scripts, or by what hears frames and never was on the stage.
void survey(PlayerVmCore& core, LostClips& clips, uint64_t now) {
    const std::vector<EventDispatcherObject*> listeners = frameListeners(core);
    GCSurvey found(*core.gc);
    reachWhatIsKnown(core, clips, found);
    for (const EventDispatcherObject* each : listeners) {
        if (!clips.away.contains(topOf(*each))) found.reach(each);
    }
    for (auto& [top, state] : clips.away) {
        state.isReached = found.isReached(top);
        state.askedIn = clips.frame;
    }
    constexpr uint64_t kRestFactor = 20;
    clips.surveysPaidUntil = std::max(clips.surveysPaidUntil, now) + kRestFactor * (readMicroseconds() - now);
}

// Some movies lose clips all the time, and have much that a survey must look through.
bool maySurvey(const LostClips& clips, uint64_t now) {
    constexpr uint64_t kCredit = 200'000;
    return clips.surveysPaidUntil <= now + kCredit;
}

// What may still do something by itself, though no script reaches it.
struct Lasting {
    const void* block;
    const Movie* movie;  // that has made it; or null
};

// What an unloaded movie has made goes with it, unless a page shows that elsewhere or uses its classes.
void dropUnloaded(PlayerVmCore& core, std::vector<Lasting>& all) {
    LostClips& clips = core.service<LostClips>();
    const auto ofUnloaded = std::partition(all.begin(), all.end(), [&](const Lasting& each) {
        return std::ranges::find(clips.unloaded, each.movie) == clips.unloaded.end();
    });
    if (ofUnloaded == all.end()) return;
    GCSurvey found(*core.gc);
    reachWhatIsKnown(core, clips, found);
    for (const Lasting& each : std::span(all.begin(), ofUnloaded)) found.reach(each.block);
    const auto isGone = [&](const Lasting& each) { return !found.isReached(each.movie); };
    all.erase(std::remove_if(ofUnloaded, all.end(), isGone), all.end());
}

bool wasFoundOver(const LostClips& clips, const EventDispatcherObject& listener) {
    const auto found = clips.away.find(topOf(listener));
    return found != clips.away.end() && found->second.isOver;
}

// Connections go with the clips of which they are a part.
void dropParts(const LostClips& clips, std::vector<LocalConnection*>& connections) {
    if (clips.away.empty() || connections.empty()) return;
    GCSurvey found(*connections[0]->player.gc);
    for (const auto& [top, state] : clips.away) found.reach(top);
    std::erase_if(connections, [&](const LocalConnection* each) { return found.isReached(each); });
}

}  // namespace

void leftTree(DisplayObject& object) {
    if (playsOn(object) || mayReturn(object))
        PlayerVmCore::of(object.player()).service<LostClips>().removed.add(&object);
}

void stopLostClips(PlayerVmCore& core) {
    LostClips& clips = core.service<LostClips>();
    if (core.isRunning()) return;
    ++clips.frame;
    if (!clips.removed.empty()) core.gc->reapZeroCountTable();
    for (uint32_t i = 0; i < clips.removed.size(); ++i) {  // accessors of names may remove others
        DisplayObject* const root = clips.removed[i];
        if (root->parent) continue;  // it has come back
        const bool returns = mayReturn(*root);
        if (!returns && !isInUse(*root)) stopTimelines(*root);
        if (!returns && !playsOn(*root)) continue;
        // Now the collector decides, which goes by all that names it.
        if (DisplayObjectObject* former = formerParentThatKnows(*root)) former->clearParentReference(*root);
        releaseStreams(*root);
        clips.away[root] = {};
        clips.untilCollection = {};
    }
    clips.removed.clear();
    if (clips.untilCollection.isOver() && isAnyUnseen(clips))
        collections::askRarely(core.player, clips.untilCollection);
    // An old word on the stack may have looked like something of it the last time.
    if (!clips.unloaded.empty()) collections::askRarely(core.player, clips.untilNextForUnloaded);
}

std::vector<uint32_t> blocksToSpare(const Player& player) {
    const auto listening = LocalConnections::listening(player);
    std::vector<LocalConnection*> connections(listening.begin(), listening.end());
    std::vector<Lasting> all;
    if (player.ork2) {
        const LostClips& clips = player.ork2->service<LostClips>();
        for (const EventDispatcherObject* each : frameListeners(*player.ork2)) {
            if (!wasFoundOver(clips, *each))
                all.push_back({each, each->nativeObject ? movieOf(*each->nativeObject) : nullptr});
        }
        dropParts(clips, connections);
    }
    for (const LocalConnection* each : connections) all.push_back({each, each->maker()});
    if (player.ork2) dropUnloaded(*player.ork2, all);
    std::vector<uint32_t> spared;
    for (const Lasting& each : all) spared.push_back(toWord(each.block));
    return spared;
}

void spareNothingOf(Movie& movie) {
    LostClips& clips = PlayerVmCore::of(*movie.player).service<LostClips>();
    clips.unloaded.push_back(&movie);
    clips.untilNextForUnloaded = {};
    collections::ask(*movie.player, Collection::kSparing);
}

bool isOver(const DisplayObject& object) {
    PlayerVmCore& core = PlayerVmCore::of(object.player());
    const DisplayObject& top = ::topOf(object);
    if (&top == core.player.displayList.stageRoot || isCodeRunning(core)) return false;
    LostClips& clips = core.service<LostClips>();
    LostClips::Away& state = clips.away[&top];
    const uint64_t now = readMicroseconds();
    if (!state.isOver) {
        if (!state.untilSurvey.isOver()) return false;
        if (state.askedIn != clips.frame) {
            // What nobody has asked about yet mostly fails in the next frame, too: then there is an answer.
            if (!maySurvey(clips, now)) return !state.askedIn || !state.isReached;
            survey(core, clips, now);
        }
        state.isOver = !state.isReached;
    }
    if (state.isOver && !state.isKept) {
        clips.untilCollection = {};
        collections::askRarely(core.player, clips.untilCollection);
    }
    if (state.isReached) state.untilSurvey.begin(core.player);  // it may fail in each frame
    return state.isOver;
}

}  // namespace ork2
