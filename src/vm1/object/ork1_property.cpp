/*
 * Keeps a hash index from member keys to record numbers, open-addressed over a power-of-two array
 * of slots. Slots hold numbers only and probe() reads the keys from the records, so the index must
 * follow every change of a record's key or place. used_ counts deleted slots too, and insert()
 * rebuilds before empty ones run out, because probe() stops only at a match or an empty slot.
 */
#include "vm1/object/ork1_property.h"

#include <bit>

#include "vm1/ork1_machine.h"

Ork1String* Ork1Property::elementName() const {
    return GC::of(GC::findContainer(this))->player->ork1->indexName(elementIndex()).text();
}

// --- The index

Ork1PropertyTable::Ork1PropertyTable(uint32_t capacity) {
    rebuild(nullptr, 0, std::bit_ceil(capacity < 2 ? 2 : capacity));
}

Ork1PropertyTable::~Ork1PropertyTable() {
    GC::free(slots_);
}

// Elements begin their search at their index, so that a loop over an array walks along the table. The step
// comes from all bits of the key and leads out of such a row; being odd, it reaches every slot.
uint32_t* Ork1PropertyTable::probe(const Ork1Property* records, uint32_t key, bool caseSensitive) {
    const bool isElement = key & 1;
    Ork1String* lower = isElement ? nullptr : fromWord<Ork1String>(key)->lowerName();
    // The hash comes from the lower-case name, so spellings that differ only in case share one
    // path and a lookup that ignores case can meet them.
    const uint32_t mixed = (isElement ? key : toWord(lower) >> 3) * 2654435761u;
    const uint32_t step = std::rotr(mixed, 12) | 1;
    uint32_t* gap = nullptr;
    for (uint32_t i = isElement ? key >> 1 : mixed ^ mixed >> 16;; i += step) {
        uint32_t* slot = &slots_[i & (slotCount_ - 1)];
        if (*slot == kEmpty) return gap ? gap : slot;
        if (*slot == kDeleted) {
            if (!gap) gap = slot;
            continue;
        }
        const Ork1Property& found = records[*slot];
        if (found.key() == key) return slot;
        if (!caseSensitive && lower && !found.isElement() && found.name()->lowerName() == lower) return slot;
    }
}

bool Ork1PropertyTable::insert(const Ork1Property* records, uint32_t recordNumber) {
    // With 16 slots, 9 used ones lead here (50 >= 48). If 3 of those are deleted the table doubles
    // (35 >= 32); with 4 (30 < 32) it keeps its size and only sheds them. The rebuild takes the
    // records before recordNumber, so the new one must be the last.
    if ((used_ + 1) * 5 >= slotCount_ * 3) {
        const bool full = (used_ - deleted_ + 1) * 5 >= slotCount_ * 2;
        if (!rebuild(records, recordNumber, full ? slotCount_ * 2 : slotCount_)) return false;
    }
    uint32_t* slot = probe(records, records[recordNumber].key(), true);
    if (*slot == kEmpty) ++used_;
    if (*slot == kDeleted) --deleted_;
    *slot = recordNumber;
    return true;
}

void Ork1PropertyTable::remove(uint32_t* slot) {
    *slot = kDeleted;
    // used_ stays as it is: the slot still lengthens searches, and marking it empty would cut off
    // keys placed beyond it.
    ++deleted_;
}

void Ork1PropertyTable::clear() {
    std::fill_n(slots_, slotCount_, kEmpty);
    used_ = deleted_ = 0;
}

bool Ork1PropertyTable::rebuild(const Ork1Property* records, uint32_t count, uint32_t slotCount) {
    if (slotCount != slotCount_) {
        auto* slots = static_cast<uint32_t*>(GC::of(this)->calloc(slotCount, sizeof(uint32_t), 0));
        if (!slots) return false;
        GC::free(slots_);
        GC::writeBarrier(GC::of(this), this, &slots_, slots);
        slotCount_ = slotCount;
    }
    // Fresh slots are zero, which is a valid record number, so they must be emptied before the
    // first probe.
    clear();
    for (uint32_t i = 0; i < count; ++i) {
        if (records[i].isEmpty()) continue;
        // Keys differ, so a free first slot is the record's own.
        uint32_t* slot =
            records[i].isElement() ? &slots_[records[i].elementIndex() & (slotCount_ - 1)] : nullptr;
        *(slot && *slot == kEmpty ? slot : probe(records, records[i].key(), true)) = i;
        ++used_;
    }
    return true;
}

bool Ork1PropertyTable::reindex(const Ork1Property* records, uint32_t count) {
    // For 9 records this is 32 (20 rounded up), and a table of 32 to 128 slots is kept.
    const uint32_t needed = std::bit_ceil(2 * count + 2);
    return rebuild(records, count, slotCount_ >= needed && slotCount_ <= 4 * needed ? slotCount_ : needed);
}
