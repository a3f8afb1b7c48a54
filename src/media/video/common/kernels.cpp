/*
 * Chooses the kernel set at the first question and remembers it; -1 means not yet chosen. Threads
 * that ask at once find the same answer, so relaxed order is enough.
 */
#include "media/video/common/kernels.h"

#include <algorithm>
#include <atomic>

static KernelSet bestKernelSet() {
    return __builtin_cpu_supports("avx2") ? KernelSet::kAvx2 : KernelSet::kSse2;
}

static std::atomic<int> chosen = -1;

KernelSet kernelSet() {
    int set = chosen.load(std::memory_order_relaxed);
    if (set < 0) chosen.store(set = int(bestKernelSet()), std::memory_order_relaxed);
    return KernelSet(set);
}

void setKernelSet(KernelSet set) {
    chosen = int(std::min(set, bestKernelSet()));
}
