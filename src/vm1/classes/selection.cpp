#include "display/display_object.h"
#include "foundation/char_buffer.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/movie_thread.h"
#include "vm1/native_call.h"
#include "vm1/ork1_machine.h"

// Selection: which object has the keyboard.
namespace {

bool isButtonOrText(const DisplayObject& object) {
    return object.character &&
           (object.character->kind == kButtonKind || object.character->kind == kEditTextKind);
}

Ork1Atom pathOf(Ork1Machine& machine, TimelineThread* clip) {
    CharBuffer path;
    machine.getTargetPath(clip, '.', &path);
    return machine.text(path.text(), getMovieVersion(clip->movie));
}

void getFocus(Ork1NativeCall& call) {
    call.result = Ork1Atom::null();
    DisplayObject* object = call.player.focus.object;
    if (!object) return;
    if (object == call.player.focusedTextField()) {
        if (object->hasOwnTimeline()) call.result = pathOf(call.machine(), object->timeline);
        return;
    }
    while (object && !(object->isClip() && object->hasOwnTimeline())) object = object->parent;
    if (object && call.player.focus.rectShown) call.result = pathOf(call.machine(), object->timeline);
}

// Old movies pass the focus on to the first button in the clip. Null: nothing there takes it.
DisplayObject* takerOfFocus(DisplayObject* object) {
    if (isButtonOrText(*object)) return object;
    if (object->movieVersion() >= 6) {
        const bool takes = object->hasButtonHandlers() || object->boolMember("focusEnabled", false);
        return object->isClip() && takes ? object : nullptr;
    }
    DisplayObject* inside = object->nextInTree(object);
    while (inside && !(inside->character && inside->character->kind == kButtonKind)) {
        inside = inside->nextInTree(object);
    }
    return inside;
}

void setFocus(Ork1NativeCall& call) {
    call.result = Ork1Atom::boolean(false);
    if (call.argumentCount != 1) return;
    const Ork1Atom target = call.arguments[0];
    const bool clears = target.isUndefined() || target.isNull();
    DisplayObject* const named = clears ? nullptr : call.clipNamedBy(target);
    DisplayObject* const taker = named ? takerOfFocus(named) : nullptr;
    if (!clears && !taker) return;
    call.player.setStageFocus(taker, Player::kFocusByScript);
    call.result = Ork1Atom::boolean(true);
}

constexpr Ork1NativeMethod kMethods[] = {{3, getFocus}, {4, setFocus}};

}  // namespace

extern const Ork1NativeClass selectionClass;
const Ork1NativeClass selectionClass{600, kMethods};
