#include "memory/region.h"

#include <sys/mman.h>
#include <sys/resource.h>

#include <algorithm>
#include <bit>
#include <bitset>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <utility>

#include "memory/sanitizers.h"

#ifdef ZINDO_ADDRESS_SANITIZER
#include <sanitizer/lsan_interface.h>
#endif

namespace region {
namespace {

constexpr uint32_t kMiB = 1 << 20;
constexpr uint32_t kFirstBase = 0x10000000;  // below it small integers and atoms would look like addresses
constexpr uint32_t kBaseStep = 0x4000000;
constexpr uint32_t kCeiling = 0x7FFF0000;  // the address sanitizer's tables begin above it
constexpr uint32_t kLowZone = 0x38000000, kLowZoneEnd = 0x48000000;
constexpr uint32_t kSmallestLowZone = 128 * kMiB;
constexpr uint32_t kLeastRegion = 512 * kMiB;

constexpr uint32_t kPages = 0x80000000 / kPageSize;

// What a heap takes beyond its first megabytes the system supplies in pages of 2 MiB: a hundred times faster.
constexpr uint32_t kHugePage = 2 * kMiB / kPageSize;
constexpr uint32_t kSmallHeap = 3 * kMiB / kPageSize;

// How many pages have been in use at once within the last second or two.
class RecentUse {
  public:
    void note(uint32_t pages) { most_ = std::max(most_, pages); }
    uint32_t most(uint32_t now) {
        const auto time = std::chrono::steady_clock::now();
        if (time >= end_) {
            before_ = std::exchange(most_, now);
            end_ = time + std::chrono::seconds(1);
        }
        if (!now) most_ = before_ = 0;  // no movie is left
        return std::max(most_, before_);
    }

  private:
    uint32_t most_ = 0, before_ = 0;
    std::chrono::steady_clock::time_point end_;
};

// A set of pages, by page number (address / kPageSize).
class PageSet {
  public:
    bool has(uint32_t page) const { return words_[page / 64] >> page % 64 & 1; }

    void set(uint32_t page, uint32_t count, bool on) {
        while (count) {
            uint32_t n = std::min(count, 64 - page % 64);
            uint64_t mask = (n == 64 ? ~uint64_t{0} : (uint64_t{1} << n) - 1) << page % 64;
            if (on) {
                words_[page / 64] |= mask;
            } else {
                words_[page / 64] &= ~mask;
            }
            page += n;
            count -= n;
        }
    }

    // The first page from `page` on that is (on) or is not (off) in the set, at most `end`.
    uint32_t next(uint32_t page, uint32_t end, bool on) const {
        while (page < end) {
            uint64_t w = (on ? words_[page / 64] : ~words_[page / 64]) >> page % 64;
            if (w) return std::min(end, page + std::countr_zero(w));
            page += 64 - page % 64;
        }
        return end;
    }

    // Where the run of pages begins that ends before `page` and is wholly in (on) or out of the set, at least
    // `begin`.
    uint32_t runBefore(uint32_t page, uint32_t begin, bool on) const {
        while (page > begin) {
            uint32_t last = page - 1;
            uint64_t w = (on ? ~words_[last / 64] : words_[last / 64]) << (63 - last % 64);
            if (w) return std::max(begin, page - std::countl_zero(w));
            page = last - last % 64;
        }
        return begin;
    }

  private:
    uint64_t words_[kPages / 64];
};

// One stretch of the region. Runs of pages are searched from below; the hints save passing over the same
// short runs each time: before hints[k] begins no free run longer than half of 2^k pages.
struct Stretch {
    static constexpr int kHints = 8;

    uint32_t begin = 0, end = 0;
    uint32_t hints[kHints] = {};

    static int hintOf(uint32_t count) { return std::min<int>(std::bit_width(count - 1), kHints - 1); }
    static uint32_t shortest(int hint) { return hint ? (1u << (hint - 1)) + 1 : 1; }
};

std::mutex lock;
uint32_t regionBegin, regionEnd;  // page numbers, like all that follows
Stretch collectedLow, collectedHigh, low;
PageSet freePages, dirtyPages, accessiblePages;
PageSet clearPages;  // free ones too, but in no other set: given out last
bool hasClearPages = false;
RecentUse recentUse;
std::bitset<kPages / kHugePage> hugePages;  // that the system has been asked for
uint32_t reserveBegin, reserveCount;        // free, but not in the set
uint32_t collectedPages, collectedTaken, collectedLimit = UINT32_MAX, freeDirty;

uint32_t collectedLeft() {
    const uint32_t most = std::min(collectedPages, collectedLimit);
    return most > collectedTaken ? most - collectedTaken : 0;
}

bool reserveAt(uint32_t base, uint32_t size) {
    void* wanted = reinterpret_cast<void*>(uintptr_t{base});
    void* got = mmap(wanted, size, PROT_NONE,
                     MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_FIXED_NOREPLACE, -1, 0);
    if (got == wanted) return true;
    if (got != MAP_FAILED) munmap(got, size);  // a kernel that takes the address as a wish
    return false;
}

Stretch stretch(uint32_t begin, uint32_t end) {
    Stretch s{.begin = begin / kPageSize, .end = end / kPageSize};
    std::fill(std::begin(s.hints), std::end(s.hints), s.begin);
    return s;
}

void divide(uint32_t base, uint32_t end) {
    uint32_t lowBegin = std::max(base, kLowZone), lowEnd = std::min(end, kLowZoneEnd);
    if (lowEnd < lowBegin + kSmallestLowZone) {
        lowEnd = end;
        lowBegin = end - kSmallestLowZone;
    }
    collectedLow = stretch(base, lowBegin);
    low = stretch(lowBegin, lowEnd);
    collectedHigh = stretch(lowEnd, end);
    regionBegin = base / kPageSize;
    regionEnd = end / kPageSize;
    freePages.set(regionBegin, regionEnd - regionBegin, true);
    collectedPages = regionEnd - regionBegin - (low.end - low.begin);
}

uint32_t findRun(Stretch& s, uint32_t count) {
    int hint = Stretch::hintOf(count);
    uint32_t page = freePages.next(s.hints[hint], s.end, true), firstLong = s.end;
    while (page < s.end) {
        uint32_t runEnd = freePages.next(page, std::min(s.end, page + count), false);
        if (runEnd - page == count) {
            s.hints[hint] = std::min(firstLong, page);
            return page;
        }
        if (runEnd - page >= Stretch::shortest(hint)) firstLong = std::min(firstLong, page);
        page = freePages.next(runEnd, s.end, true);
    }
    s.hints[hint] = firstLong;
    return 0;
}

uint32_t findRunFromTop(const Stretch& s, uint32_t count) {
    uint32_t end = s.end;
    while (end > s.begin) {
        end = freePages.runBefore(end, s.begin, false);
        uint32_t begin = freePages.runBefore(end, s.begin, true);
        if (end - begin >= count) return end - count;
        end = begin;
    }
    return 0;
}

void* at(uint32_t page) {
    return reinterpret_cast<void*>(uintptr_t{page} * kPageSize);
}

// Memory becomes accessible in steps of 2 MiB, or as much of that as nobody else has mapped.
bool makeAccessible(uint32_t page, uint32_t count) {
    uint32_t end = page + count;
    if (accessiblePages.next(page, end, false) == end) return true;

    uint32_t from = std::max(regionBegin, page - page % kHugePage);
    uint32_t to = std::min(regionEnd, (end + kHugePage - 1) / kHugePage * kHugePage);
    for (uint32_t p = from; p < to;) {
        if (accessiblePages.has(p) || (!freePages.has(p) && (p < page || p >= end))) {
            ++p;
            continue;
        }
        uint32_t q = p;
        while (q < to && !accessiblePages.has(q) && (freePages.has(q) || (q >= page && q < end))) ++q;
        if (mprotect(at(p), size_t{q - p} * kPageSize, PROT_READ | PROT_WRITE)) return false;
        accessiblePages.set(p, q - p, true);
        p = q;
    }
    return true;
}

void setHuge(uint32_t page, bool on) {
    madvise(at(page), size_t{kHugePage} * kPageSize, on ? MADV_HUGEPAGE : MADV_NOHUGEPAGE);
    hugePages[page / kHugePage] = on;
}

// Where nothing has been used yet.
void askForHugePages(uint32_t page, uint32_t count) {
    for (uint32_t begin = page / kHugePage * kHugePage; begin < page + count; begin += kHugePage) {
        const bool isClean = dirtyPages.next(begin, begin + kHugePage, true) == begin + kHugePage;
        if (isClean && !hugePages[begin / kHugePage]) setHuge(begin, true);
    }
}

// Has the system supply several untouched pages in one go: one by one they cost more than all work on them.
void touchAhead(uint32_t page) {
#ifdef MADV_POPULATE_WRITE
    constexpr uint32_t kAhead = 64 * 1024 / kPageSize;
    if (dirtyPages.has(page)) return;
    uint32_t end =
        std::min({page + kAhead, freePages.next(page, regionEnd, false),
                  dirtyPages.next(page, regionEnd, true), accessiblePages.next(page, regionEnd, false)});
    if (madvise(at(page), size_t{end - page} * kPageSize, MADV_POPULATE_WRITE)) return;
    dirtyPages.set(page, end - page, true);
    freeDirty += end - page;
#endif
}

void eachRun(const PageSet& set, uint32_t page, uint32_t count, auto visit) {
    for (uint32_t end = page + count, p = set.next(page, end, true); p < end;) {
        uint32_t q = set.next(p, end, false);
        visit(p, q - p);
        p = set.next(q, end, true);
    }
}

Stretch* stretchOf(uint32_t page) {
    for (Stretch* s : {&collectedLow, &low, &collectedHigh}) {
        if (page >= s->begin && page < s->end) return s;
    }
    return nullptr;
}

// Gives the memory of free pages back to the system. Clean ones among them may be parts of huge pages.
void drop(uint32_t page, uint32_t count) {
    uint32_t dirty = 0;
    eachRun(dirtyPages, page, count, [&](uint32_t, uint32_t n) { dirty += n; });
    if (!dirty) return;
    madvise(at(page), size_t{count} * kPageSize, MADV_DONTNEED);
    dirtyPages.set(page, count, false);
    freeDirty -= dirty;
}

// From the top down, as long as more than `keep` pages have memory. A huge page that goes in parts is none
// any more, or the system would make it whole again.
void dropDownTo(uint32_t keep, bool onlyWholeHugePages) {
    for (uint32_t begin = regionEnd; begin > regionBegin && freeDirty > keep;) {
        begin -= kHugePage;
        const bool isWhole = freePages.next(begin, begin + kHugePage, false) == begin + kHugePage;
        if (!isWhole && onlyWholeHugePages) continue;
        eachRun(freePages, begin, kHugePage, drop);
        if (!isWhole && hugePages[begin / kHugePage]) setHuge(begin, false);
    }
}

// Free pages that need nothing from the system but the memory it has promised.
uint32_t findAccessibleRun(uint32_t count) {
    for (const Stretch* s : {&collectedLow, &collectedHigh}) {
        for (uint32_t page = s->begin; (page = freePages.next(page, s->end, true)) < s->end;) {
            page = accessiblePages.next(page, s->end, true);
            const uint32_t end = accessiblePages.next(page, freePages.next(page, s->end, false), false);
            if (page < end && end - page >= count) return page;
            page = std::max(end, page + 1);
        }
    }
    return 0;
}

void putBack(uint32_t page, uint32_t count) {
    Stretch* s = stretchOf(page);
    uint32_t runBegin = freePages.runBefore(page, s->begin, true);
    for (uint32_t& hint : s->hints) hint = std::min(hint, runBegin);
    freePages.set(page, count, true);
}

bool giveBackClearPages() {
    if (!hasClearPages) return false;
    hasClearPages = false;
    eachRun(clearPages, regionBegin, regionEnd - regionBegin, [&](uint32_t page, uint32_t count) {
        putBack(page, count);
        clearPages.set(page, count, false);
    });
    return true;
}

uint32_t findCollectedRun(uint32_t count) {
    do {
        for (Stretch* s : {&collectedLow, &collectedHigh}) {
            if (uint32_t page = findRun(*s, count)) return page;
        }
    } while (giveBackClearPages());
    return 0;
}

}  // namespace

void reserve() {
    std::lock_guard guard(lock);
    if (regionEnd) return;
    rlimit limit = {};
    getrlimit(RLIMIT_AS, &limit);
    for (uint32_t size : {1536 * kMiB, 1024 * kMiB, kLeastRegion}) {
        if (size > kLeastRegion && size > limit.rlim_cur / 2) continue;  // libraries and stacks need the rest
        for (uint32_t base = kFirstBase; base <= kCeiling - size; base += kBaseStep) {
            if (!reserveAt(base, size)) continue;
            divide(base, base + size);
#ifdef ZINDO_ADDRESS_SANITIZER
            __lsan_register_root_region(at(regionBegin), size);
#endif
            return;
        }
    }
    std::fputs("zindo: no free range of addresses below 2 GiB\n", stderr);
    std::exit(1);
}

bool contains(const void* p) {
    auto page = reinterpret_cast<uintptr_t>(p) / kPageSize;
    return page >= regionBegin && page < regionEnd;
}

void keepClearOf(std::span<const Place> places) {
    std::lock_guard guard(lock);
    giveBackClearPages();
    for (const Place& place : places) {
        const auto lowerHalf = static_cast<uint32_t>(place.begin);
        const uint64_t placeEnd = (lowerHalf + place.size + kPageSize - 1) / kPageSize;
        for (const Stretch* s : {&collectedLow, &collectedHigh}) {
            const uint32_t begin = std::max(lowerHalf / kPageSize, s->begin);
            const auto end = static_cast<uint32_t>(std::min<uint64_t>(placeEnd, s->end));
            if (begin >= end) continue;
            eachRun(freePages, begin, end - begin, [](uint32_t page, uint32_t count) {
                drop(page, count);
                freePages.set(page, count, false);
                clearPages.set(page, count, true);
                hasClearPages = true;
            });
        }
    }
}

uint32_t takePages(Zone zone, uint32_t count, bool zeroed) {
    std::lock_guard guard(lock);
    if (!count) return 0;
    uint32_t page;
    if (zone == Zone::kCollected) {
        if (count > collectedLeft()) return 0;
        page = findCollectedRun(count);
    } else {
        page = findRun(low, count);
    }
    if (page && !makeAccessible(page, count)) page = zone == Zone::kCollected ? findAccessibleRun(count) : 0;
    if (!page) return 0;

    if (zone == Zone::kCollected) {
        collectedTaken += count;
        recentUse.note(collectedTaken);
        if (collectedTaken > kSmallHeap) askForHugePages(page, count);
        touchAhead(page);
    }
    freePages.set(page, count, false);
    eachRun(dirtyPages, page, count, [&](uint32_t p, uint32_t n) {
        freeDirty -= n;
        if (zeroed) std::memset(at(p), 0, size_t{n} * kPageSize);
    });
    dirtyPages.set(page, count, true);
    return page * kPageSize;
}

void givePages(uint32_t address, uint32_t count) {
    std::lock_guard guard(lock);
    uint32_t page = address / kPageSize;
    if (stretchOf(page) != &low) collectedTaken -= count;
    freeDirty += count;
    putBack(page, count);
}

uint32_t takeAddresses(uint32_t count) {
    std::lock_guard guard(lock);
    if (!count) return 0;
    uint32_t page = findRun(low, count);
    if (!page) page = findRunFromTop(collectedHigh, count);
    if (!page) return 0;
    freePages.set(page, count, false);
    eachRun(dirtyPages, page, count, [](uint32_t, uint32_t n) { freeDirty -= n; });
    // The caller maps it anew or opens it himself; either way nothing is left of what was there.
    mmap(at(page), size_t{count} * kPageSize, PROT_NONE,
         MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_FIXED, -1, 0);
    dirtyPages.set(page, count, false);
    accessiblePages.set(page, count, false);
    return page * kPageSize;
}

void giveAddresses(uint32_t address, uint32_t count) {
    std::lock_guard guard(lock);
    uint32_t page = address / kPageSize;
    mmap(at(page), size_t{count} * kPageSize, PROT_NONE,
         MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_FIXED, -1, 0);
    putBack(page, count);
}

uint32_t collectedPagesLeft() {
    std::lock_guard guard(lock);
    return collectedLeft();
}

uint32_t collectedPagesInUse() {
    std::lock_guard guard(lock);
    return collectedTaken;
}

void limitCollectedPages(uint32_t pages) {
    std::lock_guard guard(lock);
    collectedLimit = pages;
}

void keepReserve(uint32_t count) {
    std::lock_guard guard(lock);
    if (reserveCount) return;
    uint32_t page = findRunFromTop(collectedHigh, count);
    if (!page) page = findRunFromTop(collectedLow, count);
    if (!page || !makeAccessible(page, count)) page = findAccessibleRun(count);
    if (!page) return;
    drop(page, count);
    freePages.set(page, count, false);
    reserveBegin = page;
    reserveCount = count;
}

bool openReserve() {
    std::lock_guard guard(lock);
    if (!reserveCount) return false;
    putBack(reserveBegin, std::exchange(reserveCount, 0));
    return true;
}

bool hasReserve() {
    std::lock_guard guard(lock);
    return reserveCount;
}

void trim() {
    std::lock_guard guard(lock);
    constexpr uint32_t kLeast = 8 * kMiB / kPageSize;
    if (freeDirty <= kLeast) return;
    // A heap grows by half and more between two collections: that much stays. So does what scripts have used
    // and dropped just now, which they mostly want again at once.
    const uint32_t keep = std::max(kLeast + collectedTaken, recentUse.most(collectedTaken) - collectedTaken);
    if (freeDirty <= keep + keep / 2) return;  // the system calls shall pay
    dropDownTo(keep, true);
    dropDownTo(keep, false);
}

}  // namespace region
