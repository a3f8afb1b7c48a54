/*
 * Keeps one string for each text in a hash table with linear probing, so that equal names are the
 * same object. A lookup probes from the hashed slot to an equal text or the first empty slot, and
 * a text not found is entered. After marking, the collector has dead entries dropped and the
 * others placed again. A separate list finds names of integers without hashing.
 */
#include "vm1/object/intern_table.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "player/core/player.h"

// Must be a power of two, since the mask is the slot count less one; doubling keeps it so.
static constexpr uint32_t kFirstSlots = 4096;

Ork1InternTable::Ork1InternTable(Player& player) : GCObserver(player.gc), player_(player) {
    resize(kFirstSlots);
}

Ork1InternTable::~Ork1InternTable() = default;

uint32_t Ork1InternTable::hashOf(const char16_t* units, uint32_t length) {
    uint32_t hash = 2166136261u;
    for (uint32_t i = 0; i < length; ++i) hash = (hash ^ units[i]) * 16777619u;
    // The slot is chosen by the low bits alone, so the high ones are mixed into them.
    return hash ^ hash >> 15;
}

// The slot that holds the text, or the empty one where it belongs.
Ork1InternTable::Slot* Ork1InternTable::find(const char16_t* units, uint32_t length, uint32_t hash) {
    // The search ends because enter() keeps about a quarter of the slots empty.
    for (uint32_t i = hash & mask_;; i = (i + 1) & mask_) {
        Slot& slot = slots_[i];
        if (!slot.word) return &slot;
        if (slot.hash != hash) continue;
        auto* string = fromWord<Ork1String>(slot.word);
        if (string->length() == length && !std::memcmp(string->chars(), units, length * sizeof *units)) {
            return &slot;
        }
    }
}

Ork1String* Ork1InternTable::intern(const char16_t* units, uint32_t length, bool legacy) {
    const uint32_t hash = hashOf(units, length);
    if (const Slot* slot = find(units, length, hash); slot->word) return fromWord<Ork1String>(slot->word);

    // The encoding flag matters for a new string alone; a name already there is returned whatever
    // its own encoding.
    Ork1String* string = Ork1String::copyOf(player_.gc, units, length, legacy);
    if (string) enter(string, hash);
    return string;
}

// Without an earlier name the string itself is entered, not a copy. Callers must go on with the
// result, which may be another string.
Ork1String* Ork1InternTable::intern(Ork1String* string) {
    const char16_t* units = string->chars();
    const uint32_t hash = hashOf(units, string->length());
    if (const Slot* slot = find(units, string->length(), hash); slot->word) {
        return fromWord<Ork1String>(slot->word);
    }
    enter(string, hash);
    return string;
}

void Ork1InternTable::enter(Ork1String* string, uint32_t hash) {
    // Growing comes first, as it moves the slots. With 4096 slots, the 3073rd name doubles the
    // table.
    if (count_ + 1 > mask_ - mask_ / 4) resize((mask_ + 1) * 2);
    string->becomeInterned();
    *freeSlot(hash) = {toWord(string), hash};
    ++count_;
}

// Compares no texts, so it is just for strings known to be absent.
Ork1InternTable::Slot* Ork1InternTable::freeSlot(uint32_t hash) {
    uint32_t i = hash & mask_;
    while (slots_[i].word) i = (i + 1) & mask_;
    return &slots_[i];
}

void Ork1InternTable::resize(uint32_t slotCount) {
    auto old = std::exchange(slots_, std::make_unique<Slot[]>(slotCount));
    // The old size must be taken before the mask is replaced; the first call has no old slots.
    const uint32_t oldCount = old ? mask_ + 1 : 0;
    mask_ = slotCount - 1;
    for (uint32_t i = 0; i < oldCount; ++i) {
        if (old[i].word) *freeSlot(old[i].hash) = old[i];
    }
}

// The list follows loops that count up, and not the odd large index.
void Ork1InternTable::keepNameOfIndex(uint32_t index, Ork1String* name) {
    constexpr size_t kFirstCount = 100, kMaxCount = 1000000;
    if (index >= indexNames_.size()) {
        // A list of 100 grows to 200 for index 150, but index 500 is not kept.
        const size_t count = std::max(kFirstCount, std::min(indexNames_.size() * 2, kMaxCount));
        if (index >= count) return;
        indexNames_.resize(count);
    }
    indexNames_[index] = toWord(name);
}

// Entered anew when some are gone: a removed entry would cut the way to those behind it.
void Ork1InternTable::presweep() {
    for (uint32_t& word : indexNames_) {
        if (word && !GC::isMarked(fromWord(word))) word = 0;
    }
    const uint32_t before = count_;
    for (uint32_t i = 0; i <= mask_; ++i) {
        if (slots_[i].word && !GC::isMarked(fromWord(slots_[i].word))) {
            slots_[i].word = 0;
            --count_;
        }
    }
    // If nothing was removed, the probe ways are whole and the table can stay.
    if (count_ != before) resize(mask_ + 1);
}
