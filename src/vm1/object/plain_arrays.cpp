#include <algorithm>
#include <cstring>
#include <memory>

#include "vm1/interp/plain_members.h"

// Inserting and removing in arrays that nobody watches. elements.cpp has the whole rule, which deletes and
// stores each element.
//
// In most arrays the elements stand in a row, in their order and behind all other members. Then only values
// move. Where unshift() has been at work they stand in a falling row, which it only numbers anew. Else the
// records move, as bytes with their counts, and the index is made once.

namespace {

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
    const uint32_t step = Ork1String::elementKey(1) - Ork1String::elementKey(0);
    uint32_t faults = 0, key = Ork1String::elementKey(rises ? 0 : last);
    for (const Ork1Property& record : records) {
        faults |= record.key() ^ key;
        faults |= record.attributes() | (record.value.get().tag() == Ork1Atom::kNamedValue);
        key += rises ? step : -step;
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
bool endsWithRow(Ork1Object& array, int32_t length, bool rises) {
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

// There is room. The new elements come at the end of the index, where the records are made.
void spliceRow(Ork1Object& array, int32_t length, int32_t start, int32_t removed,
               std::span<const Ork1Atom> added) {
    Ork1Property* const row = array.records + array.count - length;
    const int32_t end = start + removed, by = int32_t(added.size()) - removed;
    for (int32_t i = start; i < end; ++i) row[i].value = Ork1Atom::undefined();
    for (int32_t i = length; i < length + by; ++i) {
        row[i].start(Ork1String::elementKey(i), 0, Ork1Atom::undefined());
        if (array.index && !array.index->insert(array.records, array.count)) array.index = nullptr;
        ++array.count;
    }
    if (by < 0) {
        for (int32_t i = end; i < length; ++i) moveValue(row[i + by], row[i]);
    } else if (by > 0) {
        for (int32_t i = length; i-- > end;) moveValue(row[i + by], row[i]);
    }
    for (size_t i = 0; i < added.size(); ++i) row[start + int32_t(i)].value.start(added[i].plain());
    for (int32_t i = length + by; i < length; ++i) {
        if (array.index) array.index->remove(array.index->probe(array.records, row[i].key(), true));
        std::memset(static_cast<void*>(&row[i]), 0, sizeof row[i]);
        --array.count;
    }
}

void reindex(Ork1Object& array) {
    if (array.index && !array.index->reindex(array.records, array.count)) array.index = nullptr;
}

// There is room. The index must follow.
void unshiftFallingRow(Ork1Object& array, int32_t length, std::span<const Ork1Atom> added) {
    const auto by = int32_t(added.size());
    for (Ork1Property& record : std::span(array.records, array.count).last(size_t(length)))
        record.renumber(record.elementIndex() + by);
    for (int32_t i = 0; i < by; ++i)
        array.records[array.count++].start(Ork1String::elementKey(i), 0, added[size_t(i)].plain());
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
    const bool rises = order == Order::kRising, isRow = endsWithRow(*this, length, rises);
    if (!isRow && !areAllPlain({records, count}, length)) return false;
    if (capacity - count < added.size() && !makeRoom(uint32_t(added.size()))) return false;

    if (isRow && rises) {
        spliceRow(*this, length, start, removed, added);
    } else if (isRow) {
        unshiftFallingRow(*this, length, added);
        reindex(*this);
    } else {
        for (int32_t i = start; i < start + removed; ++i) removeRecord(findElement(i));
        moveElements(start, removed, addedCount, order, length);
        Ork1Property* room = rises ? records + firstElement + start : records + count - addedCount;
        for (int32_t i = 0; i < addedCount; ++i)
            room[i].start(Ork1String::elementKey(start + i), 0, added[i].plain());
        reindex(*this);
    }
    nameBits |= Ork1String::kElementBit;
    if (!index && count > kIndexedFrom) indexLastRecord();
    Ork1Machine& machine = *player().ork1;
    findProperty(machine.names.length)->setValue(Ork1Atom::smallInteger(int32_t(newLength)));
    machine.isOutOfTime(count / 8);
    return true;
}
