/*
 * Growth and teardown of the action stack, whose slots move to a block twice as large when they
 * are full.
 */
#include "vm1/action_stack.h"

#include <algorithm>
#include <new>

#include "player/core/player.h"

Ork1ActionStack::~Ork1ActionStack() {
    clear();
    delete[] slots_;
}

bool Ork1ActionStack::grow() {
    constexpr uint32_t kFirst = 128, kMost = 1 << 26;
    const uint32_t newCapacity = capacity_ ? capacity_ * 2 : kFirst;
    auto* slots = newCapacity <= kMost ? new (std::nothrow) Ork1Atom[newCapacity] : nullptr;
    if (!slots) {
        gc_->player->abortScripts = true;
        return false;
    }
    std::copy_n(slots_, count_, slots);
    // The region turns to the new slots before the old are freed, so it never covers freed memory.
    setRange(slots, slots + newCapacity);
    delete[] slots_;
    slots_ = slots;
    capacity_ = newCapacity;
    return true;
}
