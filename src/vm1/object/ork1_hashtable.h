/*
 * Keeps its entries in one collected block of slots and searches it in a line from a place given
 * by the name. Finding, adding and removing all go through probe(), which relies on two rules: the
 * capacity is a power of two, and some slot is always empty, or its loop would not end. put()
 * keeps both by growing in time.
 */
#pragma once

#include <cstdint>
#include <type_traits>

#include "memory/member.h"
#include "vm1/object/ork1_string.h"

// A collected table from names to collected objects. It keeps names and values alive.
//
// Names compare by identity, or by their lower-case forms when case does not count. An entry keeps its place
// until the table grows, so values may be changed while walking, but nothing added.
template <class T>
class Ork1Hashtable final : public GCFinalizable {
  public:
    ~Ork1Hashtable() override {
        forEach([](Ork1String*, T* value) { release(value); });
        GC::free(slots_);
    }

    uint32_t count() const { return count_; }

    T* find(Ork1String* name, bool caseSensitive) const {
        Slot* slot = probe(name, caseSensitive);
        return slot && slot->name ? slot->value : nullptr;
    }

    bool put(Ork1String* name, T* value, bool caseSensitive) {  // false: no memory
        // At most three quarters full: of 16 slots 12 may be taken, and the next put() doubles
        // them first, even if it only replaces a value. An empty table gets its first block here.
        if ((count_ + 1) * 4 > capacity_ * 3 && !grow()) return false;
        Slot* slot = probe(name, caseSensitive);
        // When case does not count, an entry found under another spelling keeps its old name and
        // gets only the new value.
        if (!slot->name) {
            GC::writeBarrier(GC::of(this), slots_, &slot->name, name);
            ++count_;
        }
        if constexpr (std::is_base_of_v<GCRefCounted, T>) {
            GC::writeBarrierRC(GC::of(this), slots_, &slot->value, value);
        } else {
            GC::writeBarrier(GC::of(this), slots_, &slot->value, value);
        }
        return true;
    }

    void remove(Ork1String* name, bool caseSensitive) {
        Slot* slot = probe(name, caseSensitive);
        if (!slot || !slot->name) return;
        release(slot->value);
        *slot = Slot();
        --count_;
        // What stands behind a gap would not be found any more.
        for (uint32_t i = index(slot);;) {
            // Each follower is lifted out and placed anew. If two names both start at slot 5, the
            // second stands at 6; once the first is gone, it moves to 5. The first empty slot ends
            // the run.
            i = (i + 1) & (capacity_ - 1);
            if (!slots_[i].name) return;
            Slot moved = slots_[i];
            slots_[i] = Slot();
            *probe(moved.name, true) = moved;
        }
    }

    template <class Visit>
    void forEach(Visit&& visit) const {
        for (uint32_t i = 0; i < capacity_; ++i) {
            if (slots_[i].name) visit(slots_[i].name, slots_[i].value);
        }
    }

  private:
    struct Slot {
        Ork1String* name = nullptr;
        T* value = nullptr;
    };

    static void release(T* value) {  // a counted reference
        if constexpr (std::is_base_of_v<GCRefCounted, T>) value->decrementRef();
    }
    uint32_t index(const Slot* slot) const { return static_cast<uint32_t>(slot - slots_); }

    Slot* probe(Ork1String* name, bool caseSensitive) const {
        if (!capacity_) return nullptr;
        Ork1String* lower = name->lowerName();
        // The start comes from the address of the lower-case form, in both modes, so spellings of
        // one name share a run. Address 0x1238 gives 0x247, which in 16 slots is slot 7.
        for (uint32_t i = toWord(lower) >> 3;; ++i) {
            Slot* slot = &slots_[i & (capacity_ - 1)];
            if (!slot->name || slot->name == name) return slot;
            if (!caseSensitive && slot->name->lowerName() == lower) return slot;
        }
    }

    bool grow() {
        const uint32_t newCapacity = capacity_ ? capacity_ * 2 : 16;
        auto* slots = static_cast<Slot*>(GC::of(this)->calloc(newCapacity, sizeof(Slot), GC::kRecord));
        // Nothing has been changed yet, so the old table stays usable.
        if (!slots) return false;
        Slot* old = slots_;
        const uint32_t oldCapacity = capacity_;
        GC::writeBarrier(GC::of(this), this, &slots_, slots);
        // Must be set before the loop: probe() looks into the new block with the new mask.
        capacity_ = newCapacity;
        for (uint32_t i = 0; i < oldCapacity; ++i) {
            if (!old[i].name) continue;
            Slot* slot = probe(old[i].name, true);
            GC::writeBarrier(GC::of(this), slots_, &slot->name, old[i].name);
            // The reference only moves, so even counted values take the barrier that does not
            // count.
            GC::writeBarrier(GC::of(this), slots_, &slot->value, old[i].value);
        }
        GC::free(old);
        return true;
    }

    Slot* slots_ = nullptr;  // collected
    uint32_t capacity_ = 0, count_ = 0;
};
