/*
 * Stores members, by a short way where nothing can interfere and by all the rules otherwise.
 * putMember first offers a plain name to addPlainMember, which adds a record at once if
 * takesNewMember finds no hooks, setters, listeners or array length to respect. Other stores go
 * through putMemberByAllRules: find or add the record, run watcher and setter, adjust attributes,
 * write the value, then note special names. Scripts can run in the middle of that, so the record
 * must be fetched again afterwards, which runHooks does. makeRoom packs or enlarges the records
 * and keeps the index in step with them.
 */
#include <cstring>

#include "foundation/strings/number_text.h"
#include "player/calls/debug.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "vm1/interp/plain_members.h"
#include "vm1/object/lent_classes.h"
#include "vm1/object/ork1_hashtable.h"
#include "vm1/object/ork1_object.h"
#include "vm1/ork1_machine.h"

namespace {

// A new member simply gets these.
constexpr uint16_t kPlainAttributes = kDontEnumerate | kDontDelete | kHiddenTo5;

// Attributes that a store takes away, because the movie that writes cannot know them.
uint16_t bitsClearedByStore(int32_t movieVersion) {
    if (movieVersion <= 5) return kHiddenTo5 | kHiddenTo6 | kHiddenTo7 | kHiddenTo8 | kHiddenTo9;
    if (movieVersion <= 7) return kHiddenTo7 | kHiddenTo8 | kHiddenTo9;
    if (movieVersion == 8) return kHiddenTo8 | kHiddenTo9;
    return movieVersion == 9 ? kHiddenTo9 : 0;
}

// An accessor that is newer than the movie gives way to the value that the movie writes.
bool isNewerThan(int32_t movieVersion, uint16_t attributes) {
    return ((attributes & kHiddenTo7) && movieVersion < 8) ||
           ((attributes & kHiddenTo8) && movieVersion < 9) ||
           ((attributes & kHiddenTo9) && movieVersion <= 9);
}

// The object has got the prototype, and with it perhaps event handlers.
void followPrototype(Player& player, Ork1Object* object, Ork1Atom value) {
    object->protoObject = value.isObject() ? value.object() : nullptr;
    uint32_t steps = 0;
    for (Ork1Object* proto = object->protoObject;
         proto && !player.scriptRun.eventFlagsDirty && steps < Ork1Object::kMaxChain; ++steps) {
        // Runs only while the flag is false, so a true set earlier is not taken back.
        player.scriptRun.eventFlagsDirty = proto->eventFlags != 0;
        proto = proto->protoObject;
    }
}

}  // namespace

// --- New records

// Emptied records are used again only when many are empty; then all move to the front.
bool Ork1Object::makeRoom(uint32_t wanted) {
    uint32_t live = 0;
    for (uint32_t i = 0; i < count; ++i) live += !records[i].isEmpty();

    Ork1Property* to = records;
    uint32_t newCapacity = capacity;
    // Grows when three quarters are live or the gaps are too few. With capacity 16, 12 live
    // records and one wanted lead to a block of 32; with 11 live the records are only packed in
    // place. An object without records starts with room for at least 4.
    if (live * 4 >= capacity * 3 || capacity - live < wanted) {
        newCapacity = std::max({capacity * 2, live + wanted, 4u});
        to = static_cast<Ork1Property*>(GC::of(this)->calloc(newCapacity, sizeof(Ork1Property), GC::kRecord));
        if (!to) {  // each further store would fail as slowly
            GC::of(this)->player->stopForLackOfMemory();
            return false;
        }
    }
    // Records take their counts along, and the collector scans a block whole.
    uint32_t moved = 0;
    for (uint32_t i = 0; i < count; ++i) {
        if (!records[i].isEmpty()) std::memmove(static_cast<void*>(&to[moved++]), &records[i], sizeof *to);
    }
    if (count) std::memset(static_cast<void*>(&to[moved]), 0, (count - moved) * sizeof *to);
    if (to != records) {
        GC::free(records);
        GC::writeBarrier(GC::of(this), this, &records, to);
    }
    const bool dropped = moved != count;
    capacity = newCapacity;
    count = moved;
    // The index holds record numbers. They stay right in a new block, but not once empty records
    // were dropped, and then it has to be rebuilt.
    return !dropped || !index || index->rebuild(records, count, index->slotCount());
}

[[gnu::noinline]] void Ork1Object::indexLastRecord() {
    if (!index) {
        // The new table is attached only once it holds the records. If that fails, or a later
        // insert does, the object is left without an index and searchKey scans the records
        // instead.
        auto* made = gcNew<Ork1PropertyTable>(GC::of(this), 0, std::max(kIndexedFrom, count) * 2);
        if (made && made->isUsable() && made->rebuild(records, count, made->slotCount())) index = made;
    } else if (!index->insert(records, count - 1)) {
        index = nullptr;
    }
}

// --- Stores

// Prototypes that the running movie does not see count too: a yes only makes the caller look closer.
bool Ork1Object::mayInheritSetters() const {
    uint32_t steps = 0;
    for (const Ork1Object* proto = protoObject; proto; proto = proto->protoObject) {
        // A chain of kMaxChain steps also answers yes, which sends the store on to
        // findInheritedSetter, where an endless one is reported.
        if ((proto->flags & kHasAccessors) || ++steps >= kMaxChain) return true;
    }
    return false;
}

// The accessor of a prototype that takes the value, if there is one.
Ork1Property* Ork1Object::findInheritedSetter(Ork1Atom name, Ork1PropertyHooks** hooks) {
    Ork1Machine& machine = *player().ork1;
    uint32_t steps = 0;
    for (Ork1Object* proto = getProto(); proto; proto = proto->getProto()) {
        if (++steps > kMaxChain) {
            machine.reportEndlessChain();
            return nullptr;
        }
        if (!(proto->flags & kHasAccessors)) continue;
        Ork1Property* record = proto->findProperty(name);
        Ork1PropertyHooks* found = record ? proto->findHooks(name) : nullptr;
        // An entry without a getter, such as one kept for a watcher alone, does not count as an
        // accessor, and the search goes on up the chain.
        if (!found || found->getter.get().isUndefined()) continue;
        if (isNewerThan(machine.version(), record->attributes())) continue;
        *hooks = found;
        return record;
    }
    return nullptr;
}

// Nobody has a say in a new member of that name, or wants to hear of it.
bool Ork1Object::takesNewMember(const Ork1String* name) const {
    Ork1Machine& machine = *player().ork1;
    if (machine.debugging.reportsStores) return false;
    // Each test stands for something that only putMemberByAllRules deals with, such as
    // followArrayRules for arrays or the call of onClipVariable. A new step there that concerns
    // new members needs its test here.
    return !mayHave(name) && kind != kArrayObject && !ext->hooks && !mayInheritSetters() &&
           !(machine.onClipVariable && machine.hasVariables(*this)) && machine.needsNoAccessCheck(this);
}

[[gnu::flatten]] Ork1Property* Ork1Object::addPlainMember(const Ork1String* name, Ork1Atom value,
                                                          uint16_t attributes) {
    return takesNewMember(name) ? addRecord(name->key(), name->nameBits(), attributes, value.plain())
                                : nullptr;
}

Ork1Property* Ork1Object::putMember(Ork1Atom name, Ork1Atom value, uint16_t putFlags) {
    // Flags beyond these rule out the short way. kClearedByStore is let through but not put on the
    // record; putMemberByAllRules strips it from the object's own records as well.
    const Ork1String* text = putFlags & ~(kPlainAttributes | kClearedByStore) ? nullptr : plainNameOf(name);
    Ork1Property* record = text ? addPlainMember(text, value, putFlags & kPlainAttributes) : nullptr;
    return record ? record : putMemberByAllRules(name, value, putFlags);
}

// Returns null when the store is refused, when no record can be added or when a script made the
// record go away. If a prototype's setter was found for the value, the record returned is the
// prototype's, not one of this object.
[[gnu::noinline]] Ork1Property* Ork1Object::putMemberByAllRules(Ork1Atom name, Ork1Atom value,
                                                                uint16_t putFlags) {
    if (!name.isNonEmptyName() || !mayChange(*this)) return nullptr;
    if (value.isObject() && isOfOtherSite(*this)) takesFromOthers = true;
    Player& player = this->player();
    Ork1Machine& machine = *player.ork1;
    Ork1String* text = name.text();
    GCKeep keep(text);
    const auto& info = text->nameInfo(player);

    // Done before the record is looked up, so that no record pointer has to survive a change of
    // length.
    if (kind == kArrayObject) followArrayRules(text, value);

    Ork1Property* record = findRecord(text, text->recordHint);
    Ork1PropertyHooks* hooks = nullptr;
    const bool isNew = !record;
    if (record) {
        if ((record->attributes() & kReadOnly) && !(putFlags & kForceWrite)) return nullptr;
    } else {
        // putFlags become the attributes of a new record, and kForceWrite is about existing ones
        // only.
        putFlags &= ~kForceWrite;
        if (!(putFlags & kNoInheritedSetter) && mayInheritSetters())
            record = findInheritedSetter(name, &hooks);
    }
    const bool inherited = isNew && record;
    if (!record) {
        if (row != Row::kUnknown && !continuesRow(text->key(), putFlags)) forgetRow();
        record = addRecord(ownKey(text->key()), text->nameBits(), putFlags);
        if (!record) return nullptr;
        text->recordHint = count - 1;
        // An entry can be there before the member, as when dropAccessors kept it for a watcher;
        // the mark makes this store and later ones go through runHooks.
        if (ext->hooks && findHooks(name)) record->setAttributes(record->attributes() | kHasHooks);
    }

    if (record->attributes() & kHasHooks) {
        record = runHooks(name, &value, record, hooks, isNew && !inherited);
        if (!record) return nullptr;
    }

    const uint16_t attributes = record->attributes();
    if (attributes & ~3) {
        uint16_t kept = attributes & ~(bitsClearedByStore(machine.version()) & ~putFlags);
        if (!inherited) kept &= ~kClearedByStore;
        if (kept != attributes) record->setAttributes(kept);
    }
    // An inherited record belongs to the prototype, so the value must not be written there. An own
    // record gets it even after its setter ran, and valueOf falls back on it when the getter
    // cannot run.
    if (!inherited) record->setValue(value);
    if (info.isSpecial) noteSpecialName(name, record);
    if (machine.onClipVariable && machine.hasVariables(*this)) machine.onClipVariable(*this, name, value);
    if (machine.debugging.reportsStores) debug_calls::memberStored(*this, name, value, record->attributes());
    return record;
}

// Returns a record whose value is left for the caller to write, or null when this short way does
// not apply.
Ork1Property* Ork1Object::plainElementToStore(int32_t element) {
    if (element < 0 || (kind != kArrayObject && kind != kPlainObject) || (flags & kOfClip)) return nullptr;
    Ork1Property* length = nullptr;
    if (kind == kArrayObject) {
        Ork1String* name = payload<Ork1String>(player().ork1->names.length.get().word());
        length = unlessHindered(findRecord(name, name->recordHint), kObstaclesToStoring);
        if (!length || length->value.get().tag() != Ork1Atom::kInteger) return nullptr;
    }
    // With length 3, storing element 3 extends the array and makes the length 4; element 2 does
    // not.
    const bool extends = length && length->value.get().integer() <= element;
    if (Ork1Property* record = findElement(element)) {
        return extends ? nullptr : unlessHindered(record, kObstaclesToStoring);
    }
    // The upper limit keeps element + 1 a small integer. These tests precede the write to length,
    // so a null from them leaves it as it was.
    if (ext->hooks || mayInheritSetters() || element >= Ork1Atom::kMaxInteger) return nullptr;
    if (extends) length->value = Ork1Atom::smallInteger(element + 1);
    const uint32_t key = Ork1String::elementKey(element);
    if (row != Row::kUnknown && !continuesRow(key, 0)) forgetRow();
    return addRecord(ownKey(key), Ork1String::kElementBit, 0);
}

// Watchers see the value first and may change it, then the setter gets it. Both run scripts, after which the
// record may lie elsewhere: the answer is where it is now, or null when it, or the clip, has gone.
Ork1Property* Ork1Object::runHooks(Ork1Atom name, Ork1Atom* value, Ork1Property* record,
                                   Ork1PropertyHooks* inherited, bool isNew) {
    Ork1Machine& machine = *player().ork1;
    Ork1PropertyHooks* own = findHooks(name);
    Ork1PropertyHooks* hooks = inherited ? inherited : own;
    GCKeep keepHooks(hooks), keepOwn(own);
    // An own accessor that is newer than the movie is removed here, and since its setter is then
    // undefined the value ends up as a plain one.
    if (!inherited && hooks && isNewerThan(machine.version(), record->attributes())) {
        hooks->getter = hooks->setter = Ork1Atom::undefined();
        record->setAttributes(record->attributes() & ~kHasHooks);
    }

    const Ork1Property* const ownRecords = records;
    auto clipIsGone = [this, wasClip = getDisplayObject() != nullptr] {
        return wasClip && !getDisplayObject();
    };

    if (own) {
        callWatcher(own, record, value, isNew);
        if (clipIsGone()) return nullptr;
    }
    if (hooks && hooks->mayEnter()) {
        Ork1Atom setter = hooks->setter;
        if (Ork1Object* function = machine.toObject(&setter)) {
            Ork1PropertyHooks::Running running(hooks, machine.version());
            machine.callAccessor(function, this, hooks->isSetterOfMovie ? Ork1Atom() : name, value);
        }
        if (clipIsGone()) return nullptr;
    }
    if (inherited) return findInheritedSetter(name, &hooks);
    // The block is compared first: if it was replaced, record points into freed memory and its key
    // must not be read.
    const bool moved = records != ownRecords || record->key() != name.text()->key();
    return moved ? findProperty(name) : record;
}

// --- Names with a meaning

void Ork1Object::followArrayRules(Ork1String* name, Ork1Atom value) {
    Ork1Machine& machine = *player().ork1;
    int32_t element = name->nameInfo(player()).arrayIndex;
    if (element < 0 && machine.isSameName(name, machine.names.length)) {
        setLength(machine.toInt32(value));
        return;
    }
    // Movies up to version 6 also take a number behind tabs and line ends.
    if (element < 0 && (machine.version() >= 7 || name->chars()[0] > u' ' ||
                        !parseIntRadixUtf16(name->chars(), &element, 10, true))) {
        return;
    }
    // Storing element 7 in an array of length 3 makes the length 8. INT32_MAX is left out because
    // adding 1 would overflow.
    if (element >= 0 && element < INT32_MAX && getLength() <= element) setLength(element + 1, true);
}

void Ork1Object::noteSpecialName(Ork1Atom name, Ork1Property* record) {
    Player& player = this->player();
    Ork1Machine& machine = *player.ork1;
    const auto& info = name.text()->nameInfo(player);
    if (info.event >= 0) {
        eventFlags |= 1u << info.event;
        player.scriptRun.eventFlagsDirty = true;
    }
    const Ork1Atom value = record->value;
    if (machine.isSameName(name.text(), machine.names.proto)) {
        followPrototype(player, this, value);
    } else if (value.isObject() && machine.isSameName(name.text(), machine.names.resolve)) {
        // A later store of a non-object leaves the flag set, which is why getMemberOrVariable
        // tests the value again.
        flags |= kMayResolve;
    }
}

// Adds both records without looking for existing ones, so the object must not have them yet. The
// prototype goes last because protoHint takes the last position; if either record cannot be added,
// the link is not set.
[[gnu::flatten]] void Ork1Object::startAsInstance(Ork1Atom constructor, Ork1Atom proto) {
    constexpr uint16_t kFixed = kDontEnumerate | kDontDelete;
    const Ork1Machine::Names& names = player().ork1->names;
    auto add = [this](Ork1Atom name, Ork1Atom value) {
        return addRecord(name.text()->key(), name.text()->nameBits(), kFixed, value.plain());
    };
    if (!add(names.constructor, constructor) || !add(names.proto, proto)) return;
    protoHint = count - 1;
    followPrototype(player(), this, proto.plain());
}

// --- Values by the text of their name

Ork1Property* Ork1Object::setMemberByName(const char* name, Ork1Atom value, uint16_t putFlags) {
    return putMember(player().ork1->makeName(name), value, putFlags);
}

bool Ork1Object::setStringMember(Ork1Atom name, const char* text) {
    return putMember(name, player().ork1->text(text));
}

bool Ork1Object::setStringMemberByName(const char* name, const char* text) {
    return setStringMember(player().ork1->makeName(name), text);
}

bool Ork1Object::setNumberMemberByName(const char* name, double value) {
    return setMemberByName(name, player().ork1->number(value));
}

bool Ork1Object::setBooleanMemberByName(const char* name, bool value) {
    return setMemberByName(name, Ork1Atom::boolean(value));
}

bool Ork1Object::setProto(Ork1Atom value, uint16_t putFlags) {
    const Ork1Atom name = player().ork1->names.proto;
    putFlags |= kDontEnumerate | kDontDelete;
    if ((putFlags & ~kPlainAttributes) || !addPlainMember(name.text(), value, putFlags)) {
        const bool isSet = putMember(name, value, putFlags);
        if (player().ork1->debugging.reportsObjects) debug_calls::accessorsChanged(*this);
        return isSet;
    }
    // addPlainMember does not pass through noteSpecialName, so its work for the prototype is done
    // here.
    protoHint = count - 1;
    followPrototype(player(), this, value.plain());
    return true;
}
