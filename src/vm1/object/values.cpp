/*
 * Wraps C++ values as atoms for scripts, finds the clip behind an atom, and names an atom's type.
 * A clip goes to scripts as its handle: objectAtom() passes a clip's object on to clipAtom(), and
 * clipOf() takes either form back to the clip. Where no reference can be given, the answer is
 * undefined, or null for a clip.
 */
#include "display/display_object.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "vm1/ork1_machine.h"

Ork1Atom Ork1Machine::number(double value) {
    return Ork1Atom::makeNumber(player.gc, value);
}

Ork1Atom Ork1Machine::integer(int64_t value) {
    return Ork1Atom::makeInteger(player.gc, value);
}

Ork1Atom Ork1Machine::text(const char* text) {
    return this->text(text, version());
}

// The version decides whether the text is legacy. The result is a string, not an interned name.
Ork1Atom Ork1Machine::text(const char* text, int32_t movieVersion) {
    return Ork1Atom::string(Ork1String::fromCString(player, text, movieVersion));
}

// Null and a refused object look alike to the script: both are undefined. Clips leave before the
// flag is set, so it marks only objects that go out as themselves.
Ork1Atom Ork1Machine::objectAtom(Ork1Object* object) {
    if (!object || !canAccessObject(object, Access::kName)) return Ork1Atom::undefined();
    if (Timeline* clip = object->getDisplayObject()) return clipAtom(clip);
    object->flags |= Ork1Object::kHandedOut;
    return Ork1Atom::rawObject(object);
}

// `clip` must not be null. Its scriptObject is read again after ensureScriptObject(), which may
// have left none.
Ork1Atom Ork1Machine::clipAtom(Timeline* clip) {
    if (!clip->scriptObject) clip->ensureScriptObject(clip->movie, true);
    ClipHandle* handle = clip->scriptObject ? clip->scriptObject->clipHandle() : nullptr;
    return handle ? Ork1Atom::clip(handle) : Ork1Atom::undefined();
}

Timeline* Ork1Machine::clipOf(Ork1Atom value) {
    Ork1Object* object = value.isClip()     ? value.clipHandle()->resolve()
                         : value.isObject() ? value.object()
                                            : nullptr;
    return object ? object->getDisplayObject() : nullptr;
}

// Without memory the value survives and only its name is lost. A block at 0x1000 gives the word
// 0x1007, the low three bits being the tag.
Ork1Atom Ork1Machine::withName(Ork1Atom value, Ork1Atom name) {
    if (name.type() != Ork1Atom::kName) return value.plain();
    auto* named = gcNew<Ork1NamedValue>(player.gc, 0);
    if (!named) return value.plain();
    named->name = name;
    named->value = value.plain();
    return Ork1Atom::fromWord(toWord(named) | Ork1Atom::kNamedValue);
}

// Buttons, text fields and videos are clips inside the player only.
static bool isPlainObjectToScripts(Timeline* clip) {
    // A reference that no longer resolves arrives here as null, so typeOf() still answers
    // "movieclip" for it.
    const Character* character = clip && clip->displayObject ? clip->displayObject->character : nullptr;
    if (!character) return false;
    return character->kind == kButtonKind || character->kind == kEditTextKind ||
           character->kind == kVideoKind;
}

Ork1Atom Ork1Machine::typeOf(Ork1Atom value) {
    switch (value.type()) {
        case Ork1Atom::kInteger:
        case Ork1Atom::kDouble:
            return names.number;
        case Ork1Atom::kUndefined:
            return names.undefined;
        case Ork1Atom::kNull:
            return names.null;
        case Ork1Atom::kBoolean:
            return names.boolean;
        case Ork1Atom::kString:
        case Ork1Atom::kName:
            return names.string;
        case Ork1Atom::kClip:
            return isPlainObjectToScripts(clipOf(value)) ? names.object : names.movieClip;
        default:
            return value.object()->isFunction() ? names.function : names.object;
    }
}
