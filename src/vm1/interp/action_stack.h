#pragma once

#include <cstdint>
#include <utility>

#include "memory/root_region.h"
#include "vm1/object/ork1_atom.h"

// The values that actions work on. Uncounted: being a root region, the stack keeps what it holds.
//
// Popping an empty stack gives undefined. A push may move the slots: addresses into the stack are stale after
// it. While there is a Floor, what lies below it is not there.
class Ork1ActionStack final : public GCRootRegion {
  public:
    explicit Ork1ActionStack(GC* gc) : GCRootRegion(gc, nullptr, 0), gc_(gc) {}
    ~Ork1ActionStack() override;

    uint32_t count() const { return uint32_t(end_ - floor_); }
    bool isEmpty() const { return end_ == floor_; }

    void push(Ork1Atom value) {
        if (end_ == limit_ && !grow()) return;
        *end_++ = value;
    }
    Ork1Atom pop() {
        return isEmpty() ? Ork1Atom::undefined() : std::exchange(*--end_, Ork1Atom::undefined());
    }
    Ork1Atom& top(uint32_t below = 0) { return *(end_ - 1 - below); }  // `below` < count()
    void drop(uint32_t values) {
        for (; values && !isEmpty(); --values) pop();
    }
    // For code that works on the slots themselves. It may use those up to limit(), and then tells how far it
    // got. What it leaves above the end lives on until it is overwritten, or until clear().
    Ork1Atom* begin() { return floor_; }
    Ork1Atom* end() { return end_; }
    Ork1Atom* limit() { return limit_; }
    void setEnd(Ork1Atom* end) { end_ = end; }
    [[gnu::cold]] bool grow();  // when it is full. False: no memory; the script is aborted

    void truncate(uint32_t kept) {
        if (count() > kept) drop(count() - kept);
    }
    void clear();

    // On top of what is there. It takes with it what is still on it.
    class Floor {
      public:
        explicit Floor(Ork1ActionStack& stack) : stack_(stack), below_(stack.floor_ - stack.slots_) {
            stack.floor_ = stack.end_;
        }
        ~Floor() {
            stack_.truncate(0);
            stack_.floor_ = stack_.slots_ + below_;
        }

      private:
        Ork1ActionStack& stack_;
        const ptrdiff_t below_;
    };

  private:
    GC* const gc_;
    Ork1Atom *slots_ = nullptr, *floor_ = nullptr, *end_ = nullptr, *limit_ = nullptr;
};
