#pragma once

#include <span>

#include "vm2/core/core.h"

namespace ork2 {

// A row of atoms or values that the collector sees and a script error may jump over: on the stack when it is
// short.
template <class T>
class Scratch {
  public:
    Scratch(OrkCore& core, size_t count)
        : items_(count <= kLocalCount ? local_ : static_cast<T*>(core.allocRecord(count * sizeof(T))),
                 count) {}
    Scratch(const Scratch&) = delete;
    Scratch& operator=(const Scratch&) = delete;

    T* data() { return items_.data(); }
    std::span<T> items() { return items_; }

    // The collector may have looked into a long row already.
    void set(size_t index, T item) {
        items_[index] = item;
        if (GC::marking() && data() != local_) GC::markStoredInto(&items_[index], fromWord(item.word()));
    }

  private:
    static constexpr size_t kLocalCount = 16;

    T local_[kLocalCount];
    std::span<T> items_;
};

}  // namespace ork2
