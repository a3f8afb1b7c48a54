/*
 * Lets scripts read and move the keyboard focus, read and set the selection in the focused text
 * field, and hear of focus changes. Objects are given out as dotted paths; a field without a
 * timeline of its own goes by the path of its variable, and setFocus accepts such names through
 * objectNamedBy. The selection functions get their field from focusedField, which checks access
 * and then brings a bound field up to date. announceFocus works the other way, calling handlers in
 * the scripts.
 */
#include "vm1/builtins/text/selection.h"

#include <string>

#include "display/display_object.h"
#include "foundation/strings/char_buffer.h"
#include "player/core/input.h"
#include "player/core/player.h"
#include "player/core/user_action.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "text/classic/bound_variables.h"
#include "text/classic/editing/selection.h"
#include "text/classic/script_properties.h"
#include "text/classic/text_field.h"
#include "vm1/builtins/native_call.h"
#include "vm1/builtins/text/text_field_class.h"
#include "vm1/guest_movies.h"
#include "vm1/ork1_machine.h"

// Selection: which object has the keyboard, and what is selected in it.
namespace {

bool isButtonOrText(const DisplayObject& object) {
    return object.character &&
           (object.character->kind == kButtonKind || object.character->kind == kEditTextKind);
}

Ork1Atom pathOf(Ork1Machine& machine, Timeline* clip, const std::string& member = "") {
    CharBuffer path;
    machine.getTargetPath(clip, '.', &path);
    return machine.text((path.text() + member).c_str(), getMovieVersion(clip->movie));
}

// Fields of old movies have no name; they are known by their variable.
Ork1Atom pathOfField(Ork1Machine& machine, DisplayObject& object) {
    if (object.hasOwnTimeline()) return pathOf(machine, object.timeline);
    const TextField* field = TextField::of(object);
    if (!field || field->variableName.empty()) return Ork1Atom::null();
    const char* variable;
    // Splits the variable's path, seen from the field's scope: "form.city" gives the clip form and
    // leaves "city" in variable, and the two are joined again below as a full path.
    Timeline* clip =
        machine.findTargetOrLevel(field->variableName.c_str(), object.scopeTimeline(), &variable);
    return clip ? pathOf(machine, clip, std::string(".") + variable) : Ork1Atom::null();
}

void getFocus(Ork1NativeCall& call) {
    // Null is the answer on each early way out below, and also when the object found has no
    // timeline to name.
    call.result = Ork1Atom::null();
    DisplayObject* object = call.player.input.focus.object;
    if (!object) return;
    if (object->isTextField()) {
        call.result = pathOfField(call.machine(), *object);
        return;
    }
    // A text field was reported above in either case; other objects count as focused for scripts
    // only while the focus rectangle shows.
    if (!call.player.input.focus.rectShown) return;
    // A button is known by its clip. The main timeline would tell nobody which one it was.
    DisplayObject* clip = object;
    while (clip && !(clip->isClip() && clip->hasOwnTimeline())) clip = clip->parent;
    // With no such clip, or with an old guest, the focused object must stand for itself.
    const DisplayObject* const named = clip && !isOldGuest(*clip) ? clip : object;
    if (named->hasOwnTimeline()) call.result = pathOf(call.machine(), named->timeline);
}

// Old movies pass the focus on to the first button in the clip. Null: nothing there takes it.
DisplayObject* takerOfFocus(DisplayObject* object) {
    if (isButtonOrText(*object)) return object;
    if (object->movieVersion() >= 6) {
        // From version 6 on a clip has to show that it wants the focus, by button handlers or by
        // focusEnabled; a missing focusEnabled counts as false.
        const bool takes = object->hasButtonHandlers() || object->boolMember("focusEnabled", false);
        return object->isClip() && takes ? object : nullptr;
    }
    // Walks the tree below object in order and stops at the first button. Text fields on the way
    // are passed over, and null comes out at the end of the tree.
    DisplayObject* inside = object->nextInTree(object);
    while (inside && !(inside->character && inside->character->kind == kButtonKind)) {
        inside = inside->nextInTree(object);
    }
    return inside;
}

bool mayUse(Ork1Machine& machine, const TextField& field) {
    const Timeline* clip = field.displayObject->timeline;
    return !clip || !clip->scriptObject || machine.canAccessObject(clip->scriptObject, Access::kUse);
}

DisplayObject* objectNamedBy(Ork1NativeCall& call, Ork1Atom target) {
    // A clip of that name wins over a field whose variable has the same name. A field found by its
    // variable must also pass mayUse.
    if (DisplayObject* clip = call.clipNamedBy(target)) return clip;
    const TextField* field = findBoundField(call.player, call.clip, bytesOf(call.machine(), target).c_str());
    return field && mayUse(call.machine(), *field) ? field->displayObject.get() : nullptr;
}

void setFocus(Ork1NativeCall& call) {
    call.result = Ork1Atom::boolean(false);
    if (call.argumentCount != 1) return;
    const Ork1Atom target = call.arguments[0];
    const bool clears = target.isUndefined() || target.isNull();
    DisplayObject* const named = clears ? nullptr : objectNamedBy(call, target);
    DisplayObject* const taker = named ? takerOfFocus(named) : nullptr;
    // A null taker clears the focus when it is passed on. That is wanted for null or undefined,
    // but a target that names nothing, or takes no focus, also ends with a null taker and has to
    // stop here, or a misspelt name would take the focus away.
    if (!clears && !taker) return;
    call.result = Ork1Atom::boolean(moveFocusFor(call.player, call.asker(), taker));
}

// --- In the field that has the focus

TextField* focusedField(Ork1NativeCall& call) {
    const DisplayObject* object = call.player.input.focus.object;
    TextField* field = object ? TextField::of(*object) : nullptr;
    if (!field || !mayUse(call.machine(), *field)) return nullptr;
    // Comes before any index is read or set, so that the positions refer to the text the variable
    // holds now.
    updateBoundTextField(*field);
    return field;
}

void getIndex(Ork1NativeCall& call) {
    // -1 tells scripts that no usable field has the focus.
    call.result = Ork1Atom::smallInteger(-1);
    const TextField* field = focusedField(call);
    if (!field) return;
    const TextRange selected = selectedRange(*field);
    // The method number is the index into this array, so getIndex can be registered under 0, 1 and
    // 2 alone.
    const int32_t byMethod[] = {selected.begin, selected.end, field->selectionEnd};
    call.result = call.machine().integer(byMethod[call.method]);
}

void select(Ork1NativeCall& call) {
    if (call.argumentCount != 2) return;
    // Converting an argument can run a script, which may move the focus; hence the field is looked
    // up afterwards.
    const int32_t start = call.machine().toInt32(call.arguments[0]),
                  end = call.machine().toInt32(call.arguments[1]);
    TextField* field = focusedField(call);
    if (!field) return;
    setSelection(*field, start, end);
    takeWaitingFormat(*field);
    showChange(*field);
}

constexpr Ork1NativeMethod kMethods[] = {{0, getIndex}, {1, getIndex}, {2, getIndex},
                                         {3, getFocus}, {4, setFocus}, {5, select}};

// --- Events

Ork1Object* scriptObjectOf(const DisplayObject* object) {
    // Objects of movies before version 6 count as null here: they get no handler call, and the
    // other side sees null in their place.
    const bool isSeen = object && object->hasOwnTimeline() && object->movieVersion() >= 6;
    return isSeen ? object->timeline->scriptObject.get() : nullptr;
}

}  // namespace

void announceFocus(Player& player, DisplayObject* from, DisplayObject* to) {
    Ork1Machine& machine = *player.ork1;
    Ork1Object *const loser = scriptObjectOf(from), *const gainer = scriptObjectOf(to);
    // Both values are made before a handler runs. Going from a version 5 button to a version 7
    // clip, the clip gets onSetFocus(null), and the listeners get null and the clip.
    const Ork1Atom both[] = {loser ? machine.objectAtom(loser) : Ork1Atom::null(),
                             gainer ? machine.objectAtom(gainer) : Ork1Atom::null()};
    if (loser) machine.callHandler(loser, "onKillFocus", {both[1]});
    if (gainer) machine.callHandler(gainer, "onSetFocus", {both[0]});
    machine.broadcast("Selection", "onSetFocus", both, 2);
}

const Ork1NativeClass selectionClass{600, kMethods};
