/*
 * Finds clips by path and acts on them: choosing the target of later actions, reading and writing
 * numbered properties, copying, removing and dragging. SetTarget and SetTarget2 record their
 * choice in the frame's context, and their paths start at the clip the code belongs to. The other
 * actions that take a path resolve it from the frame's current target. Operands are popped last
 * one first, so the order of the pops is part of each action.
 */
#include "display/display_object.h"
#include "foundation/numbers.h"
#include "foundation/strings/char_buffer.h"
#include "player/calls/debug.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "vm1/clip_properties.h"
#include "vm1/interp/action_frame.h"

namespace {

// An empty path means the clip that the actions are for.
Timeline* popClip(ActionFrame& frame) {
    // A value that can't be converted counts as an empty path.
    OwnedText path = frame.machine.toCString(frame.stack.pop());
    return path && *path.get() ? frame.machine.findTarget(frame.target, path.get()) : frame.target;
}

int32_t popInteger(ActionFrame& frame) {
    return frame.machine.toInt32(frame.stack.pop());
}

// While no clip is found, the actions are for none.
void chooseTarget(ActionFrame& frame, const char* path, Timeline* found) {
    Ork1ActionContext& context = *frame.context;
    // An empty path ends the override. With a path that leads nowhere the override stays on with a
    // null clip, which keeps the two cases apart.
    context.targetOverridden = *path;
    context.targetOverride = found;
    if (*path && !found) debug_calls::targetMissing(frame.player, frame.entry->timeline, path);
}

}  // namespace

namespace actions {

// --- For which clip the next actions are. Paths begin at the clip that the code belongs to.

void SetTarget(ActionFrame& frame) {
    const char* path = frame.operandReader().readString();
    if (!path) return frame.damaged();
    // The search starts at the code's own clip and not at the current target, so one SetTarget
    // after another does not nest.
    chooseTarget(frame, path, frame.machine.findTarget(frame.entry->timeline, path, Access::kUse));
}

void SetTarget2(ActionFrame& frame) {
    OwnedText path = frame.machine.toCString(frame.stack.pop());
    // The target chosen before stays in force.
    if (!path) return;
    chooseTarget(frame, path.get(),
                 frame.machine.findTargetOutward(frame.entry->timeline, path.get(), Access::kUse));
}

void TargetPath(ActionFrame& frame) {
    const Ork1Atom value = frame.stack.pop();
    // A text that spells a path is no clip and gives undefined.
    Timeline* clip = value.isClip() ? frame.machine.clipOf(value) : nullptr;
    if (!clip) return frame.stack.push(Ork1Atom::undefined());
    CharBuffer path;
    frame.machine.getTargetPath(clip, '.', &path);
    // The text is made for the version of the clip's movie, which may differ from that of the
    // running code.
    frame.stack.push(frame.machine.text(path.text(), getMovieVersion(clip->movie)));
}

// --- Properties by their numbers

void GetProperty(ActionFrame& frame) {
    // The number lies on top, the path beneath it. One value is pushed even if no clip is found.
    const int32_t property = truncToInt(frame.machine.toNumber(frame.stack.pop()));
    Ork1Atom value;
    if (Timeline* clip = popClip(frame)) {
        settleSize(*clip, property);
        frame.machine.getClipProperty(clip, uint32_t(property), &value);
    }
    frame.stack.push(value);
}

void SetProperty(ActionFrame& frame) {
    // The value lies on top, then the property number, then the path.
    const Ork1Atom value = frame.stack.pop();
    const int32_t property = truncToInt(frame.machine.toNumber(frame.stack.pop()));
    if (Timeline* clip = popClip(frame)) frame.machine.setClipMemberByName(clip, property, value);
}

// --- Clips that scripts make

void CloneSprite(ActionFrame& frame) {
    // All three operands are popped before anything is tested, so a missing clip or a negative
    // depth leaves the stack balanced.
    const int32_t depth = popInteger(frame);
    const Ork1Atom name = frame.popName();
    Timeline* source = popClip(frame);
    if (source && depth >= 0) frame.machine.duplicateClip(source, name, depth, nullptr);
}

void RemoveSprite(ActionFrame& frame) {
    const Timeline* const clip = popClip(frame);
    frame.machine.removeClipForScript(clip ? clip->displayObject.get() : nullptr);
}

// --- Dragging

void StartDrag(ActionFrame& frame) {
    // The path lies on top, then the lock, then the constraint. The lock takes any number but 0 as
    // yes, the constraint just 1.
    Timeline* clip = popClip(frame);
    const bool lockCentre = popInteger(frame) != 0;
    const bool constrain = popInteger(frame) == 1;
    int32_t bottom = 0, right = 0, top = 0, left = 0;
    if (constrain) {
        // The sides are on the stack only with a constraint, bottom on top and left deepest;
        // popping them without one would take values that belong to other actions.
        for (int32_t* side : {&bottom, &right, &top, &left}) *side = popInteger(frame);
    }
    frame.player.startDrag(clip, lockCentre, constrain, left, top, right, bottom);
}

void EndDrag(ActionFrame& frame) {
    frame.player.stopDrag();
}

}  // namespace actions
