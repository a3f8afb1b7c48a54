#pragma once

#include <cstddef>
#include <cstdint>

// A map from address to address. Keys are not null; an absent key answers null.
class PointerMap {
  public:
    PointerMap() = default;
    ~PointerMap();
    PointerMap(const PointerMap&) = delete;
    PointerMap& operator=(const PointerMap&) = delete;

    void put(const void* key, void* value);
    void* get(const void* key) const;
    void remove(const void* key);
    size_t size() const { return used_; }

    // Calls visit(key, value) for each entry; the entry goes when it answers false.
    template <class Visit>
    void filter(Visit visit) {
        for (size_t i = 0; i < slotCount_; ++i) {
            // After a removal another entry may have moved up into this slot.
            while (entries_[i].key && !visit(entries_[i].key, entries_[i].value)) removeAt(i);
        }
    }

  private:
    struct Entry {
        const void* key;
        void* value;
    };
    size_t find(const void* key) const;  // its slot, or the free slot where it belongs
    void removeAt(size_t slot);
    void resize(size_t slots);

    Entry* entries_ = nullptr;
    size_t slotCount_ = 0;  // a power of two, never full
    size_t used_ = 0;
};
