/*
 * Compares the host's clock with the shared deadline and latches the answer: once `lost` is set,
 * it stays so until a renewal clears it.
 */
#include "foundation/patience.h"

#include <cassert>

#include "memory/script_thread.h"
#include "platform/host/clock.h"
#include "platform/host/closing.h"

void patience::renew(uint64_t microseconds) {
    renewUntil(host::microseconds() + microseconds);
}

bool patience::isOver() {
    if (host::microseconds() > end) lost = true;
    return lost;
}

bool patience::look() {
    assert(script_thread::isCurrent());
    if (host::isCloseAsked()) lost = true;
    return isOver();
}
