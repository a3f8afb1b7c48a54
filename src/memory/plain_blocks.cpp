/*
 * Serves the heap of the C++ library and counts each block in an account while it lives. A request
 * goes through take, which gets raw memory with room for the label, and then through
 * PlainBlock::label, which adds the size to the account. Freeing takes it off again; for unaligned
 * blocks the labelled size also chooses between free and large_blocks. allocZeroed and resizeBlock
 * lay blocks out as unaligned new does, while aligned blocks must go back with the same alignment.
 */
#include "memory/plain_blocks.h"

#include <sanitizer/asan_interface.h>
#include <sys/mman.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <new>

#include "memory/large_blocks.h"
#include "memory/plain_account.h"
#include "memory/sanitizers.h"

// `operator new` for the whole program: malloc, with a label in front of each block that tells whose it is.

struct alignas(__STDCPP_DEFAULT_NEW_ALIGNMENT__) PlainBlock {
    PlainAccount* account;
    size_t size;

    static PlainBlock* of(void* p) { return static_cast<PlainBlock*>(p) - 1; }

    // Null for null: there was no memory.
    static void* label(void* start, size_t size, size_t room = sizeof(PlainBlock)) {
        if (!start) return nullptr;
        void* const p = static_cast<char*>(start) + room;
        auto* const block = ::new (of(p)) PlainBlock{PlainAccount::here_.account, size};
        PlainAccount::count(block->account, static_cast<int64_t>(size));
        // Makes the address sanitizer report accesses that run back into the label; unlabel has to
        // lift this before the label is read.
        ASAN_POISON_MEMORY_REGION(block, sizeof *block);
        return p;
    }

    // To be freed by the caller, who knows how far the label lies behind the start.
    static PlainBlock* unlabel(void* p) {
        PlainBlock* const block = of(p);
        ASAN_UNPOISON_MEMORY_REGION(block, sizeof *block);
        PlainAccount::count(block->account, -static_cast<int64_t>(block->size));
        return block;
    }
};

namespace {

constexpr size_t kLabel = sizeof(PlainBlock), kMost = PTRDIFF_MAX - kLabel;

// Must answer the same for a size when it is taken and when it is freed: nothing else records
// which allocator the block came from.
bool isLarge([[maybe_unused]] size_t size) {
#ifdef ZINDO_ADDRESS_SANITIZER
    return false;  // it is to see who uses them too late
#else
    return size + kLabel >= large_blocks::kLeast;
#endif
}

[[gnu::always_inline]] inline void* takeStart(size_t size) {
    if (isLarge(size)) [[unlikely]]
        return size > kMost ? nullptr : large_blocks::take(size + kLabel);
    return std::malloc(size + kLabel);
}

[[gnu::always_inline]] inline void giveStart(void* start, size_t size) {
    if (isLarge(size)) [[unlikely]]
        return large_blocks::give(start, size + kLabel);
    std::free(start);
}

[[gnu::always_inline]] inline void* take(size_t size) {
    return PlainBlock::label(takeStart(size), size);
}

// The label fills the end of the first unit and the block starts at the second, which keeps it
// aligned. For 100 bytes aligned to 64, (100 + 127) / 64 * 64 asks for 192: one unit for the
// label, two for the bytes.
void* take(size_t size, std::align_val_t alignment) {
    const auto unit = std::max(static_cast<size_t>(alignment), kLabel);
    if (size > kMost - 2 * unit) return nullptr;
    return PlainBlock::label(std::aligned_alloc(unit, (size + 2 * unit - 1) / unit * unit), size, unit);
}

// Null only after all has been done to find room.
[[gnu::cold]] void* takeLate(auto again) {
    void* p = nullptr;
    while (!p && PlainAccount::makeRoom()) p = again();
    return p;
}

template <class... Alignment>
[[gnu::always_inline]] inline void* takeOrNull(size_t size, Alignment... alignment) {
    void* const p = take(size, alignment...);
    // A refused size beyond kMost is not tried again: no freed memory would be enough.
    return p || size > kMost ? p : takeLate([=] { return take(size, alignment...); });
}

[[gnu::always_inline]] inline void give(void* p) {
    if (!p) return;
    PlainBlock* const block = PlainBlock::unlabel(p);
    giveStart(block, block->size);
}

void give(void* p, std::align_val_t alignment) {
    if (!p) return;
    PlainBlock::unlabel(p);
    // Aligned blocks of any size come from aligned_alloc, so isLarge has no say here.
    std::free(static_cast<char*>(p) - std::max(static_cast<size_t>(alignment), kLabel));
}

template <class... Alignment>
[[gnu::always_inline]] inline void* takeOrThrow(size_t size, Alignment... alignment) {
    for (;;) {
        if (void* p = take(size, alignment...)) [[likely]]
            return p;
        // Asked for anew each time, since a handler may install another or none.
        const std::new_handler makeRoom = std::get_new_handler();
        if (!makeRoom) throw std::bad_alloc();
        makeRoom();
    }
}

}  // namespace

void* allocZeroed(size_t n) {
    if (n > kMost) return nullptr;
    return PlainBlock::label(isLarge(n) ? large_blocks::takeZeroed(n + kLabel) : std::calloc(1, n + kLabel),
                             n);
}

void* resizeBlock(void* block, size_t n) {
    if (!block) return take(n);
    if (n > kMost) return nullptr;
    // Has to come first: it takes the old size off its account and makes the label readable for
    // the copy or realloc.
    PlainBlock* const old = PlainBlock::unlabel(block);
    const size_t before = old->size;
    void* start = nullptr;
    if (isLarge(n) != isLarge(before)) {
        // The two sizes belong to different allocators, so the bytes are copied, and the old block
        // goes only once the new one exists.
        start = takeStart(n);
        if (start) std::memcpy(start, old, std::min(n, before) + kLabel);
        if (start) giveStart(old, before);
    } else {
        start = isLarge(n) ? large_blocks::resize(old, before + kLabel, n + kLabel)
                           : std::realloc(old, n + kLabel);
    }
    // After a failure the old block is intact but no longer counted, so it is labelled again with
    // its old size. Either label names the calling thread's present account, which may differ from
    // the one before.
    return start ? PlainBlock::label(start, n) : (PlainBlock::label(old, before), nullptr);
}

using std::align_val_t, std::nothrow_t;

void* operator new(size_t n) {
    return takeOrThrow(n);
}
void* operator new[](size_t n) {
    return takeOrThrow(n);
}
void* operator new(size_t n, align_val_t a) {
    return takeOrThrow(n, a);
}
void* operator new[](size_t n, align_val_t a) {
    return takeOrThrow(n, a);
}
void* operator new(size_t n, const nothrow_t&) noexcept {
    return takeOrNull(n);
}
void* operator new[](size_t n, const nothrow_t&) noexcept {
    return takeOrNull(n);
}
void* operator new(size_t n, align_val_t a, const nothrow_t&) noexcept {
    return takeOrNull(n, a);
}
void* operator new[](size_t n, align_val_t a, const nothrow_t&) noexcept {
    return takeOrNull(n, a);
}

void operator delete(void* p) noexcept {
    give(p);
}
void operator delete[](void* p) noexcept {
    give(p);
}
void operator delete(void* p, size_t) noexcept {
    give(p);
}
void operator delete[](void* p, size_t) noexcept {
    give(p);
}
void operator delete(void* p, const nothrow_t&) noexcept {
    give(p);
}
void operator delete[](void* p, const nothrow_t&) noexcept {
    give(p);
}
void operator delete(void* p, align_val_t a) noexcept {
    give(p, a);
}
void operator delete[](void* p, align_val_t a) noexcept {
    give(p, a);
}
void operator delete(void* p, size_t, align_val_t a) noexcept {
    give(p, a);
}
void operator delete[](void* p, size_t, align_val_t a) noexcept {
    give(p, a);
}
void operator delete(void* p, align_val_t a, const nothrow_t&) noexcept {
    give(p, a);
}
void operator delete[](void* p, align_val_t a, const nothrow_t&) noexcept {
    give(p, a);
}

void touchPages([[maybe_unused]] void* block, [[maybe_unused]] size_t size) {
#ifdef MADV_POPULATE_WRITE
    constexpr uintptr_t kPage = 4096, kFresh = 32 * kPage;  // smaller blocks have mostly been in use before
    if (size < kFresh) return;
    // madvise needs whole pages, so the start is rounded up and the length down, which leaves
    // neighbouring blocks' pages alone: 0x20000 bytes at 0x1010 become 0x1F000 bytes from 0x2000.
    const uintptr_t start = reinterpret_cast<uintptr_t>(block), first = (start + kPage - 1) & ~(kPage - 1);
    madvise(reinterpret_cast<void*>(first), (start + size - first) & ~(kPage - 1), MADV_POPULATE_WRITE);
#endif
}
