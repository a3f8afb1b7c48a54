/*
 * Finds the records that an object has itself, and works out its prototype and the event handlers
 * that count for it. searchRecords and searchElements both go to searchKey, which uses the index
 * when it is usable and scans the records otherwise; findProperty adds the access checks that
 * these raw searches leave out. A hit leaves its position behind as a hint, in the name or in
 * firstElement. getProto reads the prototype through findProperty when no shortcut applies, and
 * collectEventFlags follows it up the chain.
 */
#include "display/action_queue.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "security/scoped_context.h"
#include "vm1/object/lent_classes.h"
#include "vm1/object/ork1_hashtable.h"
#include "vm1/object/ork1_object.h"
#include "vm1/ork1_machine.h"

// --- Own members

bool Ork1Object::mayAccess(Access kind) {
    return player().ork1->canAccessObject(this, kind);
}

Ork1Property* Ork1Object::searchKey(uint32_t key, bool caseSensitive) {
    if (index && index->isUsable()) {
        // The slot holds a record number, not an address; one that is not below count means that
        // the key is absent.
        const uint32_t record = *index->probe(records, key, caseSensitive);
        return record < count ? &records[record] : nullptr;
    }
    // A key with its lowest bit set is not the address of a string, so only the exact comparison
    // applies to it.
    Ork1String* lower = caseSensitive || key & 1 ? nullptr : fromWord<Ork1String>(key)->lowerName();
    for (Ork1Property& record : std::span(records, count)) {
        if (record.key() == key) return &record;
        if (lower && !record.isEmpty() && !record.isElement() && record.name()->lowerName() == lower)
            return &record;
    }
    return nullptr;
}

Ork1Property* Ork1Object::searchRecords(Ork1String* name, uint32_t& hint, bool caseSensitive) {
    Ork1Property* record = searchKey(ownKey(name->key()), caseSensitive);
    if (!record) return flags & kOwesArguments ? findOwedArguments(name) : nullptr;
    hint = uint32_t(record - records);
    return record;
}

Ork1Property* Ork1Object::searchRecords(Ork1String* name, uint32_t& hint) {
    return searchRecords(name, hint, player().ork1->caseSensitive());
}

Ork1Property* Ork1Object::searchElements(int32_t element) {
    Ork1Property* record = searchKey(ownKey(Ork1String::elementKey(element)), true);
    // The difference is unsigned and may wrap: element 5 found in record 2 leaves 2 - 5, and
    // adding 6 to that wraps back to record 3.
    if (record) firstElement = uint32_t(record - records) - uint32_t(element);
    return record;
}

// Few functions ask for their arguments as an object, so it is made when it is looked for.
Ork1Property* Ork1Object::findOwedArguments(Ork1String* name) {
    Player& player = this->player();
    Ork1Machine& machine = *player.ork1;
    if (!machine.isSameName(name, machine.names.arguments)) return nullptr;
    // Cleared before the store, since a search for the name while the flag is set would lead back
    // here.
    flags &= ~kOwesArguments;
    const Ork1ActionContext* context = player.displayList.actions.currentContext;
    while (context && context->activation != this) context = context->previous;
    const Ork1Atom value = context ? machine.argumentsOf(*context) : Ork1Atom::undefined();
    return putMember(machine.names.arguments, value, kNoInheritedSetter);
}

Ork1Property* Ork1Object::findProperty(Ork1Atom name) {
    const bool isOwn = player().ork1->needsNoAccessCheck(this);
    if (!isOwn && !mayAccess(Access::kUse)) return nullptr;
    Ork1Property* const record = findRecord(name.text(), name.text()->recordHint);
    return isOwn || !record || isThereForCaller(*this, *record) ? record : nullptr;
}

Ork1Property* Ork1Object::findPropertyByCString(const char* name) {
    return findProperty(player().ork1->makeName(name));
}

Ork1Property* Ork1Object::findPropertyForBinding(const char* name) {
    Ork1String* text = player().ork1->makeName(name).text();
    // Ignores letter case whatever the machine's setting, and asks only for access to the object,
    // not whether the single record is there for the caller.
    return mayAccess(Access::kUse) ? searchRecords(text, text->recordHint, false) : nullptr;
}

Ork1Property* Ork1Object::findRecordCaseSensitive(Ork1Atom name) {
    return searchRecords(name.text(), name.text()->recordHint, true);
}

Ork1Property* Ork1Object::findResolveRecord() {
    return flags & kMayResolve ? findProperty(player().ork1->names.resolve) : nullptr;
}

Ork1PropertyHooks* Ork1Object::findHooks(Ork1Atom name) {
    return ext->hooks ? ext->hooks->find(name.text(), player().ork1->caseSensitive()) : nullptr;
}

// --- Prototypes

bool isHiddenFrom(uint16_t attributes, int32_t movieVersion) {
    constexpr uint16_t kAny = kHiddenTo5 | kHiddenTo6 | kHiddenTo7 | kHiddenTo8 | kHiddenTo9;
    if (!(attributes & kAny) || movieVersion >= 10) return false;
    constexpr uint16_t kHides[] = {kHiddenTo6, kHiddenTo7, kHiddenTo8, kHiddenTo9};
    // A movie up to version 5 is kept from a member by any of the bits, later ones only by their
    // own: kHiddenTo6 alone hides from 5 and 6 but not from 7.
    return movieVersion <= 5 || (attributes & kHides[movieVersion - 6]);
}

Ork1Object* Ork1Object::getProto() {
    if (!protoObject) return nullptr;
    Ork1Machine& machine = *player().ork1;
    if (Ork1Object* proto = machine.needsNoAccessCheck(this) ? machine.plainProtoOf(this) : nullptr)
        return proto;
    const ScopedSecurityWarnings quiet(machine.player, false);  // the log names what was asked for
    Ork1Property* record = findProperty(machine.names.proto);
    if (!record) return nullptr;
    const Ork1Atom value = record->value;
    if (!value.isObject() || isHiddenFrom(record->attributes(), machine.version())) return nullptr;
    return value.object();
}

// --- Event handlers

uint32_t Ork1Object::collectEventFlags() {
    Timeline* clip = getDisplayObject();
    if (!clip || !securityContext || getMovieVersion(clip->movie) <= 5) return 0;

    uint32_t bits = eventFlags, steps = 0;
    for (Ork1Object* proto = getProto(); proto; proto = proto->getProto()) {
        if (++steps > kMaxChain) {
            player().ork1->reportEndlessChain();
            break;
        }
        bits |= proto->eventFlags;
    }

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
            // Bits 6 and 7 pass here and are dropped for the kinds below.
            return bits & kButtonHandlers;
        default:
            return bits & kOtherHandlers;
    }
}

uint32_t Ork1Object::cacheEventFlags() {
    // The result replaces the object's own bits, and it is 0 for an object that is no clip;
    // deleteMember therefore asks for the display object first.
    return eventFlags = collectEventFlags();
}
