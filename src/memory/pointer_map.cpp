#include "memory/pointer_map.h"

#include <algorithm>
#include <bit>

namespace {

size_t home(const void* key, size_t slotCount) {
    return (reinterpret_cast<uintptr_t>(key) * 0x9E3779B97F4A7C15u >> 32) & (slotCount - 1);
}

}  // namespace

PointerMap::~PointerMap() {
    delete[] entries;
}

void PointerMap::init(size_t capacity) {
    size_t wanted = std::bit_ceil(std::max<size_t>(8, capacity + capacity / 2));
    if (wanted > slotCount) resize(wanted);
}

void PointerMap::put(const void* key, void* value) {
    if (used >= slotCount - slotCount / 4) resize(std::max<size_t>(8, slotCount * 2));
    Entry& e = entries[find(key)];
    if (!e.key) ++used;
    e = {key, value};
}

void* PointerMap::get(const void* key) const {
    return used ? entries[find(key)].value : nullptr;
}

void PointerMap::remove(const void* key) {
    if (!used) return;
    size_t slot = find(key);
    if (entries[slot].key) removeAt(slot);
}

size_t PointerMap::find(const void* key) const {
    size_t slot = home(key, slotCount);
    while (entries[slot].key && entries[slot].key != key) slot = (slot + 1) & (slotCount - 1);
    return slot;
}

// Moves later entries of the same run up, so that no search ends at the gap.
void PointerMap::removeAt(size_t slot) {
    size_t mask = slotCount - 1, gap = slot;
    for (size_t i = (slot + 1) & mask; entries[i].key; i = (i + 1) & mask) {
        size_t wish = home(entries[i].key, slotCount);
        if (((i - wish) & mask) >= ((i - gap) & mask)) {
            entries[gap] = entries[i];
            gap = i;
        }
    }
    entries[gap] = {};
    --used;
}

void PointerMap::resize(size_t slots) {
    Entry* old = entries;
    size_t oldCount = slotCount;
    entries = new Entry[slots]{};
    slotCount = slots;
    for (size_t i = 0; i < oldCount; ++i) {
        if (old[i].key) entries[find(old[i].key)] = old[i];
    }
    delete[] old;
}
