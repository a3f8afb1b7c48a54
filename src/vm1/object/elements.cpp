/*
 * Reads, stores, deletes and shifts the numbered members of arrays and of other objects used like
 * arrays. Simple cases reach the element's record straight by its integer, while hooks, access
 * checks and reported stores send the work to the functions that take a name. The length is a
 * member like others, so setLength() itself removes what lies beyond a shorter one. Removal goes
 * through removeElement(), where shared data objects can have their own handling.
 */
#include <algorithm>

#include "player/core/player.h"
#include "vm1/interp/plain_members.h"
#include "vm1/object/ork1_object.h"
#include "vm1/ork1_machine.h"

// A missing length counts as 0. Scripts can store anything there, so the result may be negative
// and callers have to allow for that.
int32_t Ork1Object::getLength() {
    Ork1Property* record = findProperty(player().ork1->names.length);
    return record ? player().ork1->toInt32(record->value) : 0;
}

// These two make the element's name only when somebody needs it.
void Ork1Object::deleteElement(int32_t element) {
    Ork1Machine& machine = *player().ork1;
    // Negative numbers are no elements, and hooks, display objects, debugger reports and access
    // checks all work by name, so these cases take the slower way.
    if (element < 0 || ext->hooks || getDisplayObject() || machine.debugging.reportsStores ||
        !machine.needsNoAccessCheck(this)) {
        deleteMember(machine.indexName(element));
    } else if (Ork1Property* record = unlessHindered(findElement(element), kDontDelete)) {
        removeRecord(record);
    }
}

Ork1Property* Ork1Object::putElement(int32_t element, Ork1Atom value, uint16_t putFlags) {
    Ork1Machine& machine = *player().ork1;
    // Any flag other than kNoInheritedSetter also needs the named way, which knows how to apply
    // it.
    const bool isPlain = !(putFlags & ~kNoInheritedSetter) && !machine.debugging.reportsStores &&
                         machine.needsNoAccessCheck(this);
    Ork1Property* record = isPlain ? plainElementToStore(element) : nullptr;
    if (!record) return putMember(machine.indexName(element), value, putFlags);
    record->setValue(value);
    return record;
}

void Ork1Object::removeElement(int32_t element) {
    Ork1Machine& machine = *player().ork1;
    if (kind == kSharedDataObject && machine.onStoredMemberDeleted) {
        machine.onStoredMemberDeleted(*this, machine.indexName(element));
    } else {
        deleteElement(element);
    }
}

// A length is set by scripts and may be any number, so only what exists is visited when that is less.
void Ork1Object::removeElements(int32_t from, int32_t to) {
    // With 3 members and a length cut from 1000000 to 0, the loop below looks at 3 records instead
    // of a million numbers.
    if (to - from <= int64_t{count}) {
        for (int32_t i = from; i < to; ++i) removeElement(i);
        return;
    }
    nameElements();
    for (uint32_t i = 0; i < count; ++i) {
        const int32_t element = records[i].elementIndex();
        if (records[i].isElement() && element >= from && element < to) removeElement(element);
    }
}

bool Ork1Object::setLength(int32_t length, bool create) {
    Ork1Machine& machine = *player().ork1;
    const Ork1Atom name = machine.names.length;
    Ork1Property* record = findProperty(name);
    if (!record) {
        return create && putMember(name, machine.integer(length), kDontEnumerate | kDontDelete);
    }
    const Ork1Atom old = record->value;
    // A length that is no number counts as 0, so no elements are removed on its account.
    const int32_t oldLength = old.isNumber() ? machine.toInt32(old) : 0;
    if (record->attributes() & kHasHooks) {
        Ork1Atom value = machine.integer(length);
        callWatcher(findHooks(name), record, &value, false);
    }
    if (oldLength == length) return true;
    // Going from 5 to 2 removes elements 2, 3 and 4. A negative length removes from 0 on, though
    // it is stored as given.
    if (kind == kArrayObject && oldLength > length) removeElements(std::max(length, 0), oldLength);
    // Looked up again, because the watcher and the removals may have moved the record or done away
    // with it.
    record = findProperty(name);
    if (record) record->setValue(machine.integer(length));
    return record;
}

bool Ork1Object::getElement(int32_t element, Ork1Atom* out) {
    // Outside the length, and for a gap within it, the answer is false and `out` keeps what it
    // had.
    if (element < 0 || element >= getLength()) return false;
    Ork1Property* record = findElement(element);
    if (record) *out = record->value.get().plain();
    return record;
}

Ork1Property* Ork1Object::setElement(int32_t element, Ork1Atom value) {
    deleteElement(element);
    return putElement(element, value);
}

// The copy goes to the end of the member order, as if it had been deleted and stored.
Ork1Property* Ork1Object::copyElement(int32_t from, int32_t to) {
    Ork1Property* source = findElement(from);
    // A gap at the source becomes a real element with the value undefined.
    return setElement(to, source ? source->value.get().plain() : Ork1Atom::undefined());
}

bool Ork1Object::arrayPop(Ork1Atom* out) {
    const int32_t length = getLength();
    // The lowest integer is refused because length - 1 would overflow.
    if (!length || length == INT32_MIN) return false;
    const Ork1Atom name = player().ork1->indexName(length - 1);
    Ork1Property* record = findProperty(name);
    if (record) *out = record->value.get().plain();
    removeElement(length - 1);
    // Objects other than arrays keep their length, and the answer tells whether the element
    // existed.
    return kind == kArrayObject ? setLength(length - 1, true) : record != nullptr;
}

Ork1Property* Ork1Object::arrayPush(Ork1Atom value, uint16_t putFlags) {
    const int32_t length = getLength();
    if (length == INT32_MAX) return nullptr;
    Ork1Property* record = putElement(length, value, putFlags);
    // For an array the length is left to the store; other objects have to be given it here.
    if (kind != kArrayObject) setLength(length + 1, true);
    return record;
}

void Ork1Object::shiftElements(int32_t by) {
    const int32_t length = getLength();
    // The sum is made in 64 bits, so that the test for overflow cannot overflow itself.
    if (!by || !length || int64_t{length} + by > INT32_MAX || !mayAccess(Access::kUse)) return;
    Ork1Machine& machine = *player().ork1;
    if (by < 0) {
        if (kind == kSharedDataObject) {
            for (int32_t i = 0; i < std::min(-by, length); ++i) removeElement(i);
        }
        // Length 5 shifted by -2 leaves 3: elements 2, 3 and 4 are copied to 0, 1 and 2, and an
        // array then drops 3 and 4 with its new length. A shift by more than the length leaves 0.
        const int32_t left = std::max(length, -by) + by;
        for (int32_t i = 0; i < left && !machine.isOutOfTime(); ++i) copyElement(i - by, i);
        if (kind == kArrayObject) setLength(left, true);
        return;
    }
    // From the end down, so that no element is overwritten before it has been copied. Length 3
    // shifted by 2 copies 2 to 4, 1 to 3 and 0 to 2, then makes 0 and 1 undefined.
    for (int32_t i = std::max(length, 0) - 1; i >= 0 && !machine.isOutOfTime(); --i) copyElement(i, i + by);
    for (int32_t i = 0; i < by && !machine.isOutOfTime(); ++i) setElement(i, Ork1Atom::undefined());
    if (kind == kArrayObject) setLength(length + by, true);
}
