/*
 * Plays a clip's frames by reading tags in order from the movie's bytes and handing them to
 * runControlTag() until a ShowFrame tag closes the frame. step() goes one frame on, seekFrame()
 * goes to a given one, and both end in runFrame() and runRestOfFrame(). Going back means replaying
 * from the first tag while the display list merges old and new children. A tag may run scripts
 * that move or dispose this same timeline, so a running frame compares moves_ after its tags.
 * After setFrames() a seek has to run the first frame before step() does anything.
 */
#include "player/movie/timeline.h"

#include <algorithm>

#include "display/action_queue.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/page_view.h"
#include "foundation/strings/byte_text.h"
#include "player/calls/api.h"
#include "player/calls/sound.h"
#include "player/calls/text.h"
#include "player/core/lifetime.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "player/movie/control_tags.h"
#include "player/movie/damage.h"
#include "player/movie/exports.h"
#include "player/movie/movie.h"
#include "player/movie/moving_timeline.h"
#include "player/movie/tags.h"
#include "security/context.h"
#include "vm1/object/ork1_object.h"

Timeline::Timeline(Player* player) : player(player) {}

Timeline::~Timeline() {
    // dispose() clears displayList, so this serves a timeline that is freed without having been
    // disposed.
    if (displayList && !player->lifetime.onlyFinalizersLeft) displayList->forgetTimeline(this);
}

// --- What is on the stack

// While it lives, a frame or a move of the timeline is on the stack.
class Timeline::Running final : MovingTimeline {
  public:
    // A count, not a flag: a script in a frame may seek the same timeline, and then two of its
    // frames are on the stack.
    explicit Running(Timeline* timeline) : MovingTimeline(*timeline), timeline_(timeline) {
        ++timeline->running_;
    }
    ~Running() override { --timeline_->running_; }
    bool isInFrame() const override { return timeline_->inFrame_; }

  private:
    Timeline* timeline_;
};

void Timeline::dispose() {
    // Scripts may hold its object for longer: to them it is no clip any more.
    if (scriptObject && scriptObject->getDisplayObject() == this) {
        static_cast<Ork1ClipObject*>(scriptObject.get())->timeline = nullptr;
    }
    // The collector frees it: what scripts have taken out of the clip still names it, and so may code that
    // runs. A movie may be in its loader's hands.
    if (!running_ && movie != this) scriptObject = nullptr;
    // A frame of this timeline that is still on the stack sees the changed count when its tag
    // returns, and ends as kMoved.
    ++moves_;
    stop();
    sound_calls::timelineGone(*this);
    // From here on step() and seekFrame() return at once.
    status = -1;
    displayObject = nullptr;
    if (displayList) displayList->forgetTimeline(this);
    displayList = nullptr;
}

void Timeline::setFrames(std::shared_ptr<MovieBytes> newBytes, uint32_t firstTag, uint32_t end,
                         int32_t count) {
    // A frame still running from the old bytes keeps them alive through its own reference in
    // runRestOfFrame().
    bytes = std::move(newBytes);
    firstTag_ = firstTag;
    frames_ = TagReader(bytes ? bytes->data() : nullptr, firstTag, end);
    furthest_ = 0;
    frameCount = count;
    // Before the first frame: seekFrame(0) then counts as a move forward, and step() waits for it.
    currentFrame = -1;
    status = 0;
    inFrame_ = false;
    awaitedFrame_ = -1;
    ++moves_;
}

// The frames end there.
void Timeline::reportDamage() {
    // The position reported is that of frames_, which is why the searches below copy their own
    // reader there first.
    status = -1;
    ::reportDamage(*movie, "a tag", frames_.position);
}

// --- Running frames

Timeline::Outcome Timeline::runFrame(int32_t frame, bool isPassed) {
    // Peeks with a copy, so the playhead stays put. With 5 frames declared and the end tag right
    // after the third ShowFrame, runFrame(3) sets frameCount to 3 and currentFrame stays 2. Frame
    // 0 is exempt: even a timeline without tags has one frame.
    const bool isMissing = frame > 0 && bytes && TagReader(frames_).readTagHeader(bytes->size()) == kTagEnd;
    if (isMissing) {  // fewer frames than declared
        frameCount = frame;
        return kNoFrame;
    }
    // Set before the tags run, so that their scripts see the new frame number.
    currentFrame = frame;
    inFrame_ = true;
    Outcome outcome = runRestOfFrame(isPassed);
    if (outcome == kDone && movie->usesOrk2()) api_calls::frameEntered(*this);
    return outcome;
}

Timeline::Outcome Timeline::runRestOfFrame(bool isPassed) {
    const bool silent = isPassed || PageView::of(displayObject);
    // Marks this run as the current one. A nested run of the same timeline raises the count again,
    // which ends this one after its tag.
    const uint32_t move = ++moves_;
    // A tag may unload the movie and clear `bytes` while the loop still reads from them.
    const std::shared_ptr<MovieBytes> keep = bytes;
    // Sprites in sprites can multiply beyond all measure: the player notices, and then it must end at once.
    while (!player->playback.badContent && !player->stackExhausted()) {
        int code = frames_.readTagHeader(keep ? keep->size() : 0);  // an unloaded movie has no bytes
        if (code < 0) {
            reportDamage();
            return kDamaged;
        }
        if (code == kTagEnd) {
            // The end tag closes a frame that lacks its ShowFrame: met in frame 4, it makes the
            // count 5.
            frameCount = currentFrame + 1;
            inFrame_ = false;
            return kDone;
        }
        TagReader body = frames_.tagBody();
        // The playhead passes the tag before it runs. A script that seeks from inside it continues
        // with the next tag and does not run this one twice.
        frames_.position = frames_.tagEnd;
        if (code == kTagShowFrame) {
            inFrame_ = false;
            return kDone;
        }
        if (takesTooLong(*movie)) {
            status = -1;
            return kDamaged;
        }
        runControlTag(*this, code, body, silent);
        // frames_ now belongs to the newer move, so it must not be read or advanced here.
        if (moves_ != move) return kMoved;
    }
    return kDamaged;
}

// In the second machine: its constructor, or that of a clip around it, has yet to run. Frames that pass until
// then would have no scripts.
static bool awaitsConstruction(const Timeline& timeline) {
    if (!timeline.movie->usesOrk2()) return false;
    // The walk ends at the nearest object that has its script object; what lies above that one is
    // not looked at.
    for (const DisplayObject* o = timeline.displayObject; o && !o->ork2Object(); o = o->parent) {
        if (o->hasFlag(DisplayObject::kAwaitsOrk2Object)) return true;
    }
    return false;
}

// The classes of a main timeline's frame are made before its clips. Their code may do anything.
static void readCodeOf(const Timeline& timeline, int32_t frame) {
    Movie& movie = *timeline.movie;
    if (&timeline == &movie && movie.usesOrk2()) api_calls::frameReached(movie, frame);
}

void Timeline::step() {
    // Whoever shows a timeline runs its first frame.
    const bool isDue = (state & kPlaying) || awaitedFrame_ >= 0;
    if (!isDue || (state & kAwaitsScript) || currentFrame < 0 || status) return;
    if (awaitsConstruction(*this)) return;
    if (awaitedFrame_ >= 0) {
        // An awaited frame is gone to even when the timeline is stopped. Once the import is over
        // it is tried in any case, and seekFrame() then settles for what is loaded.
        if (awaitedFrame_ < framesLoaded() || !movie->isImporting()) seekFrame(awaitedFrame_);
        return;
    }
    const int32_t next = currentFrame + 1;
    if (next < std::min(frameCount, framesLoaded())) {
        const uint32_t move = moves_;
        readCodeOf(*this, next);
        // That code may have moved or stopped the timeline, and then this step is void.
        if (moves_ != move || !(state & kPlaying)) return;
    }
    if (next < frameCount) {
        const Running running(this);
        if (next >= framesLoaded()) return frameMissing(*movie);
        // Completes a frame that was left halfway, so that its remaining placements are there
        // before the next frame builds on them.
        if (inFrame_ && runRestOfFrame(true) != kDone) return;
        if (runFrame(next) != kNoFrame) return;
    }
    // Reached past the last frame, also when runFrame() has just lowered frameCount. A single
    // frame does not loop; it ends playing.
    if ((state & kLoop) && frameCount > 1) {
        seekFrame(0);
    } else {
        state = (state | kEndSeen) & ~kPlaying;
    }
}

void Timeline::play() {
    // Without a loop, the next step from the last frame would just clear kPlaying again, so
    // playing starts over.
    if (!(state & kLoop) && currentFrame > 0 && currentFrame == frameCount - 1) seekFrame(0);
    state |= kPlaying;
    sound_calls::play(*this);
}

void Timeline::stop() {
    state &= ~kPlaying;
    sound_calls::stopStream(*this);
}

void Timeline::gotoFrame(int32_t frame) {
    // Stopping comes first, so that a script in the target frame can start the timeline again.
    stop();
    seekFrame(frame);
}

void Timeline::rewind() {
    // Must come before the position is reset, because furthestPosition() takes the larger of the
    // two.
    furthest_ = furthestPosition();
    frames_.position = firstTag_;
    currentFrame = -1;
    inFrame_ = false;
    ++moves_;
}

void Timeline::advanceTo(int32_t frame) {
    if (inFrame_ && runRestOfFrame(true) != kDone) return;
    while (currentFrame < frame) {
        const int32_t next = currentFrame + 1;
        // Going from frame 2 to 5 runs 3 and 4 as passed and 5 in full.
        if (runFrame(next, next < frame) != kDone) return;
    }
}

int Timeline::seekFrame(int32_t frame) {
    const int32_t last = std::min(framesLoaded(), frameCount) - 1;
    if (status || last < 0) return status;
    const int32_t arrived = frame > last ? std::min(framesArrived(), frameCount) : 0;
    // With 10 frames loaded, 14 arrived and 20 declared, a seek to 12 waits for 12 and a seek to
    // 30 waits for 13. With no more arrived than loaded, both go to 9. A seek to a loaded frame
    // cancels an earlier wait.
    awaitedFrame_ = arrived - 1 > last ? std::min(frame, arrived - 1) : -1;
    if (awaitedFrame_ >= 0) return 0;
    frame = std::clamp(frame, 0, last);
    if (frame == currentFrame) return 0;
    readCodeOf(*this, frame);
    // The classes' code may have disposed the timeline or unloaded the movie.
    if (status || !bytes) return status;
    text_calls::beforeSeek(*player);
    if (!displayList || frame > currentFrame) {
        const Running running(this);
        // Without a display list there are no children to merge, so going back is a plain replay.
        if (frame < currentFrame) rewind();
        advanceTo(frame);
    } else {
        seekBack(frame);
    }
    text_calls::afterSeek(*player);
    return status;
}

// It has arrived when what is not there any more hears that it goes: its handlers may move it again.
void Timeline::seekBack(int32_t frame) {
    const Running running(this);
    DisplayList& list = *displayList;
    // Held here because scripts in the replay may dispose the timeline, which clears both fields.
    const Member<DisplayObject> clip = displayObject;
    rewind();
    list.beginSeekRebuild(clip);
    advanceTo(frame);
    DisplayObject* const leaving = list.finishSeekRebuild();
    if (clip) list.leaveAfterSeek(*clip, leaving);
}

void Timeline::returnTo(const Playhead& playhead) {
    furthest_ = furthestPosition();
    frames_.position = playhead.position;
    // The old count is put back, not raised: a frame that was running when the playhead was taken
    // finds its number again and carries on.
    moves_ = playhead.moves;
    currentFrame = playhead.frame;
    awaitedFrame_ = playhead.awaitedFrame;
    inFrame_ = playhead.isInFrame;
}

// --- Labels

int32_t Timeline::findFrameLabel(const char* label, int32_t firstFrame, bool caseSensitive) {
    if (!bytes) return -1;
    // Searches from the first tag with its own reader, so the playhead does not move. A label
    // before the first ShowFrame belongs to frame 0.
    TagReader reader = firstTag();
    for (int32_t frame = 0;;) {
        int code = reader.readTagHeader(bytes->size());
        if (code == TagReader::kDamaged) frames_ = reader, reportDamage();
        // Stops at the end tag as well as at damage.
        if (code <= 0) return -1;
        if (code == kTagShowFrame) {
            ++frame;
        } else if (code == kTagFrameLabel && frame >= firstFrame) {
            const char* text = reader.tagBody().readString();
            if (text && stringsEqual(text, label, caseSensitive)) return frame;
        }
        reader.position = reader.tagEnd;
    }
}

const char* Timeline::currentFrameLabel(int32_t wanted) {
    if (!bytes) return nullptr;
    TagReader reader = firstTag();
    // Takes any frame, not just the current one, and gives its first label. A negative number
    // yields null without reading.
    for (int32_t frame = 0; frame <= wanted;) {
        int code = reader.readTagHeader(bytes->size());
        if (code == TagReader::kDamaged) frames_ = reader, reportDamage();
        if (code <= 0) return nullptr;
        if (code == kTagShowFrame) ++frame;
        if (code == kTagFrameLabel && frame == wanted) return reader.tagBody().readString();
        reader.position = reader.tagEnd;
    }
    return nullptr;
}

bool Timeline::findTags(int32_t frame, TagReader* out) {
    if (!bytes) return false;
    // Frame 0 is the first tag itself; for frame 2 the reader stops just behind the second
    // ShowFrame.
    for (*out = firstTag(); frame > 0; out->position = out->tagEnd) {
        const int code = out->readTagHeader(bytes->size());
        if (code == TagReader::kDamaged) frames_ = *out, reportDamage();
        if (code <= 0) return false;
        if (code == kTagShowFrame) --frame;
    }
    return true;
}

Character* Timeline::findExportedCharacter(const char* name) const {
    return findExportFor(nullptr, *this, name);
}
