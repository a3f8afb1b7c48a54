#pragma once

#include <cstdint>

#include "memory/root_region.h"
#include "vm1/ork1_atom.h"

// The values that actions work on. Uncounted: being a root region, the stack keeps what it holds.
//
// Popping an empty stack gives undefined. Popped slots are cleared, so nothing lives on by accident. A push
// may move the slots: addresses into the stack are stale after it.
class Ork1ActionStack final : public GCRootRegion {
  public:
    explicit Ork1ActionStack(GC* gc) : GCRootRegion(gc, nullptr, 0), gc_(gc) {}
    ~Ork1ActionStack() override;

    uint32_t count() const { return count_; }
    bool isEmpty() const { return count_ == 0; }

    void push(Ork1Atom value) {
        if (count_ == capacity_ && !grow()) return;
        slots_[count_++] = value;
    }
    Ork1Atom pop() {
        if (!count_) return Ork1Atom::undefined();
        Ork1Atom value = slots_[--count_];
        slots_[count_] = Ork1Atom::undefined();
        return value;
    }
    Ork1Atom& top(uint32_t below = 0) { return slots_[count_ - 1 - below]; }  // `below` < count()
    void drop(uint32_t values) {
        for (values = values < count_ ? values : count_; values; --values) pop();
    }
    // For code that works on the slots themselves. It may use those up to limit(), and then tells how far it
    // got. What it leaves above the end is cleared later, by pushes and pops that come there.
    Ork1Atom* begin() { return slots_; }
    Ork1Atom* end() { return slots_ + count_; }
    Ork1Atom* limit() { return slots_ + capacity_; }
    void setEnd(const Ork1Atom* end) { count_ = uint32_t(end - slots_); }

    void truncate(uint32_t count) { drop(count_ > count ? count_ - count : 0); }
    void clear() { drop(count_); }

  private:
    bool grow();  // false: no memory; the script is aborted

    GC* const gc_;
    Ork1Atom* slots_ = nullptr;
    uint32_t count_ = 0, capacity_ = 0;
};
