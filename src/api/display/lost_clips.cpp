#include "api/display/lost_clips.h"

#include <array>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "api/display/loading/guests.h"
#include "api/display/movie_clip.natives.h"
#include "api/display/objects.h"
#include "api/display/simple_button.h"
#include "api/display/simple_button.natives.h"
#include "api/integration/toplevel.h"
#include "display/display_list.h"
#include "foundation/clock.h"
#include "memory/references.h"
#include "player/calls/sound.h"
#include "player/core/lifetime.h"
#include "player/core/player.h"
#include "player/movie/movie_thread.h"

namespace ork2 {
namespace {

struct LostClips : ApiService {
    explicit LostClips(PlayerVmCore& core) : ApiService(core), removed(core.gc) {}

    // What outlives several collections is kept by a script. One may be misled: by an old word on the stack.
    void presweep() override {
        for (auto& each : perhapsLost) ++each.second;
        std::erase_if(perhapsLost, [](const auto& each) {
            const auto [object, collections] = each;
            return !GC::isMarked(object) || object->parent || collections == kMostCollections;
        });
    }

    static constexpr int kMostCollections = 4;

    CollectedList<Member<DisplayObject>> removed;  // in this frame
    // What has left the tree and plays on, with the collections since. It must not stay for this.
    std::unordered_map<const DisplayObject*, int> perhapsLost;
    uint64_t nextCollection = 0;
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

void leftTree(DisplayObject& object) {
    if (playsOn(object)) PlayerVmCore::of(object.player()).service<LostClips>().removed.add(&object);
}

void stopLostClips(PlayerVmCore& core) {
    // Some movies lose clips all the time. The collector works about a microsecond on a page.
    constexpr uint64_t kMicrosecondsOfRestPerPage = 100;
    LostClips& clips = core.service<LostClips>();
    if (core.isRunning()) return;
    if (!clips.removed.empty()) core.gc->reapZeroCountTable();
    for (uint32_t i = 0; i < clips.removed.size(); ++i) {  // accessors of names may remove others
        DisplayObject* const root = clips.removed[i];
        if (root->parent) continue;  // it has come back
        if (!isInUse(*root)) stopTimelines(*root);
        if (!playsOn(*root)) continue;
        // Now the collector decides, which goes by all that names it.
        if (DisplayObjectObject* former = formerParentThatKnows(*root)) former->clearParentReference(*root);
        releaseStreams(*root);
        clips.perhapsLost[root] = 0;
    }
    clips.removed.clear();

    const uint64_t now = readMicroseconds();
    if (clips.perhapsLost.empty() || now < clips.nextCollection) return;
    clips.nextCollection = now + kMicrosecondsOfRestPerPage * core.gc->pagesInUse();
    core.player.lifetime.collectionRequested = true;
}

}  // namespace ork2
