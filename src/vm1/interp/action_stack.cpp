/*
 * Empties and enlarges the memory behind the stack and tells the collector, through setRange,
 * which slots to scan. In clear() and grow() the range leaves the old slots before they are
 * deleted, so that it does not point at freed memory.
 */
#include "vm1/interp/action_stack.h"

#include <algorithm>
#include <new>

#include "player/core/player.h"
#include "player/core/script_run.h"

static constexpr uint32_t kFirstCapacity = 128, kMostCapacity = 1 << 26;

Ork1ActionStack::~Ork1ActionStack() {
    delete[] slots_;
}

// A stack that has grown starts anew, which costs less than to clear and to scan it again and again.
void Ork1ActionStack::clear() {
    if (limit_ - slots_ > kFirstCapacity) {
        setRange(nullptr, nullptr);
        delete[] slots_;
        slots_ = limit_ = nullptr;
    }
    // Fills up to limit_ and not just to end_, because users of setEnd() may have left values
    // above the end.
    std::fill(slots_, limit_, Ork1Atom::undefined());
    end_ = floor_ = slots_;
}

bool Ork1ActionStack::grow() {
    // Capacities run 128, 256, 512 and so on up to 1 << 26. A stack that is full at that size
    // aborts the scripts.
    const uint32_t used = uint32_t(end_ - slots_), capacity = used ? used * 2 : kFirstCapacity;
    auto* slots = capacity <= kMostCapacity ? new (std::nothrow) Ork1Atom[capacity] : nullptr;
    if (!slots) {
        gc_->player->scriptRun.abortScripts = true;
        return false;
    }
    std::copy_n(slots_, used, slots);
    setRange(slots, slots + capacity);
    // Carried over as a distance, so that an open Floor still hides the same values after the
    // move.
    floor_ = slots + (floor_ - slots_);
    delete[] slots_;
    slots_ = slots;
    end_ = slots + used;
    limit_ = slots + capacity;
    return true;
}
