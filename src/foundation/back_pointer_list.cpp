#include "foundation/back_pointer_list.h"

#include <algorithm>

void BackPointerList::addUnique(void* object, void** slot) {
    auto same = [object](const Entry& entry) { return entry.object == object; };
    if (std::none_of(entries.begin(), entries.end(), same)) entries.push_back({object, slot});
}

void BackPointerList::remove(void* object) {
    auto same = [object](const Entry& entry) { return entry.object == object; };
    auto entry = std::find_if(entries.begin(), entries.end(), same);
    if (entry == entries.end()) return;
    *entry->slot = nullptr;
    entries.erase(entry);
}

void BackPointerList::clear() {
    for (const Entry& entry : entries) *entry.slot = nullptr;
    entries.clear();
}
