/*
 * Interns strings in an open-addressed table with linear probing, and namespaces in a map. Callers
 * hash a text once, try find with it, and insert only when that gave null, since insert does not
 * look for duplicates. Pruning relies on finished marks and drops what is unmarked.
 */
#include "vm2/core/intern_tables.h"

#include <cstring>

#include "vm2/core/names.h"
#include "vm2/core/string.h"

namespace ork2 {
namespace {

// Must be a power of two, because places are found by masking with the size less one.
constexpr size_t kStartCapacity = 4096;

}  // namespace

StringTable::StringTable() : entries_(kStartCapacity) {}

StringTable::~StringTable() {
    for (const Entry& entry : entries_) {
        if (entry.string) fromWord<String>(entry.string)->decrementRef();
    }
}

uint32_t StringTable::hash(std::u16string_view text) {
    constexpr size_t kUnitsAtOnce = sizeof(uint64_t) / sizeof(char16_t);
    // Starting from the length keeps apart texts whose last units differ only by leading zeros,
    // which `rest` would lose.
    uint64_t h = text.size();
    auto mix = [&](uint64_t units) {
        h = (h ^ units) * 0x9E3779B97F4A7C15;
        h ^= h >> 32;
    };
    for (; text.size() >= kUnitsAtOnce; text.remove_prefix(kUnitsAtOnce)) {
        uint64_t units;
        std::memcpy(&units, text.data(), sizeof units);
        mix(units);
    }
    uint64_t rest = 0;
    for (char16_t unit : text) rest = rest << 16 | unit;
    mix(rest);
    return uint32_t(h);
}

String* StringTable::find(std::u16string_view text, uint32_t hash) const {
    // Ends at the first empty entry, and there is one, as the table is at most half full.
    for (size_t i = hash;; ++i) {
        const Entry& entry = entries_[i & (entries_.size() - 1)];
        String* s = fromWord<String>(entry.string);
        if (!s || (entry.hash == hash && s->view() == text)) return s;
    }
}

void StringTable::insert(String* s, uint32_t hash) {
    // The 2049th string makes 4098 > 4096, so the table doubles to 8192 before it is placed.
    if (++count_ * size_t{2} > entries_.size()) rebuild(entries_.size() * 2);
    s->incrementRef();
    s->markInterned();
    place({hash, toWord(s)});
}

void StringTable::place(Entry entry) {
    size_t i = entry.hash;
    while (entries_[i &= entries_.size() - 1].string) ++i;
    entries_[i] = entry;
}

void StringTable::rebuild(size_t capacity) {
    std::vector<Entry> old(capacity);
    old.swap(entries_);
    for (const Entry& entry : old) {
        // The stored hash serves again, so no text is read.
        if (entry.string) place(entry);
    }
}

void StringTable::prune() {
    const uint32_t before = count_;
    for (Entry& entry : entries_) {
        if (!entry.string || GC::isMarked(fromWord(entry.string))) continue;
        entry.string = 0;
        --count_;
    }
    if (count_ != before) rebuild(entries_.size());  // the holes would end searches too early
}

NamespaceTable::~NamespaceTable() {
    for (const auto& [key, ns] : entries_) ns->decrementRef();
}

Namespace* NamespaceTable::intern(Namespace* ns) {
    // The kind goes into the low bits of the URI's address, which alignment leaves zero. Equal
    // URIs must be the same String to meet here.
    const auto [entry, added] = entries_.try_emplace(toWord(ns->uri()) | uint32_t(ns->kind()), ns);
    if (added) ns->incrementRef();
    return entry->second;
}

void NamespaceTable::prune() {
    std::erase_if(entries_, [](const auto& entry) { return !GC::isMarked(entry.second); });
}

}  // namespace ork2
