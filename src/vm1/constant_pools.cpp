/*
 * A hash table with open addressing that maps the place of an action to its constant pool. add
 * grows the table before it gets too full, which is what lets the search in slotFor end.
 */
#include "vm1/constant_pools.h"

Ork1ConstantPools::Slot* Ork1ConstantPools::slotFor(uint32_t place) const {
    constexpr uint32_t kSpread = 2654435761u;
    // Tries one slot after another until it meets the place or an empty slot. The mask needs a
    // capacity that is a power of two, and at least one slot must be free.
    for (uint32_t i = place * kSpread >> 16;; ++i) {
        Slot* slot = &slots_[i & (capacity_ - 1)];
        if (!slot->pool || slot->place == place) return slot;
    }
}

Ork1ConstantPool* Ork1ConstantPools::find(uint32_t place) const {
    return capacity_ ? slotFor(place)->pool : nullptr;
}

void Ork1ConstantPools::add(uint32_t place, Ork1ConstantPool* pool) {
    // At most three quarters are filled: with 8 slots, the seventh pool doubles the table. An
    // empty table gets its first 8 slots here.
    if ((count_ + 1) * 4 > capacity_ * 3) {
        const uint32_t oldCapacity = capacity_, newCapacity = capacity_ ? capacity_ * 2 : 8;
        auto* slots = static_cast<Slot*>(GC::of(this)->calloc(newCapacity, sizeof(Slot), GC::record));
        // Without memory the pool is not stored and the old table stays valid.
        if (!slots) return;
        Slot* old = slots_;
        GC::writeBarrier(GC::of(this), this, &slots_, slots);
        // slotFor uses both slots_ and capacity_, so both must be the new ones before the old
        // entries are put in again.
        capacity_ = newCapacity;
        for (uint32_t i = 0; i < oldCapacity; ++i) {
            if (!old[i].pool) continue;
            Slot* slot = slotFor(old[i].place);
            slot->place = old[i].place;
            GC::writeBarrier(GC::of(this), slots_, &slot->pool, old[i].pool);
        }
        GC::free(old);
    }
    Slot* slot = slotFor(place);
    // A slot counts as empty by its null pool, so `pool` must not be null.
    slot->place = place;
    GC::writeBarrier(GC::of(this), slots_, &slot->pool, pool);
    ++count_;
}
