#pragma once

#include <cstdint>
#include <vector>

// A growable array of addresses that tolerates every index.
template <class T>
class PtrArray {
  public:
    int32_t count() const { return int32_t(entries_.size()); }
    T* at(int32_t i) const { return has(i) ? entries_[i] : nullptr; }

    // Returns the entry it replaces; nothing happens outside the array.
    T* set(int32_t i, T* entry) {
        if (!has(i)) return nullptr;
        T* old = entries_[i];
        entries_[i] = entry;
        return old;
    }

    int32_t append(T* entry) {  // returns its index
        entries_.push_back(entry);
        return count() - 1;
    }

    int32_t indexOf(const T* entry) const {  // the last equal one, or -1
        int32_t i = count() - 1;
        while (i >= 0 && entries_[i] != entry) i--;
        return i;
    }

    void removeAt(int32_t i) {
        if (has(i)) entries_.erase(entries_.begin() + i);
    }

    void clear() { entries_.clear(); }

  private:
    bool has(int32_t i) const { return i >= 0 && i < count(); }

    std::vector<T*> entries_;
};
