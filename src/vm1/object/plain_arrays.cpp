#include <cstring>
#include <memory>

#include "vm1/interp/plain_members.h"

// Inserting and removing in arrays that nobody watches: the records move as bytes, with their counts, and the
// index is made once. elements.cpp has the whole rule, which deletes and stores each element.

namespace {

struct RecordBytes {
    std::byte bytes[sizeof(Ork1Property)];
};

void copyBytes(void* to, const void* from) {
    std::memcpy(to, from, sizeof(Ork1Property));
}

}  // namespace

// Null: it is no array, an element is missing, or somebody has a say.
Ork1Property* Ork1Object::lengthOfPlainArray() {
    Ork1Machine& machine = *player().ork1;
    if (kind != kArrayObject || ext->hooks || (flags & kOfClip) || mayInheritSetters() ||
        machine.debugging.reportsStores || !machine.needsNoAccessCheck(this))
        return nullptr;
    Ork1String* const name = machine.names.length.get().text();
    Ork1Property* const length = unlessHindered(findRecord(name, name->recordHint), kObstaclesToStoring);
    if (!length || length->value.get().tag() != Ork1Atom::kInteger) return nullptr;
    const int32_t wanted = length->value.get().integer();
    int32_t elements = 0;
    for (const Ork1Property& record : std::span(records, count)) {
        if (!record.isElement()) continue;
        if (record.attributes() || record.elementIndex() >= wanted ||
            record.value.get().tag() == Ork1Atom::kNamedValue)
            return nullptr;
        ++elements;
    }
    return elements == wanted ? length : nullptr;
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
    if (capacity - count < added.size() && !makeRoom(uint32_t(added.size()))) return false;
    for (int32_t i = start; i < start + removed; ++i) removeRecord(findElement(i));

    moveElements(start, removed, addedCount, order, length);
    Ork1Property* room =
        order == Order::kRising ? records + firstElement + start : records + count - addedCount;
    for (int32_t i = 0; i < addedCount; ++i)
        room[i].start(Ork1String::elementKey(start + i), 0, added[i].plain());
    nameBits |= Ork1String::kElementBit;
    if (!index && count > kIndexedFrom) {
        indexLastRecord();
    } else if (index && !index->reindex(records, count)) {
        index = nullptr;
    }
    Ork1Machine& machine = *player().ork1;
    findProperty(machine.names.length)->setValue(Ork1Atom::smallInteger(int32_t(newLength)));
    machine.isOutOfTime(count / 8);
    return true;
}
