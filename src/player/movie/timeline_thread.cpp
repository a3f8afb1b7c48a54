/*
 * Runs a timeline's tags frame by frame, with optional movieHooks called around seeks, after
 * frames and on stopping. step() and seekFrame() lead through runFrame() to runRestOfFrame(),
 * which gives up when moves_ shows that a tag has moved the playhead. running_ counts the frames
 * on the stack and decides whether dispose() may delete at once. A seek back rebuilds the children
 * through the display list, and seeks asked for during such a rebuild are queued until it is
 * finished.
 */
#include "player/movie/timeline_thread.h"

#include <algorithm>

#include "display/display_list.h"
#include "display/display_object.h"
#include "foundation/byte_text.h"
#include "player/core/player.h"
#include "player/movie/control_tags.h"
#include "player/movie/movie_hooks.h"
#include "player/movie/movie_thread.h"
#include "player/movie/tags.h"
#include "vm1/ork1_object.h"

TimelineThread::TimelineThread(Player* player) : player(player) {}

TimelineThread::~TimelineThread() {
    if (displayList && !player->closing) displayList->forgetTimeline(this);
}

void TimelineThread::dispose() {
    if (!running_) {
        // The destructor takes it off the display list. The caller must not touch the timeline
        // after dispose().
        delete this;
        return;
    }
    // A frame of it is on the stack. The collector frees it once that has returned.
    ++moves_;
    stop();
    // Turns later calls of step() and seekFrame() into no-ops.
    status = -1;
    displayObject = nullptr;
    if (displayList) displayList->forgetTimeline(this);
    displayList = nullptr;
}

void TimelineThread::setFrames(std::shared_ptr<MovieBytes> newBytes, uint32_t firstTag, uint32_t end,
                               int32_t count) {
    bytes = std::move(newBytes);
    firstTag_ = firstTag;
    frames_ = TagReader(bytes ? bytes->data() : nullptr, firstTag, end);
    frameCount = count;
    // step() does nothing at -1; a seek has to run the first frame.
    currentFrame = -1;
    status = 0;
    inFrame_ = false;
    // Ends a frame that is still running from the former tags.
    ++moves_;
}

void TimelineThread::reportDamage() {
    status = -1;
    player->reportDamagedContent();
}

// --- Running frames

TimelineThread::Outcome TimelineThread::runFrame(int32_t frame, bool silent) {
    // Set in advance so that scripts see it. When the outcome is kNoFrame, the callers put the old
    // number back.
    currentFrame = frame;
    inFrame_ = true;
    Outcome outcome = runRestOfFrame(silent);
    if (outcome == kDone && movieHooks.frameEntered && movie->usesOrk2()) movieHooks.frameEntered(*this);
    return outcome;
}

TimelineThread::Outcome TimelineThread::runRestOfFrame(bool silent) {
    const uint32_t move = ++moves_;
    // Tells an end tag that is met at once from one that closes a frame with tags in it.
    const uint32_t start = frames_.position;
    std::shared_ptr<MovieBytes> keep = bytes;
    // Keeps dispose() from deleting the object under this loop when a tag removes the clip.
    ++running_;
    // The outcome when the loop condition fails, which means that a tag has moved the playhead.
    Outcome outcome = kMoved;
    while (moves_ == move) {
        int code = frames_.readTagHeader(keep->size());
        if (code < 0) {
            reportDamage();
            outcome = kDamaged;
            break;
        }
        if (code == kTagEnd) {  // fewer frames than declared
            bool empty = frames_.position == start;
            // If nothing was read before the end tag, frame 3 does not exist and the count becomes
            // 3; if tags were read, frame 3 counts and it becomes 4. It stays at least 1, even for
            // a timeline without tags.
            frameCount = std::max(empty ? currentFrame : currentFrame + 1, 1);
            inFrame_ = false;
            outcome = empty ? kNoFrame : kDone;
            break;
        }
        TagReader body = frames_.tagBody();
        // Moved on before the tag runs, so a script that seeks from within it does not meet the
        // same tag again.
        frames_.position = frames_.tagEnd;
        if (code == kTagShowFrame) {
            inFrame_ = false;
            outcome = kDone;
            break;
        }
        runControlTag(*this, code, body, silent);
    }
    --running_;
    return outcome;
}

void TimelineThread::step() {
    // Whoever shows a timeline runs its first frame.
    if (!(state & kPlaying) || currentFrame < 0 || status) return;
    int32_t next = currentFrame + 1;
    if (next < frameCount) {
        if (next >= framesLoaded()) return;  // still arriving
        // The rest of a frame left halfway is run silently first, since the next frame builds on
        // its placements.
        if (inFrame_ && runRestOfFrame(true) != kDone) return;
        if (runFrame(next, false) != kNoFrame) return;
        // runFrame() had already set the number of the missing frame. Going back to the last real
        // one lets the code below loop or stop from there.
        currentFrame = next - 1;
    }
    // A timeline with one frame does not start over; it stops and is marked as having reached its
    // end.
    if ((state & kLoop) && frameCount > 1) {
        seekFrame(0);
    } else {
        state = (state | kEndSeen) & ~kPlaying;
    }
}

void TimelineThread::play() {
    // At the last frame without a loop the next step would only stop it again, so it starts from
    // frame 0.
    if (!(state & kLoop) && currentFrame > 0 && currentFrame == frameCount - 1) seekFrame(0);
    state |= kPlaying;
}

void TimelineThread::stop() {
    state &= ~kPlaying;
    if (movieHooks.stopStream) movieHooks.stopStream(*this);
}

void TimelineThread::gotoFrame(int32_t frame) {
    // Stops before seeking, so that a script in the target frame may set it playing again.
    stop();
    seekFrame(frame);
}

void TimelineThread::rewind() {
    frames_.position = firstTag_;
    // Makes advanceTo() begin with frame 0.
    currentFrame = -1;
    inFrame_ = false;
    ++moves_;
}

void TimelineThread::advanceTo(int32_t frame, bool silent) {
    if (inFrame_ && runRestOfFrame(true) != kDone) return;
    while (currentFrame < frame) {
        int32_t next = currentFrame + 1;
        // The frames on the way are silent; the target is silent only when the caller asks for it.
        Outcome outcome = runFrame(next, silent || next < frame);
        if (outcome == kNoFrame) currentFrame = next - 1;
        if (outcome != kDone) return;
    }
}

int TimelineThread::seekFrame(int32_t frame, bool silent) {
    int32_t last = std::min(framesLoaded(), frameCount) - 1;
    if (status || last < 0) return status;
    // A frame that is not loaded yet is not waited for: with 20 declared and 8 loaded, a seek to
    // 15 goes to frame 7.
    frame = std::clamp(frame, 0, last);
    if (frame == currentFrame) return 0;
    // A timeline at -1 is let through, because a new clip must still run its first frame during
    // the rebuild.
    if (displayList && displayList->seekRebuilding && currentFrame >= 0) {
        // A constructor that runs while old and new children are being merged: their lists must not change
        // now.
        deferredFrame_ = frame;
        // There is one deferredFrame_ for a timeline, so a later request replaces an earlier one.
        // The 0 returned here does not mean that the frame has been reached.
        displayList->deferredSeeks.push(this);
        return 0;
    }

    if (movieHooks.beforeSeek) movieHooks.beforeSeek(*this);
    if (frame > currentFrame || !displayList) {
        if (frame < currentFrame) rewind();
        advanceTo(frame, silent);
    } else {
        // Kept in a local because a script in the replay may dispose this timeline, which clears
        // the field.
        DisplayList* list = displayList;
        rewind();
        list->beginSeekRebuild(displayObject);
        advanceTo(frame, silent);
        list->finishSeekRebuild();
        while (TimelineThread* other = list->deferredSeeks.pop()) other->seekFrame(other->deferredFrame_);
    }
    if (movieHooks.afterSeek) movieHooks.afterSeek(*this);
    return status;
}

// --- Labels

int32_t TimelineThread::findFrameLabel(const char* label, int32_t firstFrame, bool caseSensitive) {
    if (!bytes) return -1;
    TagReader reader = firstTag();
    for (int32_t frame = 0;;) {
        int code = reader.readTagHeader(bytes->size());
        if (code == TagReader::kDamaged) reportDamage();
        // Covers the end tag and damage alike.
        if (code <= 0) return -1;
        if (code == kTagShowFrame) {
            ++frame;
        } else if (code == kTagFrameLabel && frame >= firstFrame) {
            // Labels of frames before firstFrame are passed over, though their ShowFrame tags
            // still count.
            const char* text = reader.tagBody().readString();
            if (text && stringsEqual(text, label, caseSensitive)) return frame;
        }
        reader.position = reader.tagEnd;
    }
}

const char* TimelineThread::currentFrameLabel(int32_t wanted) {
    if (!bytes) return nullptr;
    TagReader reader = firstTag();
    for (int32_t frame = 0; frame <= wanted;) {
        int code = reader.readTagHeader(bytes->size());
        if (code == TagReader::kDamaged) reportDamage();
        if (code <= 0) return nullptr;
        // Counted before the test, so the loop ends once the wanted frame's own ShowFrame has been
        // read.
        if (code == kTagShowFrame) ++frame;
        if (code == kTagFrameLabel && frame == wanted) return reader.tagBody().readString();
        reader.position = reader.tagEnd;
    }
    return nullptr;
}

Character* TimelineThread::findExportedCharacter(const char* name) const {
    // The nearest movie wins: its own exports come before those of the movies around it.
    for (const MovieThread* m = movie; m; m = m->parentMovie) {
        if (Character* c = m->findExport(name)) return c;
    }
    return nullptr;
}
