#include "foundation/patience.h"

#include <cassert>
#include <utility>

#include "memory/script_thread.h"
#include "platform/host/clock.h"
#include "platform/host/closing.h"

bool patience::look() {
    assert(script_thread::isCurrent());
    static uint64_t start = 0;
    const uint64_t now = host::microseconds();
    if (std::exchange(renewed, false)) start = now;
    if (!start) return false;  // no movie plays
    return lost = now - start > limit || host::isCloseAsked();
}
