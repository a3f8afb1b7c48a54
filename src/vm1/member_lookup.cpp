/*
 * Finds an object's members by name, and from them its hooks, its prototype and the events it
 * handles. findProperty() and its variants end in findRecord(), which tries the position
 * remembered in the name, then the index or a plain scan, and last the "arguments" object that is
 * still owed. Access is checked in the callers, not in findRecord(), and findRecordCaseSensitive()
 * goes without that check. collectEventFlags() follows the chain that getProto() yields.
 */
#include "display/display_object.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/movie_thread.h"
#include "vm1/ork1_hashtable.h"
#include "vm1/ork1_machine.h"
#include "vm1/ork1_object.h"

// --- Own members

bool Ork1Object::mayAccess(int kind) {
    return player().ork1->canAccessObject(this, kind);
}

Ork1Property* Ork1Object::findRecord(Ork1String* name, bool caseSensitive) {
    // The hint belongs to the name and may come from another object. A hint of 4 is dropped when
    // this object has 3 members, and otherwise the record there must carry this very name.
    if (const uint32_t hint = name->recordHint; hint < count && records[hint].name() == name) {
        return &records[hint];
    }
    if (index && index->isUsable()) {
        const uint32_t record = *index->probe(records, name, caseSensitive);
        // A number that is not below count means that the index has no such name.
        if (record < count) {
            name->recordHint = record;
            return &records[record];
        }
    } else {
        Ork1String* lower = caseSensitive ? nullptr : name->lowerName();
        for (uint32_t i = 0; i < count; ++i) {
            Ork1String* found = records[i].name();
            // Names are compared by address, so equal texts have to be the same string object.
            // Ignoring case, "Foo" and "foo" differ in address but share their lowered name, and
            // match.
            if (found != name && (caseSensitive || !found || found->lowerName() != lower)) continue;
            name->recordHint = i;
            return &records[i];
        }
    }
    return flags & kOwesArguments ? findOwedArguments(name) : nullptr;
}

// Few functions ask for their arguments as an object, so it is made when it is looked for.
Ork1Property* Ork1Object::findOwedArguments(Ork1String* name) {
    Player& player = this->player();
    Ork1Machine& machine = *player.ork1;
    if (!machine.isSameName(name, machine.names.arguments)) return nullptr;
    // Cleared first, so that a search for the same name during the calls below does not come back
    // here.
    flags &= ~kOwesArguments;
    // Looks for the call whose activation object this is. Once that call has ended there is none,
    // and the member becomes undefined.
    const Ork1ActionContext* context = player.displayList.currentContext;
    while (context && context->activation != this) context = context->previous;
    const Ork1Atom value = context ? machine.argumentsOf(*context) : Ork1Atom::undefined();
    return putMember(machine.names.arguments, value, kNoInheritedSetter);
}

Ork1Property* Ork1Object::findProperty(Ork1Atom name) {
    return mayAccess(1) ? findRecord(name.text(), player().ork1->caseSensitive()) : nullptr;
}

Ork1Property* Ork1Object::findPropertyByCString(const char* name) {
    return findProperty(player().ork1->makeName(name));
}

Ork1Property* Ork1Object::findPropertyForBinding(const char* name) {
    // Bindings ignore case, whatever the running movie's version says.
    return mayAccess(1) ? findRecord(player().ork1->makeName(name).text(), false) : nullptr;
}

Ork1Property* Ork1Object::findRecordCaseSensitive(Ork1Atom name) {
    return findRecord(name.text(), true);
}

Ork1Property* Ork1Object::findResolveRecord() {
    return flags & kMayResolve ? findProperty(player().ork1->names.resolve) : nullptr;
}

Ork1PropertyHooks* Ork1Object::findHooks(Ork1Atom name) {
    return ext->hooks ? ext->hooks->find(name.text(), player().ork1->caseSensitive()) : nullptr;
}

// --- Prototypes

bool isHiddenFrom(uint16_t attributes, int32_t movieVersion) {
    constexpr uint16_t kAny = kHiddenTo5 | kHiddenTo6 | kHiddenFrom7 | kHiddenFrom8 | kHiddenFrom9;
    if (!(attributes & kAny) || movieVersion >= 10) return false;
    constexpr uint16_t kHides[] = {kHiddenTo6, kHiddenFrom7, kHiddenFrom8, kHiddenFrom9};
    // Versions 6 to 9 use entries 0 to 3 and test one bit each: version 7 looks at kHiddenFrom7
    // alone. Up to version 5 any of the five bits hides, and 10 and above have left already, which
    // keeps the index in range.
    return movieVersion <= 5 || (attributes & kHides[movieVersion - 6]);
}

Ork1Object* Ork1Object::getProto() {
    // protoObject only tells whether looking is worthwhile; the answer is read from the member
    // itself.
    if (!protoObject) return nullptr;
    Ork1Machine& machine = *player().ork1;
    // It is among the first members of nearly every object, and mostly no attribute hides it.
    constexpr uint32_t kFirst = 3;
    const Ork1String* name = machine.names.proto.get().text();
    // The short way is closed when the machine has a mayAccess, since it would skip that check.
    // What it doesn't settle goes through findProperty() below.
    for (uint32_t i = 0; i < kFirst && i < count && !machine.mayAccess; ++i) {
        if (!records[i].isPlain(name)) continue;
        const Ork1Atom value = records[i].value;
        return value.isObject() ? value.object() : nullptr;
    }
    Ork1Property* record = findProperty(machine.names.proto);
    if (!record) return nullptr;
    const Ork1Atom value = record->value;
    if (!value.isObject() || isHiddenFrom(record->attributes(), machine.version())) return nullptr;
    return value.object();
}

// --- Event handlers

uint32_t Ork1Object::collectEventFlags() {
    TimelineThread* clip = getDisplayObject();
    if (!clip || !securityContext || getMovieVersion(clip->movie) <= 5) return 0;

    uint32_t bits = eventFlags, steps = 0;
    for (Ork1Object* proto = getProto(); proto; proto = proto->getProto()) {
        // Scripts can close a chain of prototypes into a ring. The walk is then cut off and
        // reported, and the bits gathered so far still count.
        if (++steps > kMaxChain) {
            player().ork1->reportEndlessChain();
            break;
        }
        bits |= proto->eventFlags;
    }

    // Only this mask lets the bits 0xC0 through: 0x4C1 becomes 0x4C0 for a button and 0x400 for
    // the kinds under default. Sprites, loaded movies and the stage keep everything.
    constexpr uint32_t kButtonHandlers = 0xFFFBFCC0;  // mouse handlers, keys and the button's own
    constexpr uint32_t kOtherHandlers = 0xFFFBFC00;
    const Character* character = clip->displayObject ? clip->displayObject->character : nullptr;
    if (!character) return bits;
    switch (character->kind) {
        case kSpriteKind:
        case kLoadedMovieKind:
        case kStageKind:
            return bits;
        case kButtonKind:
            return bits & kButtonHandlers;
        default:
            return bits & kOtherHandlers;
    }
}

uint32_t Ork1Object::cacheEventFlags() {
    return eventFlags = collectEventFlags();
}

uint32_t Ork1Object::currentEventFlags() {
    // While the flags are dirty the chain is walked at each call and nothing is stored; storing is
    // left to cacheEventFlags().
    return player().eventFlagsDirty ? collectEventFlags() : eventFlags;
}
