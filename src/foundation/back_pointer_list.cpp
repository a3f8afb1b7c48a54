/*
 * Keeps each object once with the address of its pointer, and writes null there before letting go,
 * so that address must stay valid until the object is removed or the list cleared.
 */
#include "foundation/back_pointer_list.h"

#include <algorithm>

void BackPointerList::addUnique(void* object, void** slot) {
    auto same = [object](const Entry& entry) { return entry.object == object; };
    // An object already listed keeps its first slot; the new one is not stored and will not be set
    // to null.
    if (std::none_of(entries_.begin(), entries_.end(), same)) entries_.push_back({object, slot});
}

void BackPointerList::remove(void* object) {
    auto same = [object](const Entry& entry) { return entry.object == object; };
    auto entry = std::find_if(entries_.begin(), entries_.end(), same);
    if (entry == entries_.end()) return;
    *entry->slot = nullptr;
    entries_.erase(entry);
}

void BackPointerList::clear() {
    for (const Entry& entry : entries_) *entry.slot = nullptr;
    entries_.clear();
}
