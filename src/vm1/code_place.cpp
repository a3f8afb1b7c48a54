/*
 * Decides which clip running code starts from, and what it may do with a clip that is only lent to
 * it. The constructor settles the kind first and picks the clip by it; the lending questions then
 * compare names and functions with those that stay with a clip of one's own.
 */
#include "vm1/code_place.h"

#include "display/action_queue.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "vm1/clip_properties.h"
#include "vm1/guest_movies.h"
#include "vm1/ork1_machine.h"

namespace {

const Ork1ActionContext* contextOf(const Ork1Machine& machine) {
    return machine.player.displayList.actions.currentContext;
}

// Other code than functions ends with its clip.
CodePlace::Kind kindWithoutClip(const Ork1ActionContext* context) {
    return context && context->function && !context->ownClip() ? CodePlace::kGone : CodePlace::kNoTarget;
}

Timeline& lentClip(Ork1Machine& machine, CodePlace::Kind kind) {
    // kGone implies that there is a current context, so it is used unchecked. Without a clip or
    // movie there, the main movie is lent.
    const Timeline* const movie = kind == CodePlace::kGone ? contextOf(machine)->ownClipOrMovie() : nullptr;
    return movie ? *machine.rootClipOf(movie->displayObject)->timeline : mainMovieOfCode(machine.player);
}

}  // namespace

// `kind` is declared before `clip` and so is set when lentClip reads it; swapping the two members
// would break this.
CodePlace::CodePlace(Ork1Machine& machine, Timeline* clip)
    : kind(clip ? kOwn : kindWithoutClip(contextOf(machine))), clip(clip ? *clip : lentClip(machine, kind)) {}

bool CodePlace::isKept(Ork1Atom name) const {
    Ork1Machine& machine = *clip.player->ork1;
    return isOfOwnClip(machine.clipPropertyIndexByName(name)) ||
           machine.isSameName(name.text(), machine.names.parent);
}

// `play()`, `swapDepths()` and their like are for the clip of the code.
bool CodePlace::isForOwnClip(Ork1Atom function) {
    constexpr uint32_t kClipNatives = 900, kSwapDepths = 1, kPlay = 12, kStartDrag = 20;
    if (!function.plain().isObject()) return false;
    // Built-in methods are told by their numbers, so a script's function named "play" is not held
    // back.
    const Ork1Extension& ext = *function.plain().object()->ext;
    const uint32_t method = ext.nativeMethod;
    return ext.nativeKind == kClipNatives &&
           (method == kSwapDepths || (method >= kPlay && method <= kStartDrag));
}
