#include <algorithm>
#include <cstring>
#include <memory>

#include "vm1/interp/plain_members.h"

// Inserting and removing in arrays that nobody watches. elements.cpp has the whole rule, which deletes and
// stores each element.
//
// In most arrays the elements stand in a row, in their order and behind all other members. Then only values
// move. Where unshift() has been at work they stand in a falling row. Else the records move, as bytes with
// their counts, and the index is made once.
//
// In a long row nothing moves at its ends, so that queues are quick: the keys of its elements then are no
// names, but count from `keyOffset`, which goes along. They lie beyond those of all names that an array has
// elements for, so nobody takes one for another. Ork1Object::row tells that the row is known to be whole.
// Whoever changes more than values and ends forgets it.

namespace {

constexpr uint32_t kStep = Ork1String::elementKey(1) - Ork1String::elementKey(0);  // between neighbours
// No address is so high, so the collector takes none of these keys for one.
constexpr uint32_t kFarOffset = 0xA0000000, kMostDrift = 0x20000000;
constexpr int32_t kLongRow = 32;

struct RecordBytes {
    std::byte bytes[sizeof(Ork1Property)];
};

void copyBytes(void* to, const void* from) {
    std::memcpy(to, from, sizeof(Ork1Property));
}

// With its count. What was there is forgotten, not released.
void moveValue(Ork1Property& to, const Ork1Property& from) {
    std::memcpy(static_cast<void*>(&to.value), &from.value, sizeof from.value);
}

bool hasElement(std::span<const Ork1Property> records) {
    return std::ranges::any_of(records, &Ork1Property::isElement);
}

// Whether these are all elements, from the first to the last or the other way round, and nobody has a say.
bool isPlainRow(std::span<const Ork1Property> records, bool rises) {
    const auto last = int32_t(records.size()) - 1;
    uint32_t faults = 0, key = Ork1String::elementKey(rises ? 0 : last);
    for (const Ork1Property& record : records) {
        faults |= record.key() ^ key;
        faults |= record.attributes() | (record.value.get().tag() == Ork1Atom::kNamedValue);
        key += rises ? kStep : -kStep;
    }
    return !faults;
}

// Elements 0 to length - 1, in any order and between other members.
bool areAllPlain(std::span<const Ork1Property> records, int32_t length) {
    int32_t elements = 0;
    for (const Ork1Property& record : records) {
        if (!record.isElement()) continue;
        if (record.attributes() || record.elementIndex() >= length ||
            record.value.get().tag() == Ork1Atom::kNamedValue)
            return false;
        ++elements;
    }
    return elements == length;
}

// Whether the elements are the last records in use. Emptied ones behind them go.
bool isRowAtEnd(Ork1Object& array, int32_t length, bool rises) {
    const Ork1Property* const first =
        length ? array.findElement(rises ? 0 : length - 1) : array.records + array.count;
    if (!first || array.records + array.count - first < length) return false;
    const Ork1Property *const end = first + length, *const behind = array.records + array.count;
    if (!isPlainRow({first, end}, rises) || hasElement({array.records, first}) ||
        !std::ranges::all_of(end, behind, &Ork1Property::isEmpty))
        return false;
    array.count = uint32_t(end - array.records);
    return true;
}

void reindex(Ork1Object& array) {
    if (array.index && !array.index->reindex(array.records, array.count)) array.index = nullptr;
}

// There is room.
void append(Ork1Object& array, int32_t element, Ork1Atom value) {
    array.records[array.count].start(Ork1String::elementKey(element) + array.keyOffset, 0, value.plain());
    if (array.index && !array.index->insert(array.records, array.count)) array.index = nullptr;
    ++array.count;
}

// Its value has gone, or is elsewhere.
void forget(Ork1Object& array, Ork1Property& record) {
    if (array.index) array.index->remove(array.index->probe(array.records, record.key(), true));
    std::memset(static_cast<void*>(&record), 0, sizeof record);
}

}  // namespace

// Null: it is no array, or somebody has a say.
Ork1Property* Ork1Object::lengthOfPlainArray() {
    Ork1Machine& machine = *player().ork1;
    if (kind != kArrayObject || ext->hooks || (flags & kOfClip) || mayInheritSetters() ||
        machine.debugging.reportsStores || !machine.needsNoAccessCheck(this))
        return nullptr;
    Ork1String* const name = machine.names.length.get().text();
    Ork1Property* const length = unlessHindered(findRecord(name, name->recordHint), kObstaclesToStoring);
    return length && length->value.get().tag() == Ork1Atom::kInteger ? length : nullptr;
}

// --- Keys and rows

void Ork1Object::numberElements(uint32_t offset) {
    for (Ork1Property& record : std::span(records, count))
        if (record.isElement()) record.moveKey(offset - keyOffset);
    keyOffset = offset;
    reindex(*this);
}

// So that the keys can count on in both directions.
void Ork1Object::leaveNames() {
    if (keyOffset - (kFarOffset - kMostDrift) >= 2 * kMostDrift) numberElements(kFarOffset);
}

bool Ork1Object::endsWithRow(int32_t length, Row wanted) {
    const bool rises = wanted == Row::kRising;
    if (row == wanted && length) {
        const Ork1Property* const first = findElement(rises ? 0 : length - 1);
        const Ork1Property* const last = findElement(rises ? length - 1 : 0);
        if (first && last == first + length - 1 && last + 1 == records + count) return true;
    }
    forgetRow();
    if (isRowAtEnd(*this, length, rises)) row = wanted;
    return row == wanted;
}

// `key` is that of the name of a new member.
bool Ork1Object::continuesRow(uint32_t key, uint16_t attributes) const {
    return row == Row::kRising && count && !attributes && records[count - 1].key() + kStep == key + keyOffset;
}

// For an element that is about to go.
void Ork1Object::leaveRow(const Ork1Property* record) {
    const bool isFirst = record == records || !record[-1].isElement(),
               isLast = record + 1 == records + count || !record[1].isElement();
    if (!isFirst && !isLast) forgetRow();
}

// --- Inserting and removing

// There is room. Gives how many values have moved.
int32_t Ork1Object::spliceRow(int32_t length, int32_t start, int32_t removed,
                              std::span<const Ork1Atom> added) {
    const int32_t end = start + removed, by = int32_t(added.size()) - removed, behind = length - end;
    Ork1Property* const old = records + count - length;
    for (int32_t i = start; i < end; ++i) old[i].value = Ork1Atom::undefined();
    const bool atFront = by < 0 && start < behind && length >= kLongRow;
    if (atFront) {
        leaveNames();
        for (int32_t i = start; i-- > 0;) moveValue(old[i - by], old[i]);
        for (int32_t i = 0; i < -by; ++i) forget(*this, old[i]);
        keyOffset += uint32_t(-by) * kStep;
        firstElement = uint32_t(old - by - records);
    } else if (by < 0) {
        for (int32_t i = end; i < length; ++i) moveValue(old[i + by], old[i]);
        for (int32_t i = length + by; i < length; ++i) forget(*this, old[i]);
        while (count && records[count - 1].isEmpty()) --count;
    } else {
        for (int32_t i = length; i < length + by; ++i) append(*this, i, Ork1Atom::undefined());
        for (int32_t i = length; by && i-- > end;) moveValue(old[i + by], old[i]);
    }
    Ork1Property* const changed = old + start - (atFront ? by : 0);
    for (size_t i = 0; i < added.size(); ++i) changed[i].value.start(added[i].plain());
    return atFront ? start : by ? behind : 0;
}

// There is room. The new elements come last.
void Ork1Object::unshiftFallingRow(int32_t length, std::span<const Ork1Atom> added) {
    const auto by = int32_t(added.size());
    if (length >= kLongRow) leaveNames();
    if (keyOffset) {
        keyOffset -= uint32_t(by) * kStep;
    } else {
        for (Ork1Property& record : std::span(records, count).last(size_t(length)))
            record.renumber(record.elementIndex() + by);
        reindex(*this);
    }
    for (int32_t i = 0; i < by; ++i) append(*this, i, added[size_t(i)]);
}

// The other members come first, then the elements. The records of new ones stay empty. Nothing is allocated
// in collected memory meanwhile, so no collection misses what lies aside.
void Ork1Object::moveElements(int32_t start, int32_t removed, int32_t added, Order order, int32_t length) {
    const int32_t newLength = length - removed + added;
    const auto aside = std::make_unique<RecordBytes[]>(newLength);
    uint32_t others = 0;
    for (Ork1Property& record : std::span(records, count)) {
        if (record.isElement()) {
            int32_t element = record.elementIndex();
            if (element >= start) record.renumber(element += added - removed);
            copyBytes(&aside[order == Order::kRising ? element : newLength - 1 - element], &record);
        } else if (!record.isEmpty()) {
            std::memmove(static_cast<void*>(&records[others++]), &record, sizeof record);
        }
    }
    std::memcpy(static_cast<void*>(records + others), aside.get(), size_t(newLength) * sizeof *records);
    const uint32_t used = others + uint32_t(newLength);
    if (used < count) std::memset(static_cast<void*>(records + used), 0, (count - used) * sizeof *records);
    count = used;
    firstElement = others;
}

bool Ork1Object::splicePlainArray(int32_t start, int32_t removed, std::span<const Ork1Atom> added,
                                  Order order) {
    const Ork1Property* const lengthRecord = lengthOfPlainArray();
    const int32_t length = lengthRecord ? lengthRecord->value.get().integer() : -1;
    const auto addedCount = int32_t(added.size());
    const int64_t newLength = int64_t{length} - removed + addedCount;
    if (start < 0 || int64_t{start} + removed > length || !Ork1Atom::isSmall(newLength)) return false;
    const bool rises = order == Order::kRising,
               isRow = endsWithRow(length, rises ? Row::kRising : Row::kFalling);
    if (!isRow && !areAllPlain({records, count}, length)) return false;
    if (capacity - count < added.size() && !makeRoom(uint32_t(added.size()))) return false;

    uint32_t moved = count;
    if (isRow && rises) {
        moved = uint32_t(spliceRow(length, start, removed, added));
    } else if (isRow) {
        unshiftFallingRow(length, added);
    } else {
        for (int32_t i = start; i < start + removed; ++i) removeRecord(findElement(i));
        moveElements(start, removed, addedCount, order, length);
        Ork1Property* room = rises ? records + firstElement + start : records + count - addedCount;
        for (int32_t i = 0; i < addedCount; ++i)
            room[i].start(Ork1String::elementKey(start + i), 0, added[i].plain());
        reindex(*this);
    }
    row = rises ? Row::kRising : addedCount == 1 ? Row::kFalling : Row::kUnknown;
    if (row == Row::kUnknown) nameElements();
    nameBits |= Ork1String::kElementBit;
    if (!index && count > kIndexedFrom) indexLastRecord();
    Ork1Machine& machine = *player().ork1;
    findProperty(machine.names.length)->setValue(Ork1Atom::smallInteger(int32_t(newLength)));
    machine.isOutOfTime(moved / 8);
    return true;
}
