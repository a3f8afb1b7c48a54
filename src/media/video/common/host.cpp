#include "media/video/common/host.h"

#include <sys/mman.h>

#include <chrono>
#include <thread>

#include "memory/plain_blocks.h"

unsigned codecCpuCount() {
    unsigned count = std::thread::hardware_concurrency();
    return count ? count : 1;
}

int64_t codecMicroseconds() {
    using namespace std::chrono;
    return duration_cast<microseconds>(steady_clock::now().time_since_epoch()).count();
}

constexpr size_t kCacheLine = 64, kHugePage = size_t(2) << 20;

void* codecAllocate(size_t count, size_t size) {
    size_t bytes, total;
    if (__builtin_mul_overflow(count, size, &bytes)) return nullptr;
    // The rows of a block of a large picture lie on a page each, unless the pages are huge.
    size_t alignment = bytes >= kHugePage ? kHugePage : kCacheLine;
    if (__builtin_add_overflow(bytes, alignment + sizeof(void*), &total)) return nullptr;
    // Their start is kept below the block.
    void* start = allocZeroed(total);
    if (!start) return nullptr;
    uintptr_t address =
        (reinterpret_cast<uintptr_t>(start) + sizeof start + alignment - 1) & ~(alignment - 1);
    auto* block = reinterpret_cast<void**>(address);
    block[-1] = start;
    if (alignment == kHugePage) madvise(block, bytes, MADV_HUGEPAGE);
    return block;
}

void codecFree(void* block) {
    if (block) ::operator delete[](static_cast<void**>(block)[-1]);
}
