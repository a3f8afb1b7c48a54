#pragma once

#include <sys/mman.h>

#include <cstdint>
#include <vector>

#include "memory/gc_scan.h"

// Follows pointers as marking does, with marks of its own.
class PointerTrace {
  public:
    explicit PointerTrace(const GC* gc) : gc_(gc) {
        void* memory =
            mmap(nullptr, kBytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        if (memory != MAP_FAILED) seen_ = static_cast<uint8_t*>(memory);
    }
    ~PointerTrace() {
        if (seen_) munmap(seen_, kBytes);
    }
    PointerTrace(const PointerTrace&) = delete;
    PointerTrace& operator=(const PointerTrace&) = delete;

    explicit operator bool() const { return seen_; }  // false: there is no memory for its marks
    bool hasSeen(const void* block) const {
        const uint32_t bit = toWord(block) / 8;
        return seen_[bit / 8] >> bit % 8 & 1;
    }
    void markSeen(const void* block) {
        const uint32_t bit = toWord(block) / 8;
        seen_[bit / 8] |= 1 << bit % 8;
    }

    // Calls check(container, target) for each pointer found on the way; it answers whether to go on from
    // there.
    template <class Check>
    void from(const void* start, const void* end, Check check) {
        follow(nullptr, start, end, check);
        while (!queue_.empty()) {
            uint32_t block = queue_.back();
            queue_.pop_back();
            GCPage* page = GCPage::of(fromWord(block));
            follow(fromWord(block), fromWord(block + page->skip), fromWord(block + page->itemSize), check);
        }
    }

  private:
    static constexpr size_t kBytes = 0x80000000 / 64;  // a bit for each 8 bytes

    template <class Check>
    void follow(const void* container, const void* start, const void* end, Check check) {
        gc_scan::eachTargetChecked(gc_, start, end, [&](GCPage* page, uint32_t index) {
            const void* target = page->block(index);
            if (!check(container, target)) return;
            if (hasSeen(target)) return;
            markSeen(target);
            if (page->flags & GC::kPointers) queue_.push_back(toWord(target));
        });
    }

    const GC* gc_;
    uint8_t* seen_ = nullptr;
    std::vector<uint32_t> queue_;
};
