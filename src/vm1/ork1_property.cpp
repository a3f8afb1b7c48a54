/*
 * Packs a member's name and attributes into one word, and keeps a hash index from names to record
 * numbers. The index holds numbers only, so its calls take the record array and read the names
 * there. A slot must therefore leave the index before its record is cleared. insert() lets
 * rebuild() make room when slots run short, then probes for a place.
 */
#include "vm1/ork1_property.h"

#include <bit>

#include "vm1/ork1_string.h"

// --- One member

void Ork1Property::setName(Ork1String* name) {
    nameWord = toWord(name);
    if (GC::marking()) GC::markStoredInto(&nameWord, name);
}

void Ork1Property::setAttributes(uint16_t bits) {
    // Only attributes above 3 need a box: 2 stays in the word, while 6 puts its 4 into the box.
    // Without memory for one the old attributes stay.
    if ((bits & ~3) && !(nameWord & kBoxed)) {
        Box* made = gcNew<Box>(GC::of(GC::findContainer(this)), 0);
        if (!made) return;
        made->name = name();
        nameWord = toWord(made) | kBoxed;
        if (GC::marking()) GC::markStoredInto(&nameWord, made);
    }
    nameWord = (nameWord & ~3u) | (bits & 3);
    if (nameWord & kBoxed) box()->attributes = bits & ~3;
}

void Ork1Property::setValue(Ork1Atom newValue) {
    const Ork1Atom old = value;
    if (old.tag() == Ork1Atom::kNamedValue) {
        payload<Ork1NamedValue>(old.word())->value = newValue.plain();
    } else {
        value = newValue.plain();
    }
}

void Ork1Property::moveTo(Ork1Property* to) {
    to->value = value.get();
    to->watch = watch;
    to->nameWord = nameWord;
    if (GC::marking()) GC::markStoredInto(&to->nameWord, fromWord(nameWord & ~7u));
    // The box now belongs to the target, so clear() must not free it.
    nameWord = 0;
    clear();
}

void Ork1Property::clear() {
    value = Ork1Atom::undefined();
    if (nameWord & kBoxed) GC::free(box());
    nameWord = 0;
    watch = 0;
}

// --- The index

Ork1PropertyTable::Ork1PropertyTable(uint32_t capacity) {
    rebuild(nullptr, 0, std::bit_ceil(capacity < 2 ? 2 : capacity));
}

Ork1PropertyTable::~Ork1PropertyTable() {
    GC::free(slots_);
}

uint32_t* Ork1PropertyTable::probe(const Ork1Property* records, Ork1String* name, bool caseSensitive) {
    Ork1String* lower = name->lowerName();
    uint32_t* gap = nullptr;
    uint32_t step = 7;
    // Names lie in rows, so their addresses alone would crowd some slots.
    const uint32_t mixed = (toWord(lower) >> 3) * 2654435761u;
    for (uint32_t i = mixed ^ mixed >> 16;; i += step++) {
        uint32_t* slot = &slots_[i & (slotCount_ - 1)];
        if (*slot == kEmpty) return gap ? gap : slot;
        if (*slot == kDeleted) {
            // Remembered, not returned at once: the name may still stand further along the path.
            if (!gap) gap = slot;
            continue;
        }
        Ork1String* found = records[*slot].name();
        if (found == name || (!caseSensitive && found->lowerName() == lower)) return slot;
    }
}

// Growing steps reach every slot of a table whose size is a power of two, so a free one is always found.
bool Ork1PropertyTable::insert(const Ork1Property* records, uint32_t recordNumber) {
    if ((used_ + 1) * 5 >= slotCount_ * 3) {
        // With 8 slots, 4 of them used, a fifth entry forces a rebuild: if 2 of the 4 are deleted,
        // 15 < 16 keeps the size; if 1 is, 20 >= 16 doubles it.
        const bool full = (used_ - deleted_ + 1) * 5 >= slotCount_ * 2;
        // Only records below the new one are entered again, so it must be the last.
        if (!rebuild(records, recordNumber, full ? slotCount_ * 2 : slotCount_)) return false;
    }
    uint32_t* slot = probe(records, records[recordNumber].name(), true);
    if (*slot == kEmpty) ++used_;
    if (*slot == kDeleted) --deleted_;
    *slot = recordNumber;
    return true;
}

// Marking the slot empty would end searches for names placed beyond it.
void Ork1PropertyTable::remove(uint32_t* slot) {
    *slot = kDeleted;
    ++deleted_;
}

bool Ork1PropertyTable::rebuild(const Ork1Property* records, uint32_t count, uint32_t slotCount) {
    auto* slots = static_cast<uint32_t*>(GC::of(this)->calloc(slotCount, sizeof(uint32_t), 0));
    if (!slots) return false;
    // Zero would mean record 0.
    for (uint32_t i = 0; i < slotCount; ++i) slots[i] = kEmpty;
    GC::free(slots_);
    GC::writeBarrier(GC::of(this), this, &slots_, slots);
    slotCount_ = slotCount;
    used_ = deleted_ = 0;
    for (uint32_t i = 0; i < count; ++i) {
        if (records[i].isEmpty()) continue;
        *probe(records, records[i].name(), true) = i;
        ++used_;
    }
    return true;
}
