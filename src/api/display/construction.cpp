#include "api/display/construction.h"

#include <algorithm>
#include <array>
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "api/display/default_classes.h"
#include "api/display/display_object.natives.h"
#include "api/display/loading/guests.h"
#include "api/display/loading/loader_info.h"
#include "api/display/movie_clip.natives.h"
#include "api/display/objects.h"
#include "api/display/simple_button.h"
#include "api/display/simple_button.natives.h"
#include "api/display/stage.natives.h"
#include "api/events/broadcasts.h"
#include "api/events/raise.h"
#include "api/integration/enter.h"
#include "api/integration/toplevel.h"
#include "display/display_list.h"
#include "foundation/clock.h"
#include "memory/references.h"
#include "player/calls/sound.h"
#include "player/core/lifetime.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "player/movie/movie_thread.h"

namespace ork2 {
namespace {

using ObjectList = CollectedList<Member<DisplayObject>>;

// An object may stand in a queue twice; its flag says whether it still waits.
struct Queues : ApiService {
    explicit Queues(PlayerVmCore& core)
        : ApiService(core), construction(core.gc), frameScripts(core.gc), removed(core.gc) {}

    // What outlives several collections is kept by a script. One may be misled: by an old word on the stack.
    void presweep() override {
        for (auto& each : perhapsLost) ++each.second;
        std::erase_if(perhapsLost, [](const auto& each) {
            const auto [object, collections] = each;
            return !GC::isMarked(object) || object->parent || collections == kMostCollections;
        });
    }

    static constexpr int kMostCollections = 4;

    ObjectList construction, frameScripts;
    ObjectList removed;  // in this frame
    // What has left the tree and plays on, with the collections since. It must not stay for this.
    std::unordered_map<const DisplayObject*, int> perhapsLost;
    DisplayObject* pendingDisplayObject = nullptr;
    ObjectList* newRoots = nullptr;  // while clips are constructed: the roots of movies among them
    uint64_t nextCollection = 0;
};

Queues& queuesOf(const DisplayObject& object) {
    return PlayerVmCore::of(object.player()).service<Queues>();
}

bool isMainTimeline(const DisplayObject& object) {
    return object.hasOwnTimeline() && object.timeline == object.timeline->movie;
}

// Empties the queue, or what is behind its first few, into `batch`: parents before children, trees in the
// order in which they were first named.
void takeInTreeOrder(ObjectList& queue, ObjectList& batch, uint32_t first = 0) {
    const std::span taken(queue.begin() + first, queue.end());
    for (DisplayObject* object : taken) object->flags |= DisplayObject::kReorderMark;
    for (DisplayObject* object : taken) {
        if (!object->hasFlag(DisplayObject::kReorderMark)) continue;
        DisplayObject* top = object;
        while (taken.size() > 1 && top->parent) top = top->parent;
        for (DisplayObject* o = top; o && batch.size() < taken.size(); o = o->nextInTree(top)) {
            if (!o->hasFlag(DisplayObject::kReorderMark)) continue;
            o->flags &= ~DisplayObject::kReorderMark;
            batch.add(o);
        }
        object->flags &= ~DisplayObject::kReorderMark;
    }
    while (queue.size() > first) queue.removeAt(queue.size() - 1);
}

DisplayObjectObject* constructFor(DisplayObject& object, ClassClosure* type) {
    Queues& queues = queuesOf(object);
    const Finally clear([&] { queues.pendingDisplayObject = nullptr; });
    queues.pendingDisplayObject = &object;
    return PlayerToplevel::of(type).make<DisplayObjectObject>(type);
}

// Whose code makes the object's class. A movie of the first machine is made by its loader's.
PlayerCodeContext* contextFor(const DisplayObject& object) {
    MovieThread* movie = object.timeline ? object.timeline->movie.get() : object.character->movie;
    if (!movie || movie->usesOrk2()) return movie ? PlayerCodeContext::of(*movie) : nullptr;
    if (movie->parentMovie) return PlayerCodeContext::of(*movie->parentMovie);
    // Imported from a movie of the first machine.
    const DisplayObject* const parent = object.parent;
    return parent && parent->character ? contextFor(*parent) : nullptr;
}

LoaderInfoObject* loaderInfoOf(const DisplayObject& root) {
    return root.timeline ? LoaderInfoObject::of(*root.timeline->movie) : nullptr;
}

// The parent's script object gets a property of the child's name.
void constructTimelineObject(DisplayObject& object, ObjectList& newRoots) {
    const bool isRoot = isMainTimeline(object);
    if (object.ork2Object() || (!isRoot && !object.parent)) return;
    DisplayObjectObject* parent = DisplayObjectObject::of(object.parent);  // the constructor may move it
    DisplayObjectObject* made =
        createScriptObjectFor(object, object.parent ? AddedEvents::kSend : AddedEvents::kLeaveOut);
    if (!object.timeline) return;
    if (!made) {
        MovieThread& movie = *object.timeline->movie;
        if (LoaderInfoObject* info = isRoot ? LoaderInfoObject::ifMade(movie) : nullptr)
            info->rootFailed(movie);
        return;
    }
    enterScripts(PlayerToplevel::of(made).vm(), nullptr, contextFor(object), [&] {
        if (isRoot) {
            newRoots.add(&object);
            if (LoaderInfoObject* info = loaderInfoOf(object)) info->rootConstructed(*made);
        } else if (parent) {
            parent->nameChild(object, made->atom());
        }
    });
}

void constructQueued(Queues& queues, ObjectList& newRoots, GC* gc) {
    ObjectList* const outer = std::exchange(queues.newRoots, &newRoots);
    const Finally restore([&] { queues.newRoots = outer; });
    while (!queues.construction.empty()) {
        ObjectList batch(gc);
        takeInTreeOrder(queues.construction, batch);
        for (DisplayObject* object : batch) {
            if (!object->hasFlag(DisplayObject::kAwaitsOrk2Object)) continue;
            object->flags &= ~DisplayObject::kAwaitsOrk2Object;
            constructTimelineObject(*object, newRoots);
        }
    }
}

// What a script places is constructed before the next clip's script runs.
void runFrameScripts(PlayerVmCore& core, Queues& queues, ObjectList& newRoots, uint32_t first = 0) {
    while (queues.frameScripts.size() > first) {
        ObjectList batch(core.gc);
        takeInTreeOrder(queues.frameScripts, batch, first);
        for (DisplayObject* clip : batch) {
            DisplayObjectObject* object = DisplayObjectObject::of(clip);
            TimelineThread* timeline = object ? object->timeline() : nullptr;
            if (!timeline || !(timeline->state & TimelineThread::kAwaitsScript)) continue;
            timeline->state &= ~TimelineThread::kAwaitsScript;
            if (core.stopScripts) continue;
            object->runFrameScript();
            constructQueued(queues, newRoots, core.gc);
        }
    }
}

// For a jump in a constructor. Scripts outside of the clip wait: they may name clips that are still to come.
void executeWithin(const DisplayObject& clip, PlayerVmCore& core, Queues& queues) {
    const auto isWithin = [&clip](const DisplayObject* object) {
        while (object && object != &clip) object = object->parent;
        return object != nullptr;
    };
    ObjectList& newRoots = *queues.newRoots;
    constructQueued(queues, newRoots, core.gc);
    uint32_t first = queues.frameScripts.size();
    while (first > 0 && isWithin(queues.frameScripts[first - 1])) --first;
    runFrameScripts(core, queues, newRoots, first);
}

// Could a script still come back to something in the tree, or does it show elsewhere? Apart from its own
// frame scripts only the native object names an object that is lost.
bool isInUse(const DisplayObject& root) {
    for (const DisplayObject* o = &root; o; o = o->nextInTree(&root)) {
        if (o->hasFlag(DisplayObject::kIsMask)) return true;
        const DisplayObjectObject* object = DisplayObjectObject::of(o);
        if (!object) continue;
        if (o->timeline == o->player().rootMovie) return true;  // nobody needs to refer to that one
        const auto* clip =
            PlayerToplevel::of(object).as<MovieClipObject>(object->atom(), MovieClipNatives::kClass);
        if (referencesTo(*object) > 1 + (clip ? clip->frameScriptsBoundToIt() : 0)) return true;
    }
    return false;
}

bool hearsFrames(const DisplayObject& object) {
    const EventDispatcherObject* listener = EventDispatcherObject::of(object);
    return listener &&
           listener->getListenerList(PlayerVmCore::of(object.player()).name<"enterFrame">(), false);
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

bool playsOn(DisplayObject& root) {
    return anyPart(root, [](const DisplayObject& o) {
        const bool plays = o.hasOwnTimeline() && o.timeline->frameCount > 1 &&
                           (o.timeline->state & TimelineThread::kPlaying);
        return plays || isGuestRoot(o) || hearsFrames(o);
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

}  // namespace

void createStage(PlayerCodeContext& context) {
    PlayerVmCore& core = context.toplevel().vm();
    const PseudoFrame frame(core, nullptr, &context);
    core.stage = constructFor(*core.player.displayList.stageRoot,
                              context.toplevel().playerClass(StageNatives::kClass));
}

DisplayObject* takePendingDisplayObject(PlayerVmCore& core) {
    return std::exchange(core.service<Queues>().pendingDisplayObject, nullptr);
}

DisplayObjectObject* createScriptObjectFor(DisplayObject& object, AddedEvents events) {
    PlayerCodeContext* context = object.character ? contextFor(object) : nullptr;
    if (!context) return nullptr;
    PlayerToplevel& top = context->toplevel();
    DisplayObjectObject* made = nullptr;
    enterScripts(top.vm(), nullptr, context, [&] {
        ClassClosure* type = context->classForCharacter(*object.character);
        if (!type) {
            const std::optional<ApiClass> id = defaultClassOf(object);
            if (!id) return;
            type = top.playerClass(*id);
        }
        if (!type->instanceTraits()->isSubtypeOf(top.vm().classTraits(DisplayObjectNatives::kClass))) {
            top.throwTypeError(ErrorId::kSymbolNotDisplayObject, type->instanceTraits());
        }
        made = constructFor(object, type);
        if (events == AddedEvents::kSend) {
            dispatchEventOfType(*made, top.vm().name<"added">(), Flow::kBubbles);
            if (made->isOnStage()) dispatchEventOfType(*made, top.vm().name<"addedToStage">());
        }
        // The main timeline of the first movie plays on, whatever its class.
        const bool isMovieClip = top.vm().isA(made->atom(), MovieClipNatives::kClass);
        if (!isMovieClip && object.isClip() && object.isOrk2Content() && made->timeline())
            made->timeline()->stop();
    });
    return made;
}

void queueConstruction(DisplayObject& object) {
    object.flags |= DisplayObject::kAwaitsOrk2Object;
    queuesOf(object).construction.add(&object);
}

void queueFrameScript(DisplayObject& clip) {
    clip.timeline->state |= TimelineThread::kAwaitsScript;
    queuesOf(clip).frameScripts.add(&clip);
}

void executeQueued(PlayerVmCore& core, const DisplayObject* jumping) {
    if (core.player.playback.paused || core.player.scriptRun.scriptDepth > 0) return;
    Queues& queues = core.service<Queues>();
    if (core.stopScripts) {  // only lets their timelines go on
        ObjectList none(core.gc);
        for (DisplayObject* object : queues.construction) object->flags &= ~DisplayObject::kAwaitsOrk2Object;
        queues.construction.clear();
        return runFrameScripts(core, queues, none);
    }
    if (queues.newRoots) return jumping ? executeWithin(*jumping, core, queues) : void();
    enterScripts(core, "[execute-queued]", nullptr, [&] {
        ObjectList newRoots(core.gc);
        constructQueued(queues, newRoots, core.gc);
        broadcast(core, Broadcast::kFrameConstructed);
        constructQueued(queues, newRoots, core.gc);  // after a listener's jump; the new script names them
        runFrameScripts(core, queues, newRoots);
        broadcast(core, Broadcast::kExitFrame);
        for (DisplayObject* root : newRoots) {
            if (LoaderInfoObject* info = loaderInfoOf(*root)) info->firstFrameDone(*root->timeline->movie);
        }
    });
}

void leftTree(DisplayObject& object) {
    if (playsOn(object)) queuesOf(object).removed.add(&object);
}

void stopLostClips(PlayerVmCore& core) {
    // Some movies lose clips all the time. The collector works about a microsecond on a page.
    constexpr uint64_t kMicrosecondsOfRestPerPage = 100;
    Queues& queues = core.service<Queues>();
    if (core.isRunning()) return;
    if (!queues.removed.empty()) core.gc->reapZeroCountTable();
    for (DisplayObject* root : queues.removed) {
        if (root->parent) continue;  // it has come back
        if (!isInUse(*root)) stopTimelines(*root);
        if (!playsOn(*root)) continue;
        releaseStreams(*root);
        queues.perhapsLost[root] = 0;
    }
    queues.removed.clear();

    const uint64_t now = readMicroseconds();
    if (queues.perhapsLost.empty() || now < queues.nextCollection) return;
    queues.nextCollection = now + kMicrosecondsOfRestPerPage * core.gc->pagesInUse();
    core.player.lifetime.collectionRequested = true;
}

// --- What the stage reports

// A constructor adds the frame scripts, and queues the one that is due itself.
void frameEntered(TimelineThread& timeline) {
    DisplayObject* clip = timeline.displayObject;
    if (!clip) return;
    if (const DisplayObjectObject* object = DisplayObjectObject::of(clip)) {
        if (object->hasFrameScriptAtCurrentFrame()) queueFrameScript(*clip);
    } else if (&timeline == timeline.movie && !clip->hasFlag(DisplayObject::kInitialized)) {
        clip->flags |= DisplayObject::kInitialized;  // one try is enough
        queueConstruction(*clip);
    }
}

// Until then the parent's constructor sees to its children.
void objectPlaced(DisplayObject& object) {
    const DisplayObjectObject* parent = DisplayObjectObject::of(object.parent);
    if (parent && parent->childrenConstructed) queueConstruction(object);
}

void announceAdded(DisplayObject& object) {
    DisplayObjectObject* added = DisplayObjectObject::of(&object);
    PlayerVmCore& core = PlayerVmCore::of(added->core());
    dispatchEventOfType(*added, core.name<"added">(), Flow::kBubbles);
    if (added->isOnStage()) dispatchEventToSubtree(*added, core.name<"addedToStage">());
}

void announceRemoved(DisplayObject& object) {
    DisplayObjectObject* removed = DisplayObjectObject::of(&object);
    PlayerVmCore& core = PlayerVmCore::of(removed->core());
    dispatchEventOfType(*removed, core.name<"removed">(), Flow::kBubbles);
    if (removed->isOnStage()) dispatchEventToSubtree(*removed, core.name<"removedFromStage">());
}

void removedByTimeline(DisplayObject& object) {
    if (object.ork2Object()) {
        announceRemoved(object);
        if (DisplayObjectObject* parent = DisplayObjectObject::of(object.parent))
            parent->clearParentReference(object);
    }
    leftTree(object);
}

}  // namespace ork2
