#include "media/video/common/host.h"

#include <chrono>
#include <cstring>
#include <new>
#include <thread>

unsigned codecCpuCount() {
    unsigned count = std::thread::hardware_concurrency();
    return count ? count : 1;
}

int64_t codecMicroseconds() {
    using namespace std::chrono;
    return duration_cast<microseconds>(steady_clock::now().time_since_epoch()).count();
}

constexpr std::align_val_t kAlignment{64};

void* codecAllocate(size_t count, size_t size) {
    size_t bytes;
    if (__builtin_mul_overflow(count, size, &bytes)) return nullptr;
    void* block = ::operator new(bytes, kAlignment, std::nothrow);
    if (block) memset(block, 0, bytes);
    return block;
}

void codecFree(void* block) {
    ::operator delete(block, kAlignment);
}
