#pragma once

#include <cstdint>
#include <functional>

// The script thread runs everything but workers, sound and network: scripts, the player, the window's main
// loop. Its stack lies below 2 GiB, because scripts keep addresses of locals in 32-bit words, and the
// collector scans it. Only this thread may touch collected memory.

// Reserves the low region, runs `body` on the script thread and waits for its end. The main of every program,
// test and benchmark does its work in it; a fuzz target calls it for each input. On the script thread itself
// it simply calls `body`.
void runOnScriptThread(const std::function<void()>& body);

namespace script_thread {

bool isCurrent();

// Where the collector's scan ends: the frame that called `body`.
uintptr_t stackTop();

// Recursion must stop before the stack pointer passes below this address: 256 KiB above the stack's end.
uintptr_t stackLimit();

// Earlier calls have left words below the caller's frame. The collector's own frames would show them to its
// scan, which would keep what scripts have dropped: to be called before it, from the same function.
void clearUnusedStack();

inline bool stackExhausted() {
    return reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) < stackLimit();
}

}  // namespace script_thread
