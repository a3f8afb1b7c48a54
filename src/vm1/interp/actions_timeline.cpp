/*
 * Moves playheads, waits for frames, branches, and runs the code of other frames. The plain
 * playhead actions work on the frame's target and do nothing without one; GotoFrame2,
 * WaitForFrame2 and Call get their clip and number through popFrame. Within the running list,
 * control moves by advancing frame.next over whole records or by frame.branch. Call instead queues
 * another frame's actions in a new context and marks the frame, so that those run before this list
 * goes on.
 */
#include <memory>

#include "display/action_queue.h"
#include "display/display_list.h"
#include "foundation/numbers.h"
#include "player/calls/debug.h"
#include "player/calls/sound.h"
#include "player/core/player.h"
#include "player/core/rendering.h"
#include "player/core/script_run.h"
#include "player/movie/movie.h"
#include "player/movie/tags.h"
#include "vm1/interp/action_frame.h"
#include "vm1/interp/action_records.h"

namespace {

// A frame number, a label, or one of both behind a clip's path; null: there is no such frame.
Timeline* popFrame(ActionFrame& frame, int32_t* number) {
    // Callers leave the number uninitialised, so it may be read only after the clip has been
    // found.
    OwnedText text = frame.machine.toCString(frame.stack.pop());
    return text ? frame.machine.resolveFrame(text.get(), frame.target, number) : nullptr;
}

bool hasArrived(const ActionFrame& frame, int32_t number) {
    // Without a target the frame counts as arrived, and no actions are passed over.
    return !frame.target || number <= frame.target->movie->framesLoaded();
}

// The end of the list is left for the loop to find.
void passOver(ActionFrame& frame, uint32_t actions) {
    // The count is in actions, not bytes: 2 moves frame.next behind the next two records, whatever
    // their length. It moves only after a record could be read.
    for (ActionRecord record; actions && record.read(frame.data, frame.next, frame.end); --actions) {
        frame.next = record.next;
    }
}

}  // namespace

namespace actions {

// --- The playhead

void NextFrame(ActionFrame& frame) {
    if (frame.target) frame.target->gotoFrame(frame.target->currentFrame + 1);
}

void PreviousFrame(ActionFrame& frame) {
    if (frame.target) frame.target->gotoFrame(frame.target->currentFrame - 1);
}

void Play(ActionFrame& frame) {
    if (frame.target) frame.target->play();
}

void Stop(ActionFrame& frame) {
    if (frame.target) frame.target->stop();
}

void GotoFrame(ActionFrame& frame) {
    TagReader operands = frame.operandReader();
    const int32_t number = operands.readU16();
    // Tested before the playhead moves, since a number that was cut off is not to be used.
    if (operands.truncated) return frame.damaged();
    if (frame.target) frame.target->gotoFrame(number);
}

void GotoLabel(ActionFrame& frame) {
    const char* label = frame.operandReader().readString();
    if (!label) return frame.damaged();
    // Without a target the number is -1, so the test below also guards the pointer.
    const int32_t number = frame.target ? frame.target->findFrameLabel(label, 0, false) : -1;
    if (number >= 0) frame.target->gotoFrame(number);
}

void GotoFrame2(ActionFrame& frame) {
    enum Flag : uint8_t { kPlay = 1, kHasSceneBias = 2 };
    int32_t number;
    // The frame is popped before the operands are checked, so it is off the stack even when they
    // are damaged.
    Timeline* clip = popFrame(frame, &number);
    TagReader operands = frame.operandReader();
    const uint8_t flags = operands.readU8();
    const int64_t bias = flags & kHasSceneBias ? operands.readU16() : 0;
    if (operands.truncated) return frame.damaged();
    if (!clip) return;
    // The bias is held in 64 bits, so the sum can't overflow before it is limited: 2147483647 + 5
    // becomes 2147483647.
    clip->gotoFrame(saturateToInt32(number + bias));
    if (flags & kPlay) clip->play();
}

// --- Waiting: while a frame is on its way, the actions that need it are passed over

void WaitForFrame(ActionFrame& frame) {
    TagReader operands = frame.operandReader();
    const int32_t number = operands.readU16();
    const uint8_t count = operands.readU8();
    if (operands.truncated) return frame.damaged();
    if (!hasArrived(frame, number)) passOver(frame, count);
}

void WaitForFrame2(ActionFrame& frame) {
    int32_t number;
    Timeline* clip = popFrame(frame, &number);
    TagReader operands = frame.operandReader();
    const uint8_t count = operands.readU8();
    if (operands.truncated) return frame.damaged();
    // If the frame can't be resolved at all, nothing is passed over.
    if (clip && !hasArrived(frame, number)) passOver(frame, count);
}

// --- Branches

void Jump(ActionFrame& frame) {
    TagReader operands = frame.operandReader();
    // The offset is signed, so a branch may lead backwards.
    const int16_t offset = operands.readI16();
    if (operands.truncated) return frame.damaged();
    frame.branch(offset);
}

void If(ActionFrame& frame) {
    // The condition is popped either way, but the offset is read only if the branch is taken.
    if (frame.machine.toBoolean(frame.stack.pop())) Jump(frame);
}

// The code of another frame runs like a function, then this list goes on.
void Call(ActionFrame& frame) {
    Player& player = frame.player;
    DisplayList& list = player.displayList;
    // Tested before anything is popped or allocated.
    if (list.actions.contextDepth >= player.scriptRun.maxScriptDepth) return player.abortOnRecursionLimit();
    int32_t number;
    Timeline* clip = popFrame(frame, &number);
    TagReader tags;
    if (!clip || !clip->findTags(number, &tags)) return;
    auto* context = gcNew<Ork1ActionContext>(player.gc, 0, &player);
    // Up to here nothing has been pushed or counted, so leaving needs no undoing.
    if (!context || !context->queue) return;

    int code;
    // The loop ends at kTagShowFrame or a lower code, which is why the code is still tested for
    // damage behind it. Setting the position to tagEnd skips each body, for tags passed by with
    // continue as well.
    for (; (code = tags.readTagHeader(clip->bytes->size())) > kTagShowFrame; tags.position = tags.tagEnd) {
        if (code != kTagDoAction) continue;
        list.queueActions(context->queue, tags.here(), tags.position, clip, -1, clip->movie->securityContext,
                          nullptr, tags.tagBody().remaining());
    }
    // Actions queued before the damage was met are still pushed below.
    if (code == TagReader::kDamaged) frame.damaged();
    list.actions.pushActionContext(context);
    // Marks the context for which debugFrameDepth is raised in the next line; the two belong
    // together.
    context->countsAsFrame = true;
    ++player.scriptRun.debugFrameDepth;
    frame.contextPushed = true;
}

// --- The player

void ToggleQuality(ActionFrame& frame) {
    constexpr int kLow = 0, kHigh = 2;
    Player& player = frame.player;
    // Any quality other than kHigh turns into kHigh: 0 and 1 become 2, and 2 becomes 0.
    player.rendering.quality = player.rendering.quality == kHigh ? kLow : kHigh;
    player.rendering.automaticQuality = false;
    player.recalcLayout();
}

void StopSounds(ActionFrame& frame) {
    sound_calls::stopAll(frame.player);
}

void DebuggerBreak(ActionFrame& frame) {
    debug_calls::requestBreak(frame.player);
}

}  // namespace actions
