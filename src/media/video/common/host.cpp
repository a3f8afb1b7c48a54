#include "media/video/common/host.h"

#include <chrono>
#include <cstdlib>
#include <thread>

unsigned codecCpuCount() {
    unsigned count = std::thread::hardware_concurrency();
    return count ? count : 1;
}

int64_t codecMicroseconds() {
    using namespace std::chrono;
    return duration_cast<microseconds>(steady_clock::now().time_since_epoch()).count();
}

constexpr size_t kAlignment = 64;

void* codecAllocate(size_t count, size_t size) {
    size_t bytes;
    if (__builtin_mul_overflow(count, size, &bytes) || __builtin_add_overflow(bytes, kAlignment, &bytes))
        return nullptr;
    // Large blocks come as fresh pages, which calloc need not touch. The byte below the block tells how far
    // it lies behind the start.
    auto* start = static_cast<unsigned char*>(calloc(bytes, 1));
    if (!start) return nullptr;
    size_t distance = kAlignment - reinterpret_cast<uintptr_t>(start) % kAlignment;
    start[distance - 1] = static_cast<unsigned char>(distance);
    return start + distance;
}

void codecFree(void* block) {
    if (!block) return;
    auto* bytes = static_cast<unsigned char*>(block);
    free(bytes - bytes[-1]);
}
