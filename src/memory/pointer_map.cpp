/*
 * Hashes addresses into one array and probes slot by slot from a key's home. Searches end at an
 * empty slot, so put grows the array in time and removal closes its gaps.
 */
#include "memory/pointer_map.h"

#include <algorithm>
#include <bit>

namespace {

size_t home(const void* key, size_t slotCount) {
    // Aligned addresses end in zero bits, and so do their products; higher bits are used instead.
    return (reinterpret_cast<uintptr_t>(key) * 0x9E3779B97F4A7C15u >> 32) & (slotCount - 1);
}

}  // namespace

PointerMap::~PointerMap() {
    delete[] entries_;
}

void PointerMap::put(const void* key, void* value) {
    // With 8 slots, the put that finds 6 used doubles them first.
    if (used_ >= slotCount_ - slotCount_ / 4) resize(std::max<size_t>(8, slotCount_ * 2));
    Entry& e = entries_[find(key)];
    if (!e.key) ++used_;
    e = {key, value};
}

void* PointerMap::get(const void* key) const {
    return used_ ? entries_[find(key)].value : nullptr;
}

void PointerMap::remove(const void* key) {
    if (!used_) return;
    size_t slot = find(key);
    if (entries_[slot].key) removeAt(slot);
}

size_t PointerMap::find(const void* key) const {
    size_t slot = home(key, slotCount_);
    while (entries_[slot].key && entries_[slot].key != key) slot = (slot + 1) & (slotCount_ - 1);
    return slot;
}

// Moves later entries of the same run up, so that no search ends at the gap.
void PointerMap::removeAt(size_t slot) {
    size_t mask = slotCount_ - 1, gap = slot;
    for (size_t i = (slot + 1) & mask; entries_[i].key; i = (i + 1) & mask) {
        size_t wish = home(entries_[i].key, slotCount_);
        // An entry may not move before its home. With 8 slots, gap 6 and i 0, home 7 stays (1 < 2)
        // and home 6 moves.
        if (((i - wish) & mask) >= ((i - gap) & mask)) {
            entries_[gap] = entries_[i];
            gap = i;
        }
    }
    entries_[gap] = {};
    --used_;
}

void PointerMap::resize(size_t slots) {
    Entry* old = entries_;
    size_t oldCount = slotCount_;
    entries_ = new Entry[slots]{};
    slotCount_ = slots;
    for (size_t i = 0; i < oldCount; ++i) {
        if (old[i].key) entries_[find(old[i].key)] = old[i];
    }
    delete[] old;
}
