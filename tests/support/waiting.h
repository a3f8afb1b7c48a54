#pragma once

#include <chrono>
#include <thread>

#include "platform/headless/headless.h"

// Whether something comes about within a minute. A test that waits for ever would hang with a fault and say
// nothing of it.

// By other threads. The player's clock stands still.
template <class Test>
bool waitUntil(Test isSo) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    while (!isSo()) {
        if (std::chrono::steady_clock::now() > end) return false;
        std::this_thread::yield();
    }
    return true;
}

// While the player goes on.
template <class Test>
bool playUntil(Test isSo) {
    const auto ask = [](void* test) -> bool { return (*static_cast<Test*>(test))(); };
    return waitUntil([&] { return host::stepUntil(ask, &isSo, 1); });
}
