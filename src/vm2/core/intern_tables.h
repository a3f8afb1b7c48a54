// The one String for each text, and the one Namespace for each URI and kind, so that names compare by
// address.
//
// The tables lie outside the collector's sight and do not keep their entries alive. They do hold a count on
// each, so an entry dies only in a full collection, and prune is called before that sweeps.
#pragma once

#include <cstdint>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace ork2 {

class Namespace;
class String;

class StringTable {
  public:
    StringTable();
    ~StringTable();

    static uint32_t hash(std::u16string_view text);
    String* find(std::u16string_view text, uint32_t hash) const;  // or null
    void insert(String* s, uint32_t hash);                        // of a text that is absent
    void prune();
    uint32_t size() const { return count_; }

  private:
    struct Entry {
        uint32_t hash, string;  // 0 when empty
    };

    void place(Entry entry);
    void rebuild(size_t capacity);

    std::vector<Entry> entries_;  // a power of two, at most half full
    uint32_t count_ = 0;
};

class NamespaceTable {
  public:
    ~NamespaceTable();

    Namespace* intern(Namespace* ns);
    void prune();

  private:
    std::unordered_map<uint32_t, Namespace*> entries_;  // by the address of the URI, and the kind
};

}  // namespace ork2
