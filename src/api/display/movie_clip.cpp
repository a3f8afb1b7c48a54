/*
 * Moves a clip's timeline for scripts, runs the functions attached to its frames, and reports its
 * scenes and labels. The natives turn a scene, a label or a number counted from 1 into a frame
 * counted from 0 over the whole timeline, and hand it to MovieClipObject::goTo. That jumps at
 * once, or, while a frame script of the same clip runs, only notes the jump for runFrameScript to
 * carry out afterwards. Scenes is a view made anew for each call; it refers to the timeline and
 * must not outlive it.
 */
#include "api/display/movie_clip.natives.h"

#include <cmath>

#include "api/display/construction.h"
#include "api/display/lost_clips.h"
#include "api/display/objects.h"
#include "api/integration/enter.h"
#include "api/integration/toplevel.h"
#include "foundation/numbers.h"
#include "memory/references.h"
#include "player/movie/movie.h"
#include "player/movie/tags.h"
#include "vm2/classes/arrays/array.h"
#include "vm2/classes/objects/function.h"

namespace ork2 {
namespace {

using NamedFrame = Movie::NamedFrame;

// The scenes and labels of a timeline. Only a main timeline can have a table of them; any other is one scene
// without a name, whose labels are its tags.
class Scenes {
  public:
    explicit Scenes(const Timeline& timeline) : timeline_(timeline) {
        // A movie is itself a timeline, so equal addresses mean the main one. For any other the
        // table stays empty, and the methods below answer for a single scene from frame 0 to
        // frameCount.
        if (&timeline == timeline.movie) table_ = timeline.movie->scenes;
    }

    bool haveTable() const { return !table_.empty(); }
    // At least 1, so that there is a current scene and count() - 1 is a valid scene even without a
    // table.
    uint32_t count() const { return std::max<uint32_t>(uint32_t(table_.size()), 1); }
    const char* name(uint32_t scene) const { return haveTable() ? table_[scene].name : ""; }
    int32_t start(uint32_t scene) const { return haveTable() ? frameOf(table_[scene]) : 0; }
    // The frame after the scene's last one. With starts 0 and 10 in a timeline of 25 frames, scene
    // 0 ends at 10 and scene 1 at 25.
    int32_t end(uint32_t scene) const {
        return scene + 1 < count() ? start(scene + 1) : timeline_.frameCount;
    }

    // Goes on while the next scene has already begun, so the table has to be in the order of its
    // starts. With starts 0, 10 and 20, frame 10 belongs to scene 1.
    uint32_t current() const {
        uint32_t scene = 0;
        while (scene + 1 < count() && start(scene + 1) <= timeline_.currentFrame) ++scene;
        return scene;
    }

    // visit(frame, name), in the order of frames.
    template <class Visit>
    void forEachLabel(Visit visit) const {
        if (haveTable()) {
            for (const NamedFrame& label : timeline_.movie->frameLabels) visit(frameOf(label), label.name);
            return;
        }
        TagReader tags = timeline_.firstTag();
        int32_t frame = 0;
        // Code 0 ends a timeline's tags. A timeline without bytes has no labels.
        for (int code; timeline_.bytes && (code = tags.readTagHeader(timeline_.bytes->size())) > 0;) {
            const char* label = code == kTagFrameLabel ? tags.tagBody().readString() : nullptr;
            if (label) visit(frame, label);
            // Counted after the label is visited: a label belongs to the frame whose ShowFrame tag
            // follows it, and one ahead of the first ShowFrame is on frame 0.
            frame += code == kTagShowFrame;
            tags.position = tags.tagEnd;
        }
    }

  private:
    static int32_t frameOf(const NamedFrame& named) {
        // Limited before the conversion, as a number above INT32_MAX would turn negative and upset
        // the comparisons of frames.
        return int32_t(std::min<uint32_t>(named.frame, UINT16_MAX));
    }

    const Timeline& timeline_;
    std::span<const NamedFrame> table_;
};

bool isCalled(const String* wanted, const char* name) {
    return wanted->toUTF8() == name;
}

// Without a table the loop is not entered, so any scene name ends in the error. The error call
// leaves by throwing, as there is no scene to return after it.
uint32_t findScene(const Toplevel& top, const Scenes& scenes, String* name) {
    for (uint32_t scene = 0; scenes.haveTable() && scene < scenes.count(); ++scene) {
        if (isCalled(name, scenes.name(scene))) return scene;
    }
    top.throwArgumentError(ErrorId::kSceneNotFound, name);
}

// With a table, only labels inside the given scene count, and the first of several equal ones
// wins. Without one, the scene plays no part and the timeline searches its own tags.
int32_t findLabel(const Toplevel& top, Timeline& timeline, uint32_t scene, String* label) {
    const Scenes scenes(timeline);
    if (!scenes.haveTable()) return timeline.findFrameLabel(label->toUTF8().c_str(), 0, true);
    std::optional<int32_t> found;
    scenes.forEachLabel([&](int32_t frame, const char* name) {
        if (!found && frame >= scenes.start(scene) && frame < scenes.end(scene) && isCalled(label, name))
            found = frame;
    });
    if (!found) top.throwArgumentError(ErrorId::kLabelNotFound, label, scenes.name(scene));
    return *found;
}

void goToFrameOrLabel(NativeCall& call, MovieClipObject& clip, Atom frame, String* sceneName, bool play) {
    String* text = frame.isInt() ? nullptr : call.core.string(frame);  // may run scripts
    // Fetched only after the conversion above, since scripts that it runs may change what the clip
    // has.
    Timeline* timeline = clip.timeline();
    if (!timeline) return;
    const Scenes scenes(*timeline);
    const uint32_t scene = sceneName ? findScene(call.toplevel(), scenes, sceneName) : scenes.current();
    // Text that reads as a number is a frame number, so "5" means frame 5 even if a label has that
    // name. Only text that gives NaN is looked up as a label.
    const double number = text ? call.core.number(text->atom()) : frame.intValue();
    if (std::isnan(number)) return clip.goTo(findLabel(call.toplevel(), *timeline, scene, text), play);
    // Frame 3 of a scene that starts at 10 is 10 + 3 - 1 = 12. The clamp keeps the conversion to
    // int32_t defined for huge or infinite numbers; NaN has to be gone by now, as it would pass
    // through the clamp.
    clip.goTo(scenes.start(scene) + int32_t(std::clamp<double>(number, -UINT16_MAX, UINT16_MAX + 1)) - 1,
              play);
}

void goToNeighbourFrame(MovieClipObject& clip, int32_t step) {
    if (const Timeline* timeline = clip.timeline()) clip.goTo(timeline->currentFrame + step, false);
}

void goToNeighbourScene(MovieClipObject& clip, int32_t step) {
    if (!clip.timeline()) return;
    const Scenes scenes(*clip.timeline());
    // Past either end the clamp starts the outermost scene again. The sum is signed so that scene
    // 0 with step -1 gives -1, which becomes 0, and does not wrap around.
    clip.goTo(
        scenes.start(std::clamp<int32_t>(int32_t(scenes.current()) + step, 0, int32_t(scenes.count()) - 1)),
        true);
}

ScriptObject* makeScene(PlayerToplevel& top, const Scenes& scenes, uint32_t scene) {
    const int32_t start = scenes.start(scene), end = scenes.end(scene);
    ArrayObject* labels = ArrayObject::make(top);
    scenes.forEachLabel([&](int32_t frame, const char* name) {
        // Labels of the other scenes are left out. The rest are numbered from 1 within the scene:
        // a label on frame 12 of a scene that starts at 10 gets 3.
        if (frame < start || frame >= end) return;
        labels->push(top.make(FrameLabelNatives::kClass, name, frame - start + 1)->atom());
    });
    return top.make(SceneNatives::kClass, scenes.name(scene), labels, end - start);
}

}  // namespace

void MovieClipObject::goTo(int32_t frame, bool play) {
    Timeline* own = timeline();
    if (!own) return;
    // The running script goes on in the frame that it belongs to. There is one slot, so of several
    // jumps in a script the last one counts.
    if (inFrameScript_) {
        pendingJump_ = {frame, play};
        return;
    }
    own->gotoFrame(frame);
    if (play) own->play();
    // The native object is looked at after the jump, not before it, because the jump itself can
    // change what the clip has.
    if (nativeObject && getMovieVersion(own->movie) >= 10)
        executeAfterJump(PlayerVmCore::of(core()), *nativeObject);
}

void MovieClipObject::setFrameScript(int32_t frame, Atom function) {
    // The frame becomes the key as a small integer atom, so one that does not fit is ignored, as
    // is a negative one. The function is not checked: runFrameScript passes over a value that is
    // not an object.
    if (frame < 0 || !Atom::fitsInt(frame)) return;
    if (!frameScripts_) frameScripts_ = gcNew<HeapHashtable>(gc(), 0);
    frameScripts_->add(Atom::fromSmallInt(frame), function);
}

// Such a closure refers back to the clip although no script holds the closure. The count lets
// those references be told from the ones by which a script can still reach the clip.
uint32_t MovieClipObject::frameScriptsBoundToIt() const {
    if (!frameScripts_) return 0;
    uint32_t count = 0;
    // Index 0 both starts the walk and, when it comes back, ends it.
    for (int32_t i = 0; (i = frameScripts_->nextIndex(i, &i));) {
        const Atom script = frameScripts_->valueAt(i);
        if (!script.isObject() || !script.object()->isMethodClosure()) continue;
        const auto& method = static_cast<const MethodClosure&>(*script.object());
        // A single reference is the one from the table itself. A closure that a script has also
        // stored elsewhere has more and is not counted.
        count += method.savedThis.get() == atom() && referencesTo(method) == 1;
    }
    return count;
}

Atom MovieClipObject::frameScript() const {
    const Timeline* own = frameScripts_ ? timeline() : nullptr;
    return own ? frameScripts_->get(Atom::fromSmallInt(own->currentFrame)) : Atom::undefined();
}

void MovieClipObject::runFrameScript() {
    const Atom script = frameScript();
    if (!script.isObject()) return;
    PlayerVmCore& vm = PlayerVmCore::of(core());
    // The old value is kept because runs can nest. An inner run must not clear the flag while the
    // outer script is still going.
    const bool wasInFrameScript = std::exchange(inFrameScript_, true);
    PlayerCodeContext* const context = timeline() ? PlayerCodeContext::ifMade(*timeline()->movie) : nullptr;
    // Set only once the call has returned. A script that throws leaves it false, and the clip is
    // stopped below.
    bool ended = false;
    enterScripts(vm, nullptr, context, [&] {
        const auto run = [&] {
            Atom receiver = atom();
            script.object()->call(0, &receiver);
            ended = true;
        };
        isOnStage() || !nativeObject ? run() : runOffStage(*nativeObject, vm, run);
    });
    // Restored ahead of the goTo below, which would otherwise only note the same jump again.
    inFrameScript_ = wasInFrameScript;
    if (!ended && timeline()) timeline()->stop();
    // A jump that the script asked for before it threw is still carried out, after the stop.
    if (!pendingJump_) return;
    const Jump jump = *pendingJump_;
    pendingJump_.reset();  // assigning an empty one copies words of the stack, which keep what they name
    // In a nested run the flag is still set here, so goTo puts the jump off once more, until the
    // outer script has ended.
    goTo(jump.frame, jump.play);
}

// --- Moving

void MovieClipNatives::play(NativeCall&, MovieClipObject* self) {
    if (self->timeline()) self->timeline()->play();
}

void MovieClipNatives::stop(NativeCall&, MovieClipObject* self) {
    if (self->timeline()) self->timeline()->stop();
}

void MovieClipNatives::gotoAndPlay(NativeCall& call, MovieClipObject* self, Atom frame, String* scene) {
    goToFrameOrLabel(call, *self, frame, scene, true);
}

void MovieClipNatives::gotoAndStop(NativeCall& call, MovieClipObject* self, Atom frame, String* scene) {
    goToFrameOrLabel(call, *self, frame, scene, false);
}

void MovieClipNatives::nextFrame(NativeCall&, MovieClipObject* self) {
    goToNeighbourFrame(*self, 1);
}

void MovieClipNatives::prevFrame(NativeCall&, MovieClipObject* self) {
    goToNeighbourFrame(*self, -1);
}

void MovieClipNatives::nextScene(NativeCall&, MovieClipObject* self) {
    goToNeighbourScene(*self, 1);
}

void MovieClipNatives::prevScene(NativeCall&, MovieClipObject* self) {
    goToNeighbourScene(*self, -1);
}

void MovieClipNatives::addFrameScript(NativeCall& call, MovieClipObject* self, Rest pairs) {
    const auto count = int32_t(pairs.size());
    // The pairs must be complete. With 3 arguments the error names 3 as given and 4 as expected.
    if (count < 2 || count % 2)
        call.toplevel().throwArgumentError(ErrorId::kTooFewArguments, count, count + 1);
    // Frames count from 0 here, unlike those of gotoAndPlay, since they are compared with the
    // timeline's currentFrame.
    for (size_t i = 0; i < pairs.size(); i += 2)
        self->setFrameScript(call.core.integer(pairs[i]), pairs[i + 1]);
    // The clip already stands on this frame, so its new script is queued now and does not wait
    // until the frame is entered again. Having a script there implies a timeline, and so a native
    // object.
    if (self->hasFrameScriptAtCurrentFrame()) queueFrameScript(*self->nativeObject);
}

// --- Where it is

int32_t MovieClipNatives::get_currentFrame(NativeCall&, MovieClipObject* self) {
    if (!self->timeline()) return 0;
    const Scenes scenes(*self->timeline());
    // Counted from 1 within the scene: frame 12 of the timeline is 3 in a scene that starts at 10.
    return self->timeline()->currentFrame - scenes.start(scenes.current()) + 1;
}

int32_t MovieClipNatives::get_totalFrames(NativeCall&, MovieClipObject* self) {
    // Counts the frames of all scenes, whereas currentFrame starts anew in each.
    return self->timeline() ? self->timeline()->frameCount : 0;
}

int32_t MovieClipNatives::get_framesLoaded(NativeCall&, MovieClipObject* self) {
    const Timeline* timeline = self->timeline();
    return timeline ? std::min(timeline->frameCount, timeline->framesLoaded()) : 0;
}

String* MovieClipNatives::get_currentLabel(NativeCall& call, MovieClipObject* self) {
    const Timeline* timeline = self->timeline();
    if (!timeline) return nullptr;
    const char* last = nullptr;
    Scenes(*timeline).forEachLabel([&](int32_t frame, const char* name) {
        // The labels come in the order of frames, so the last one kept is the nearest at or before
        // the current frame. With labels on 0 and 5, frame 7 gives the one on 5, even if a scene
        // has begun in between.
        if (frame <= timeline->currentFrame) last = name;
    });
    return last ? call.core.newString(last) : nullptr;
}

String* MovieClipNatives::get_currentFrameLabel(NativeCall& call, MovieClipObject* self) {
    Timeline* timeline = self->timeline();
    const char* label = timeline ? timeline->currentFrameLabel(timeline->currentFrame) : nullptr;
    return label ? call.core.newString(label) : nullptr;
}

ScriptObject* MovieClipNatives::get_currentScene(NativeCall& call, MovieClipObject* self) {
    if (!self->timeline()) return nullptr;
    const Scenes scenes(*self->timeline());
    return makeScene(PlayerToplevel::of(call), scenes, scenes.current());
}

ArrayObject* MovieClipNatives::get_scenes(NativeCall& call, MovieClipObject* self) {
    if (!self->timeline()) return nullptr;
    const Scenes scenes(*self->timeline());
    ArrayObject* all = ArrayObject::make(call.toplevel());
    for (uint32_t scene = 0; scene < scenes.count(); ++scene) {
        all->push(makeScene(PlayerToplevel::of(call), scenes, scene)->atom());
    }
    return all;
}

// --- As a button

bool MovieClipNatives::get_enabled(NativeCall&, MovieClipObject* self) {
    // Reading gives the default without storing it, so the preference stays unset until a script
    // sets it.
    return self->enabled.value_or(true);
}

void MovieClipNatives::set_enabled(NativeCall&, MovieClipObject* self, bool value) {
    self->enabled = value;
}

bool MovieClipNatives::get_trackAsMenu(NativeCall&, MovieClipObject* self) {
    return self->trackAsMenu.value_or(false);
}

void MovieClipNatives::set_trackAsMenu(NativeCall&, MovieClipObject* self, bool value) {
    self->trackAsMenu = value;
}

}  // namespace ork2
