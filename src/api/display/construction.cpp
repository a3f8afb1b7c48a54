#include "api/display/construction.h"

#include <algorithm>
#include <utility>

#include "api/display/bitmaps/bitmap.h"
#include "api/display/loading/loader_info.h"
#include "api/display/lost_clips.h"
#include "api/display/objects.h"
#include "api/display/script_objects.h"
#include "api/events/broadcasts.h"
#include "api/events/raise.h"
#include "api/integration/enter.h"
#include "api/integration/toplevel.h"
#include "display/display_list.h"
#include "display/tree_walk.h"
#include "memory/script_thread.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "player/movie/movie.h"
#include "player/movie/moving_timeline.h"

namespace ork2 {
namespace {

using ObjectList = CollectedList<Member<DisplayObject>>;

// All that have a mark because they wait, whichever queue or batch they stand in. Who loses it stays for a
// while.
class Marked {
  public:
    using Test = bool (*)(const DisplayObject&);

    Marked(GC* gc, Test waits) : waits_(waits), objects_(gc) {}

    void add(DisplayObject& object) {
        if (objects_.size() >= 2 * sizeAfterTidying_ + kFew) tidy();
        objects_.add(&object);
    }

    void tidy() {
        const auto end = std::remove_if(objects_.begin(), objects_.end(),
                                        [&](const auto& object) { return !waits_(*object); });
        while (objects_.end() != end) objects_.removeAt(objects_.size() - 1);
        sizeAfterTidying_ = objects_.size();
    }

    // Adds those in the clip to `list`, in the order of the tree. Either the clip is small, or few wait.
    void findIn(DisplayObject& clip, ObjectList& list);

  private:
    static constexpr uint32_t kFew = 16;

    const Test waits_;
    ObjectList objects_;
    uint32_t sizeAfterTidying_ = 0;
};

bool awaitsConstruction(const DisplayObject& object) {
    return object.hasFlag(DisplayObject::kAwaitsOrk2Object);
}

bool awaitsScript(const DisplayObject& object) {
    return object.hasOwnTimeline() && object.timeline->state & Timeline::kAwaitsScript;
}

// An object may stand in a queue twice; its flag says whether it still waits.
struct Queues : ApiService {
    explicit Queues(PlayerVmCore& core)
        : ApiService(core),
          unmade(core.gc, awaitsConstruction),
          withScript(core.gc, awaitsScript),
          construction(core.gc),
          frameScripts(core.gc),
          newRoots(core.gc) {}

    Marked unmade, withScript;
    ObjectList construction, frameScripts;
    ObjectList newRoots;  // of movies whose scripts have yet to hear that it has begun

    int runs = 0;  // on the stack
    // The innermost constructor or frame script that the queues have led to.
    struct Work {
        DisplayObject* object = nullptr;
        bool constructs = false;
        bool isInConstructor = false;  // itself, or further out
        bool isNamed = false;          // before the constructor is done
    } work;
};

Queues& queuesOf(const DisplayObject& object) {
    return PlayerVmCore::of(object.player()).service<Queues>();
}

bool isMainTimeline(const DisplayObject& object) {
    return object.hasOwnTimeline() && object.timeline == object.timeline->movie;
}

// The innermost object that holds both, or null: they lie in different trees.
DisplayObject* holderOfBoth(DisplayObject* one, DisplayObject* other) {
    const auto depthOf = [](const DisplayObject* object) {
        int depth = 0;
        while ((object = object->parent)) ++depth;
        return depth;
    };
    int ahead = depthOf(one) - depthOf(other);
    for (; ahead > 0; --ahead) one = one->parent;
    for (; ahead < 0; ++ahead) other = other->parent;
    for (; one != other; other = other->parent) one = one->parent;
    return one;
}

// Holds the object and whatever else of its tree is in the queue. A clip that jumps names only what is in it,
// while thousands may stand around it.
DisplayObject& holderInQueue(DisplayObject& object, ObjectList& queue) {
    constexpr uint32_t kFew = 16;
    if (queue.size() > kFew) return topOf(object);
    DisplayObject* holder = &object;
    for (DisplayObject* other : queue) {
        DisplayObject* const both = other == holder ? holder : holderOfBoth(holder, other);
        if (both) holder = both;
    }
    return *holder;
}

// Empties the queue into `batch`: parents before children, trees in the order in which they were first named.
void takeInTreeOrder(ObjectList& queue, ObjectList& batch) {
    uint32_t count = 0;
    for (DisplayObject* object : queue) {
        if (!object->hasFlag(DisplayObject::kReorderMark)) ++count;
        object->flags |= DisplayObject::kReorderMark;
    }
    for (DisplayObject* object : queue) {
        if (!object->hasFlag(DisplayObject::kReorderMark)) continue;
        DisplayObject* const top = &holderInQueue(*object, queue);
        for (DisplayObject* o = top; o && batch.size() < count; o = o->nextInTree(top)) {
            if (!o->hasFlag(DisplayObject::kReorderMark)) continue;
            o->flags &= ~DisplayObject::kReorderMark;
            batch.add(o);
        }
        object->flags &= ~DisplayObject::kReorderMark;
    }
    queue.clear();
}

void Marked::findIn(DisplayObject& clip, ObjectList& list) {
    ObjectList found(GC::of(&clip)), sorted(GC::of(&clip));
    uint32_t steps = 0;
    DisplayObject* o = &clip;
    for (; o && steps <= objects_.size(); o = o->nextInTree(&clip), ++steps) {
        if (waits_(*o)) found.add(o);
    }
    if (steps > kFew) tidy();  // costs no more than the steps, and saves the next ones
    if (o) {
        found.clear();
        for (DisplayObject* object : objects_) {
            if (waits_(*object) && object->isSelfOrDescendantOf(&clip)) found.add(object);
        }
        takeInTreeOrder(found, sorted);
    }
    for (DisplayObject* object : o ? sorted : found) list.add(object);
}

LoaderInfoObject* loaderInfoOf(const DisplayObject& root) {
    return root.timeline ? LoaderInfoObject::of(*root.timeline->movie) : nullptr;
}

void constructTimelineObject(DisplayObject& object, Queues& queues) {
    const bool isRoot = isMainTimeline(object);
    if (!isRoot && !object.parent) return;
    if (BitmapObject* const bitmap = BitmapObject::of(object)) {  // its timeline shows another picture there
        enterScripts(PlayerToplevel::of(bitmap).vm(), nullptr, contextFor(object),
                     [&] { bitmap->adoptPlacedPicture(); });
    }
    if (object.ork2Object()) return;
    DisplayObjectObject* parent = DisplayObjectObject::of(object.parent);  // the constructor may move it
    DisplayObjectObject* made =
        createScriptObjectFor(object, object.parent ? AddedEvents::kSend : AddedEvents::kLeaveOut);
    if (!object.timeline) return;
    if (!made) {
        Movie& movie = *object.timeline->movie;
        if (LoaderInfoObject* info = isRoot ? LoaderInfoObject::ifMade(movie) : nullptr)
            info->rootFailed(movie);
        return;
    }
    if (!isRoot) return queues.work.isNamed ? void() : nameIn(parent, object);
    enterScripts(PlayerToplevel::of(made).vm(), nullptr, contextFor(object), [&] {
        queues.newRoots.add(&object);
        if (LoaderInfoObject* info = loaderInfoOf(object)) info->rootConstructed(*made);
    });
}

class AtWork final : UnwindScope {
  public:
    AtWork(Queues& queues, DisplayObject& object, bool constructs) : queues_(queues), before_(queues.work) {
        queues.work = {&object, constructs, constructs || before_.isInConstructor};
    }
    ~AtWork() override { queues_.work = before_; }

  private:
    Queues& queues_;
    const Queues::Work before_;
};

void construct(ObjectList& batch, Queues& queues) {
    for (DisplayObject* object : batch) {
        if (!awaitsConstruction(*object)) continue;
        object->flags &= ~DisplayObject::kAwaitsOrk2Object;
        const AtWork work(queues, *object, true);
        constructTimelineObject(*object, queues);
    }
}

void constructQueued(Queues& queues, GC* gc) {
    while (!queues.construction.empty()) {
        ObjectList batch(gc);
        takeInTreeOrder(queues.construction, batch);
        construct(batch, queues);
    }
}

void constructWithin(DisplayObject& clip, Queues& queues, GC* gc) {
    while (true) {
        ObjectList batch(gc);
        queues.unmade.findIn(clip, batch);
        if (batch.empty()) return;
        construct(batch, queues);
    }
}

// If it is due. What it has placed is to be constructed before the next clip's script runs.
bool runFrameScript(DisplayObject& clip, Queues& queues, const PlayerVmCore& core) {
    if (!awaitsScript(clip)) return false;
    clip.timeline->state &= ~Timeline::kAwaitsScript;
    DisplayObjectObject* object = DisplayObjectObject::of(&clip);
    if (!object || core.stopScripts) return false;
    const AtWork work(queues, clip, false);
    object->runFrameScript();
    return true;
}

void runQueuedFrameScripts(PlayerVmCore& core, Queues& queues) {
    while (!queues.frameScripts.empty()) {
        ObjectList batch(core.gc);
        takeInTreeOrder(queues.frameScripts, batch);
        for (DisplayObject* clip : batch) {
            if (runFrameScript(*clip, queues, core)) constructQueued(queues, core.gc);
        }
    }
}

bool hasScript(const DisplayObject* clip) {
    const DisplayObjectObject* object = DisplayObjectObject::of(clip);
    return object && object->hasFrameScriptAtCurrentFrame();
}

// --- After a jump

// What a jump runs at once.
struct Reach {
    DisplayObject* clip = nullptr;  // the scripts that are due in there; null: none
    bool isFrame = false;           // whatever is new, too, and all hear of the frame
    bool othersFirst = false;       // not before all that stands around the clip is constructed
};

bool isFrameWhole(const PlayerVmCore& core, const Queues& queues) {
    return !queues.work.isInConstructor && !isAnythingMoving(core.player);
}

// Such code may lead to that of the next clip, which jumps as well. When they are so many in each other,
// others wait until those further out on the stack go on: there they are in the batches.
bool mayGoDeeper() {
    constexpr uintptr_t kMostStack = 256 << 10;  // for about a hundred
    return script_thread::stackTop() - reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) < kMostStack;
}

// A jump elsewhere leaves all clips their turn, as the tree has them. While a script sets up what is in its
// own clip, the others wait until it has ended.
//
// In a constructor, or while something moves, the frame is not whole. Then scripts outside of the clip wait:
// they may name clips that are still to come. Those in the clip may name what stands beside it.
Reach reachOf(DisplayObject& jumping, const PlayerVmCore& core, const Queues& queues) {
    if (isInFrame(jumping)) return {};
    const DisplayObject* const own = queues.work.object;
    const bool isInOwnClip = !own || jumping.isSelfOrDescendantOf(own);
    const bool othersMayCome = mayGoDeeper();
    if (isFrameWhole(core, queues))
        return {.clip = isInOwnClip || !othersMayCome ? &jumping : &topOf(jumping), .isFrame = true};
    if (!othersMayCome && !isInOwnClip && own->isSelfOrDescendantOf(&jumping)) return {};
    return {.clip = &jumping, .othersFirst = othersMayCome && !isAnythingMoving(core.player)};
}

bool hasCodeToRun(DisplayObject& clip) {
    for (DisplayObject* o = &clip; o; o = o->nextInTree(&clip)) {
        if (awaitsConstruction(*o) || (awaitsScript(*o) && hasScript(o))) return true;
    }
    return false;
}

// Others may ask for the one that jumps, which else gets its name when it is done. Accessors of names hear of
// it once.
void nameOwnClip(Queues& queues) {
    const DisplayObject& own = *queues.work.object;
    if (!own.parent || std::exchange(queues.work.isNamed, true)) return;
    nameIn(DisplayObjectObject::of(own.parent), own);
}

void executeWithin(DisplayObject& clip, bool othersFirst, PlayerVmCore& core, Queues& queues) {
    if (queues.work.constructs && hasCodeToRun(clip)) nameOwnClip(queues);
    constructWithin(clip, queues, core.gc);
    while (true) {
        ObjectList batch(core.gc);
        queues.withScript.findIn(clip, batch);
        if (batch.empty()) return;
        if (othersFirst && std::ranges::any_of(batch, hasScript))
            constructWithin(topOf(clip), queues, core.gc);
        for (DisplayObject* next : batch) {
            // A script may have taken it out of the clip, and sent it to another frame.
            const bool hasLeft = awaitsScript(*next) && !next->isSelfOrDescendantOf(&clip);
            if (hasLeft) constructWithin(*next, queues, core.gc);
            if (runFrameScript(*next, queues, core)) constructWithin(clip, queues, core.gc);
        }
    }
}

void tellNewRoots(Queues& queues, uint32_t first, GC* gc) {
    ObjectList roots(gc);
    while (queues.newRoots.size() > first) {
        roots.add(queues.newRoots[first].get());
        queues.newRoots.removeAt(first);
    }
    for (DisplayObject* root : roots) {
        if (LoaderInfoObject* info = loaderInfoOf(*root)) info->firstFrameDone(*root->timeline->movie);
    }
}

void execute(PlayerVmCore& core, Queues& queues, FrameEvents events) {
    enterScripts(core, "[execute-queued]", nullptr, [&] {
        const uint32_t firstRoot = queues.runs ? queues.newRoots.size() : 0;
        ++queues.runs;
        const Finally end([&] {
            if (--queues.runs) return;
            queues.unmade.tidy();
            queues.withScript.tidy();
        });
        constructQueued(queues, core.gc);
        if (events == FrameEvents::kSend) broadcast(core, Broadcast::kFrameConstructed);
        constructQueued(queues, core.gc);  // after a listener's jump; the new script names them
        runQueuedFrameScripts(core, queues);
        if (events == FrameEvents::kSend) broadcast(core, Broadcast::kExitFrame);
        tellNewRoots(queues, firstRoot, core.gc);
    });
}

}  // namespace

void queueConstruction(DisplayObject& object) {
    Queues& queues = queuesOf(object);
    if (!awaitsConstruction(object)) queues.unmade.add(object);
    object.flags |= DisplayObject::kAwaitsOrk2Object;
    queues.construction.add(&object);
}

void constructGuest(DisplayObject& root) {
    queueConstruction(root);
    PlayerVmCore& core = PlayerVmCore::of(root.player());
    if (!core.stopScripts) constructWithin(root, core.service<Queues>(), core.gc);
}

void queueFrameScript(DisplayObject& clip) {
    Queues& queues = queuesOf(clip);
    if (!awaitsScript(clip)) queues.withScript.add(clip);
    clip.timeline->state |= Timeline::kAwaitsScript;
    queues.frameScripts.add(&clip);
}

static bool mustWait(const PlayerVmCore& core) {
    return core.player.playback.paused || core.player.scriptRun.scriptDepth > 0;
}

// Only lets their timelines go on.
static void dropQueued(PlayerVmCore& core, Queues& queues) {
    for (DisplayObject* object : queues.construction) object->flags &= ~DisplayObject::kAwaitsOrk2Object;
    queues.construction.clear();
    runQueuedFrameScripts(core, queues);
}

void executeQueued(PlayerVmCore& core, FrameEvents events) {
    if (mustWait(core)) return;
    Queues& queues = core.service<Queues>();
    if (core.stopScripts) return dropQueued(core, queues);
    if (isFrameWhole(core, queues)) execute(core, queues, events);
}

void executeAfterJump(PlayerVmCore& core, DisplayObject& clip) {
    if (mustWait(core)) return;
    Queues& queues = core.service<Queues>();
    if (core.stopScripts) return dropQueued(core, queues);
    const Reach reach = reachOf(clip, core, queues);
    if (!reach.clip) return;
    if (!reach.isFrame) return executeWithin(clip, reach.othersFirst, core, queues);
    if (queues.runs) queues.withScript.findIn(*reach.clip, queues.frameScripts);
    execute(core, queues, FrameEvents::kSend);
}

// --- What the stage reports

// A constructor adds the frame scripts, and queues the one that is due itself. Frames that only show for a
// printer run none, nor does the one that the clip then goes back to.
void frameEntered(Timeline& timeline) {
    DisplayObject* clip = timeline.displayObject;
    if (!clip) return;
    if (const DisplayObjectObject* object = DisplayObjectObject::of(clip)) {
        if (!timeline.player->displayList.page && object->hasFrameScriptAtCurrentFrame())
            queueFrameScript(*clip);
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

// What a clip was taken out of may come into that clip. Then it is around it no more.
static void endCircle(DisplayObject& top) {
    const auto formerOf = [](const DisplayObject& lost) -> DisplayObject* {
        const DisplayObjectObject* object = DisplayObjectObject::of(&lost);
        return object ? object->formerParent.get() : nullptr;
    };
    for (DisplayObject* former = formerOf(top); former; former = formerOf(topOf(*former))) {
        if (&topOf(*former) == &top) DisplayObjectObject::of(&top)->formerParent = nullptr;
    }
}

void announceAdded(DisplayObject& object) {
    DisplayObjectObject* added = DisplayObjectObject::of(&object);
    added->formerParent = nullptr;
    endCircle(topOf(object));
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

void removedByTimeline(DisplayObject& object, bool inJumpBack) {
    if (object.ork2Object()) {
        announceRemoved(object);
        // Up to version 9 its scripts still find what was around it. After a jump back that still knows it by
        // name, too: the scripts of the new frame may have to tidy up after it.
        const bool staysKnown = object.parent && object.parent->movieVersion() <= 9;
        if (staysKnown) DisplayObjectObject::of(&object)->formerParent = object.parent;
        DisplayObjectObject* parent = DisplayObjectObject::of(object.parent);
        if (parent && !(staysKnown && inJumpBack)) parent->clearParentReference(object);
    }
    leftTree(object);
}

}  // namespace ork2
