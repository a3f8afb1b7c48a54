/*
 * Hands out runs of low pages, ranges of reserved address space and code regions that are mapped
 * twice. Two maps remember what callers do not pass back: the page count of each block and the
 * write address of each code region. The lock covers these maps alone, while calls to region and
 * the system are made outside it.
 */
#include "memory/page_heap.h"

#include <sys/mman.h>
#include <unistd.h>

#include <mutex>

#include "memory/pointer_map.h"
#include "memory/region.h"

namespace {

std::mutex lock;

// Sizes of the blocks of allocPages, and the write addresses of code regions, by address.
PointerMap& blocks() {
    static PointerMap& map = *new PointerMap;  // outlives static destructors
    return map;
}
PointerMap& writeAddresses() {
    static PointerMap& map = *new PointerMap;  // outlives static destructors
    return map;
}

uint32_t pagesOf(size_t length) {
    return static_cast<uint32_t>((length + region::kPageSize - 1) / region::kPageSize);
}

uintptr_t roundUp(uintptr_t a) {
    return (a + region::kPageSize - 1) & ~uintptr_t{region::kPageSize - 1};
}

}  // namespace

PageHeap& PageHeap::instance() {
    static PageHeap heap;
    return heap;
}

void* PageHeap::allocPages(uint32_t count, bool zero) {
    void* block = reinterpret_cast<void*>(uintptr_t{region::takePages(region::Zone::kLow, count, zero)});
    if (!block) return nullptr;
    std::lock_guard guard(lock);
    // The count itself is stored in place of a pointer.
    blocks().put(block, reinterpret_cast<void*>(uintptr_t{count}));
    return block;
}

void PageHeap::freePages(void* address) {
    uint32_t count = blockSize(address);
    // A count of 0 is taken to mean that no block begins there.
    if (!count) return;
    {
        std::lock_guard guard(lock);
        // The entry goes before the pages do. In the other order another thread could be given the
        // same address and have its new entry removed.
        blocks().remove(address);
    }
    region::givePages(static_cast<uint32_t>(reinterpret_cast<uintptr_t>(address)), count);
}

uint32_t PageHeap::blockSize(const void* address) const {
    std::lock_guard guard(lock);
    return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(blocks().get(address)));
}

char* PageHeap::reserveRegion(size_t length) {
    // Takes address space only: without access there is nothing to fill until commitRegion opens a
    // part.
    void* p = mmap(nullptr, length, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    return p == MAP_FAILED ? nullptr : static_cast<char*>(p);
}

char* PageHeap::commitRegion(void* address, size_t length) {
    if (!length) length = pageSize;
    // Access changes by whole pages, so the start is rounded down and the end up. The answer is
    // still the exact address + length.
    auto from = reinterpret_cast<uintptr_t>(address) & ~uintptr_t{pageSize - 1};
    auto to = roundUp(reinterpret_cast<uintptr_t>(address) + length);
    if (mprotect(reinterpret_cast<void*>(from), to - from, PROT_READ | PROT_WRITE)) return nullptr;
    return static_cast<char*>(address) + length;
}

bool PageHeap::unmapRegion(void* address, size_t length) {
    return !munmap(address, length);
}

PageHeap::CodeRegion PageHeap::reserveCodeRegion(size_t length) {
    uint32_t count = pagesOf(length);
    size_t size = size_t{count} * region::kPageSize;
    // The file stays -1 for length 0, for more than 1 GiB and when the system refuses; each gives
    // an empty region.
    int file = length && length <= 0x40000000 ? memfd_create("zindo code", MFD_CLOEXEC) : -1;
    if (file < 0) return {};

    // ftruncate answers 0 on success, so a failure leaves low at 0 and both mappings are skipped.
    uint32_t low = ftruncate(file, static_cast<off_t>(size)) ? 0 : region::takeAddresses(count);
    void* run = reinterpret_cast<void*>(uintptr_t{low});
    void* write = MAP_FAILED;
    constexpr int kFlags = MAP_SHARED | MAP_POPULATE;  // a fault for each page costs more
    // MAP_FIXED replaces whatever is mapped there, so it may only be used on addresses just taken
    // from region.
    if (low && mmap(run, size, PROT_READ | PROT_EXEC, kFlags | MAP_FIXED, file, 0) != MAP_FAILED) {
        write = mmap(nullptr, size, PROT_READ | PROT_WRITE, kFlags, file, 0);
    }
    // The mappings keep the memory alive without the descriptor.
    close(file);
    // Whichever step failed, write is still MAP_FAILED, so this one test covers them all.
    if (write == MAP_FAILED) {
        if (low) region::giveAddresses(low, count);
        return {};
    }
    std::lock_guard guard(lock);
    writeAddresses().put(run, write);
    return {static_cast<char*>(run), static_cast<char*>(write)};
}

void PageHeap::releaseCodeRegion(void* run, size_t length) {
    void* write;
    {
        std::lock_guard guard(lock);
        write = writeAddresses().get(run);
        writeAddresses().remove(run);
    }
    if (!write) return;
    // Only the writable view is unmapped here; the other one's addresses go back to region.
    munmap(write, roundUp(length));
    region::giveAddresses(static_cast<uint32_t>(reinterpret_cast<uintptr_t>(run)), pagesOf(length));
}
