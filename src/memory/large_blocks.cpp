/*
 * Keeps returned mappings in a list ordered by age and hands them out again to requests of the
 * same rounded size. give appends at the end, take searches from there, and trimming starts at the
 * front. Since each size goes through roomFor, give and resize must be told the size that was
 * asked for, or one that rounds alike. The mutex guards the list and its totals.
 */
#include "memory/large_blocks.h"

#include <sys/mman.h>

#include <algorithm>
#include <bit>
#include <chrono>
#include <mutex>

namespace large_blocks {
namespace {

using Clock = std::chrono::steady_clock;

struct Block {
    void* start;
    size_t room;
    Clock::time_point given;
};

std::mutex lock;
Block spare[64];  // the last ones given are the last here
size_t count = 0, bytes = 0;

// So that a picture that grows a little finds the memory of the last one.
size_t roomFor(size_t size) {
    // Steps are a quarter of the power of two at or below size: 5.3 MiB has steps of 1 MiB and
    // gets 6 MiB. The size must be at least 4, or the step would be 0.
    const size_t step = std::bit_floor(size) / 4;
    return (size + step - 1) / step * step;
}

void* map(size_t room) {
    void* const start = mmap(nullptr, room, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    return start == MAP_FAILED ? nullptr : start;
}

void remove(size_t i) {
    bytes -= spare[i].room;
    // Closes the gap without changing the order, on which dropFirst and trim rely.
    std::move(spare + i + 1, spare + count, spare + i);
    --count;
}

void dropFirst() {
    munmap(spare[0].start, spare[0].room);
    remove(0);
}

}  // namespace

// It is about to be filled, which is much faster in pages of 2 MiB.
void* take(size_t size) {
    const size_t room = roomFor(size);
    {
        const std::lock_guard guard(lock);
        for (size_t i = count; i-- > 0;) {
            if (spare[i].room != room) continue;
            void* const start = spare[i].start;
            remove(i);
            return start;
        }
    }
    void* const start = map(room);
    if (start) madvise(start, room, MADV_HUGEPAGE);
    return start;
}

void* takeZeroed(size_t size) {
    // Always a new mapping, which the system fills with zeros; a spare block still holds its old
    // contents.
    return map(roomFor(size));
}

void give(void* block, size_t size) {
    constexpr size_t kMost = 256 << 20;
    const size_t room = roomFor(size);
    const std::lock_guard guard(lock);
    while (count && (count == std::size(spare) || bytes + room > kMost)) dropFirst();
    // For a block this large the loop above has already emptied the list.
    if (room > kMost) return void(munmap(block, room));
    spare[count++] = {block, room, Clock::now()};
    bytes += room;
}

void* resize(void* block, size_t size, size_t newSize) {
    const size_t room = roomFor(size), newRoom = roomFor(newSize);
    if (room == newRoom) return block;
    void* const start = mremap(block, room, newRoom, MREMAP_MAYMOVE);
    return start == MAP_FAILED ? nullptr : start;
}

void trim() {
    constexpr auto kMoment = std::chrono::seconds(1);
    const std::lock_guard guard(lock);
    const Clock::time_point now = count ? Clock::now() : Clock::time_point();
    while (count && now - spare[0].given > kMoment) dropFirst();
}

bool drop() {
    const std::lock_guard guard(lock);
    const bool hadAny = count;
    while (count) dropFirst();
    return hadAny;
}

}  // namespace large_blocks
