/*
 * Keeps one string object for each text, in an open hash table with linear probing whose slots
 * hold the strings as 32-bit words. The table does not keep its strings alive: presweep() drops
 * those that were not marked. Slot pointers are short-lived, since a collection or a resize moves
 * entries, so both must be followed by a new find().
 */
#include "vm1/intern_table.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "player/core/player.h"

static constexpr uint32_t kFirstSlots = 4096;

Ork1InternTable::Ork1InternTable(Player& player) : GCObserver(player.gc), player_(player) {
    resize(kFirstSlots);
}

Ork1InternTable::~Ork1InternTable() = default;

// FNV-1a over whole 16-bit units. The last step folds high bits into the low ones, because find()
// uses only those that the mask lets through.
uint32_t Ork1InternTable::hashOf(const char16_t* units, uint32_t length) {
    uint32_t hash = 2166136261u;
    for (uint32_t i = 0; i < length; ++i) hash = (hash ^ units[i]) * 16777619u;
    return hash ^ hash >> 15;
}

// The slot that holds the text, or the empty one where it belongs.
uint32_t* Ork1InternTable::find(const char16_t* units, uint32_t length, uint32_t hash) {
    // Ends for an absent text only because enter() keeps about a quarter of the slots empty. The
    // mask wraps the index, so the slot count must be a power of two.
    for (uint32_t i = hash & mask_;; i = (i + 1) & mask_) {
        if (!slots_[i]) return &slots_[i];
        auto* string = fromWord<Ork1String>(slots_[i]);
        if (string->length() == length && !std::memcmp(string->chars(), units, length * sizeof *units)) {
            return &slots_[i];
        }
    }
}

Ork1String* Ork1InternTable::intern(const char16_t* units, uint32_t length, bool legacy) {
    const uint32_t hash = hashOf(units, length);
    if (uint32_t* slot = find(units, length, hash); *slot) return fromWord<Ork1String>(*slot);

    Ork1String* string = Ork1String::copyOf(player_.gc, units, length, legacy);
    // The allocation may have collected, and so have moved the entries.
    if (string) enter(find(units, length, hash), string);
    return string;
}

// The given string becomes the shared one if its text is new; otherwise an older one comes back,
// so callers must go on with the result.
Ork1String* Ork1InternTable::intern(Ork1String* string) {
    const char16_t* units = string->chars();
    const uint32_t hash = hashOf(units, string->length());
    uint32_t* slot = find(units, string->length(), hash);
    if (*slot) return fromWord<Ork1String>(*slot);
    enter(slot, string);
    return string;
}

void Ork1InternTable::enter(uint32_t* slot, Ork1String* string) {
    // With 4096 slots the limit is 4095 - 1023 = 3072, so the 3073rd entry doubles the table. That
    // frees the array that the slot points into, hence the second search.
    if (count_ + 1 > mask_ - mask_ / 4) {
        resize((mask_ + 1) * 2);
        slot = find(string->chars(), string->length(), hashOf(string->chars(), string->length()));
    }
    *slot = toWord(string);
    ++count_;
}

void Ork1InternTable::resize(uint32_t slotCount) {
    // In the constructor's call there is no old array, and mask_ is not read.
    auto old = std::exchange(slots_, std::make_unique<uint32_t[]>(slotCount));
    const uint32_t oldCount = old ? mask_ + 1 : 0;
    mask_ = slotCount - 1;
    for (uint32_t i = 0; i < oldCount; ++i) {
        if (!old[i]) continue;
        auto* string = fromWord<Ork1String>(old[i]);
        *find(string->chars(), string->length(), hashOf(string->chars(), string->length())) = old[i];
    }
}

// Entered anew in place: a removed entry would cut the way to those behind it.
void Ork1InternTable::presweep() {
    for (uint32_t i = 0; i <= mask_; ++i) {
        if (slots_[i] && !GC::isMarked(fromWord(slots_[i]))) {
            slots_[i] = 0;
            // resize() moves entries without counting them, so the count must be right before it.
            --count_;
        }
    }
    resize(std::max(kFirstSlots, mask_ + 1));
}
