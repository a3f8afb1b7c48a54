#include "foundation/patience.h"

#include <utility>

#include "platform/host/clock.h"
#include "platform/host/closing.h"

bool patience::look() {
    constexpr uint64_t kLimit = 15'000'000;  // microseconds, as for scripts
    static uint64_t start = 0;
    const uint64_t now = host::microseconds();
    if (std::exchange(renewed, false)) start = now;
    if (!start) return false;  // no movie plays
    return lost = now - start > kLimit || host::isCloseAsked();
}
