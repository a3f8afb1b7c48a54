/*
 * Hands out blocks of collected memory and takes them back. A request of up to kLargest bytes pops
 * a block from the free list of its size class and flags; takeBlock refills an empty list from a
 * page that has room, and anything larger gets a run of pages to itself. Pages come from the
 * shared region in rising order of cost: a partly free page, a new one, one won by a collection,
 * and last the reserve. Each page starts with a header and one state byte for each block, and
 * gcPageMap leads from an address to that header.
 */
#include <sanitizer/asan_interface.h>
#include <cassert>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "memory/gc_object.h"
#include "memory/gc_observer.h"
#include "memory/gc_scan.h"
#include "memory/gc_stress.h"
#include "memory/large_blocks.h"
#include "memory/plain_account.h"
#include "memory/pointer_map.h"
#include "memory/root_region.h"
#include "memory/script_thread.h"

using namespace size_classes;

// One entry for each page of the address range: the address of the page run's header, with the
// kind of page in the low bits that page alignment leaves free.
uint32_t gcPageMap[kPageMapSize];

namespace gc_scan {
// Bounds of the addresses that have held collected pages. They start inverted so that the first
// page sets both, and release does not narrow them.
uint32_t lowest = UINT32_MAX, highest = 0;
}

namespace {

constexpr uint32_t kSmallRequest = 4096;
// Keeps the rounding up to whole pages in takeLarge within 32 bits.
constexpr uint32_t kLargestRequest = 0x3FFFFFFF;

static_assert(kHeader % 8 == 0, "the sweep reads eight states at a time");
static_assert(blocksPerPage(kLargest) == 2);

std::vector<GC*> collectors;

[[noreturn]] void fail(const char* message) {
    std::fprintf(stderr, "zindo: %s\n", message);
    std::abort();
}

// Sizes are multiples of 8. Most blocks are so small that a call would take longer.
[[gnu::always_inline]] inline void clear(void* block, uint32_t size) {
    using Pair [[gnu::vector_size(16), gnu::aligned(8), gnu::may_alias]] = uint64_t;
    constexpr uint32_t kSmall = 128;
    if (size > kSmall) return void(std::memset(block, 0, size));
    auto* const start = static_cast<char*>(block);
    // The loop goes in steps of 16 and would miss the last 8 bytes of an odd multiple of 8. For 24
    // bytes this clears 16 to 23 and the loop 0 to 15; for 8 bytes the loop does not run.
    std::memset(start + size - sizeof(uint64_t), 0, sizeof(uint64_t));
    for (uint32_t i = 0; i + sizeof(Pair) <= size; i += sizeof(Pair)) {
        *reinterpret_cast<Pair*>(start + i) = Pair{};
        asm volatile("" ::: "memory");  // or the compiler makes a call of it
    }
}

// All pages of a run get the same entry, so an address deep inside a large block still leads to
// the header on its first page.
void setPageMap(const GCPage* page, uint32_t entry) {
    uint32_t first = toWord(page) / region::kPageSize;
    std::fill_n(gcPageMap + first, page->pages, entry);
}

}  // namespace

GC::GC(Player* player) : player(player), zeroCounts(this), weakRefs_(new PointerMap) {
    if (!script_thread::isCurrent())
        fail("collected memory is used outside the script thread (runOnScriptThread)");
    if (!markStack.grow()) fail("out of memory");  // with no room at all marking could not go on
    collectors.push_back(this);
    PlainAccount::open(this);
    region::keepReserve(kReservePages);
    zeroCounts.openSize_ = 1;  // the first reap sets the pace of the others
    const char* modes = std::getenv("ZINDO_GC");
    if (modes && *modes) {
        stress_ = std::make_unique<GCStress>(modes);
        // Under stress freed blocks belong on stress_->freeLists, which the short path in free
        // does not know.
        slowFree_ = true;
        // 0 turns the paced reaps off: takeBlock, takePages and GCLayout::reapIfDue test for it.
        if (stress_->reap) zeroCounts.openSize_ = 0;
    }
}

GC::~GC() {
    assert(script_thread::isCurrent());
    std::erase(collectors, this);
    // The count is shared by all collectors. A marking that is broken off must give back its
    // share, or stores would keep their barrier for good.
    if (inMarking_) --markers_;
    inMarking_ = false;
    // Weak references are collected blocks too. With a null target their destructors leave the
    // table and the objects alone, in whatever order things are finalized.
    weakRefs_->filter([](const void*, void* ref) {
        static_cast<GCWeakRef*>(ref)->target_.set(nullptr);
        return false;
    });
    // Nothing is marked, so everything is finalized.
    gc_scan::eachPage(this, [](GCPage* page) {
        for (uint32_t i = 0; i < page->itemCount; ++i) page->states[i] &= ~GCPage::kMarked;
    });
    setSweeping(true);
    finalizeDead();
    gc_scan::eachPage(this, [this](GCPage* page) { release(page); });
    region::trim();  // a collector that is left may have nothing to sweep
    large_blocks::drop();

    while (roots_) roots_->clear();
    // An observer may outlive the collector; the null tells its destructor that there is no list
    // to leave.
    for (GCObserver* o = observers_; o; o = o->next_) o->gc_ = nullptr;
    PlainAccount::of(this).close();
}

void* GC::alloc(uint32_t size, uint32_t flags) {
    if (size > kLargest) return takeLarge(size, flags);
    const uint32_t sizeClass = classOf(size), list = listOf(sizeClass, flags);
    uint32_t& head = freeLists_[list];
    void* block = fromWord(head);
    if (block) {
        head = *static_cast<uint32_t*>(block);
        // Usually just live. Between the end of marking and the end of the sweep it is marked as
        // well, or that sweep would take the new block for dead.
        GCPage::of(block)->stateOf(block) = bornState_;
    } else {
        block = takeBlock(list);
        if (!block) return nullptr;
    }
    // The whole block is cleared, not just the bytes asked for: marking scans blocks to their end,
    // and old pointers there would keep others alive.
    if (flags & kZeroed) clear(block, kSizes[sizeClass]);
    return block;
}

void* GC::calloc(uint32_t count, uint32_t size, uint32_t flags) {
    // In 64 bits the product cannot wrap: 65536 times 65536 gives 2^32 and so null, where 32 bits
    // would give 0 and a tiny block.
    uint64_t bytes = uint64_t{count} * size;
    return bytes >= 0xFFFFFFF1 ? nullptr : alloc(static_cast<uint32_t>(bytes), flags | kZeroed);
}

void* GC::takeBlock(uint32_t list) {
    assert(script_thread::isCurrent());
    if (stress_) stress_->beforeAllocation(this);
    uint32_t& head = stress_ ? stress_->freeLists[list] : freeLists_[list];
    // Scripts make much that dies soon. Its memory is still in the processor's caches.
    const bool isReapDue =
        zeroCounts.count_ >= zeroCounts.openSize_ && zeroCounts.count_ < ZeroCountTable::kCapacity;
    // A reap may free blocks into this very list. As head is a reference, the next test sees them
    // and no page is needed.
    if (!head && zeroCounts.openSize_ && isReapDue) reapZeroCountTable();
    if (!head) {
        GCPage* page = pageWithRoom(list);
        head = 0;  // what has become free on the way here may lie in this page
        uint32_t free = 0;
        // Runs backwards so that the list hands out rising addresses. State 0 means free; a partly
        // used page also has blocks that must be passed over.
        for (uint32_t i = page->itemCount; i-- > 0;) {
            if (page->states[i]) continue;
            auto* block = static_cast<uint32_t*>(page->block(i));
            if (stress_ && stress_->poison) ASAN_UNPOISON_MEMORY_REGION(block, page->itemSize);
            *block = head;
            head = toWord(block);
            ++free;
        }
        // The whole refill is charged at once, so that alloc need not count. The debt is paid by
        // marking when the next page is wanted.
        unpaidBytes_ += free * page->itemSize;
        if (workHook) workHook->tick();
    }
    void* block = fromWord(head);
    head = *static_cast<uint32_t*>(block);
    GCPage::of(block)->stateOf(block) = bornState_;
    return block;
}

// Does not return null: takeReserve finds a page or ends the program. Paying comes first because
// it may finish a collection, whose sweep can leave pages with room.
GCPage* GC::pageWithRoom(uint32_t list) {
    payForMarking();
    auto partial = [&] {
        GCPage* page = partialPages_[list];
        if (page) partialPages_[list] = page->next;
        return page;
    };
    if (GCPage* page = partial()) return page;

    uint32_t address = takePages(1, false);
    if (!address) {
        collectForRoom();
        if (GCPage* page = partial()) return page;
        address = takeReserve(1, false);
    }
    // The list number holds both class and flags: 2 * kCount + 3 is class 3 with flags 4.
    return setUp(address, 1, kSizes[list % kCount], list / kCount << 1, list);
}

void* GC::takeLarge(uint32_t size, uint32_t flags) {
    assert(script_thread::isCurrent());
    if (size > kLargestRequest) return nullptr;
    if (stress_) stress_->beforeAllocation(this);
    constexpr uint32_t kFirst = firstBlock(1);
    // Header and state share the first page with the block, so a request of exactly one page size
    // takes two pages.
    uint32_t pages = (size + kFirst + region::kPageSize - 1) / region::kPageSize;
    unpaidBytes_ += pages * region::kPageSize;
    payForMarking();

    uint32_t address = takePages(pages, flags & kZeroed);
    // Up to this size a request is treated like one for a small block and may use the reserve.
    // Larger ones get null if a collection does not help.
    if (!address && size <= kSmallRequest) {
        collectForRoom();
        address = takeReserve(pages, flags & kZeroed);
    } else if (!address) {
        if (!busy()) collect();
        address = takePages(pages, flags & kZeroed);
        if (!address) return nullptr;
    }
    GCPage* page = setUp(address, pages, pages * region::kPageSize - kFirst, flags, 0);
    page->states[0] = bornState_;
    if (workHook) workHook->tick();
    return page->block(0);
}

uint32_t GC::takePages(uint32_t count, bool zeroed) {
    // Refuses before the reserve is touched, and also once it has been opened; only takeReserve
    // goes further.
    if (region::collectedPagesLeft() < kReservePages + count || !region::hasReserve()) return 0;
    uint32_t address = region::takePages(region::Zone::kCollected, count, zeroed);
    if (!address) return 0;
    pageCount_ += count;
    // The next reap is due the sooner: large objects and long texts are few.
    constexpr uint32_t kEntriesForPage = 32;
    uint32_t& openSize = zeroCounts.openSize_;
    // Stops at 1, since 0 would turn reaps off. From 100, two pages lead to 36 and four pages to
    // 1.
    if (openSize) openSize -= std::min(kEntriesForPage * count, openSize - 1);
    return address;
}

// Once the reserve is in use a movie is about to be stopped: a collection for each further page would take
// longer than that.
void GC::collectForRoom() {
    if (std::ranges::none_of(collectors, &GC::reserveUsed_) && !busy()) collect();
}

uint32_t GC::takeReserve(uint32_t count, bool zeroed) {
    uint32_t address = region::takePages(region::Zone::kCollected, count, zeroed);
    if (!address && !busy()) {
        collect();
        address = region::takePages(region::Zone::kCollected, count, zeroed);
    }
    if (!address && region::openReserve())
        address = region::takePages(region::Zone::kCollected, count, zeroed);
    if (!address) fail("out of memory");
    pageCount_ += count;
    uint32_t left = region::collectedPagesLeft();
    static uint32_t takenSinceOpened;  // by then the system refuses memory, however many addresses are left
    takenSinceOpened = region::hasReserve() ? 0 : takenSinceOpened + count;
    // After the reserve was opened the count runs down from kReservePages: with 10 pages taken
    // since, at most kReservePages - 10 are left.
    if (takenSinceOpened) left = std::min(left, kReservePages - std::min(kReservePages, takenSinceOpened));
    // The collector with the most pages is told first. Below half the reserve the one that is
    // asking is told too.
    if (left < kReservePages) std::ranges::max(collectors, {}, &GC::pageCount_)->reportReserveUsed();
    if (left < kReservePages / 2) reportReserveUsed();
    return address;
}

void GC::reportReserveUsed() {
    if (reserveUsed_) return;
    // Set before the callback, so that a report from within it returns at once.
    reserveUsed_ = true;
    text("out of memory: the movie will be stopped");
    if (onReserveUsed) onReserveUsed(player);
}

// All blocks of the page are free.
GCPage* GC::setUp(uint32_t address, uint32_t pages, uint32_t size, uint32_t flags, uint32_t list) {
    // A reciprocal of 0 marks a large block. Otherwise it is 2^32 / size, cut off, plus 1, so that
    // a multiplication can replace the division: for size 24 it is 178956971, and offset 47 times
    // that has 1 in its upper half, the block's index.
    bool small = size <= kLargest;
    uint32_t count = small ? blocksPerPage(size) : 1;
    auto* page = fromWord<GCPage>(address);
    *page = {.gc = this,
             .next = nullptr,
             .itemSize = size,
             .reciprocal = small ? static_cast<uint32_t>((uint64_t{1} << 32) / size) + 1 : 0,
             .extent = count * size,
             .first = static_cast<uint16_t>(firstBlock(count)),
             .itemCount = static_cast<uint16_t>(count),
             .flags = static_cast<uint8_t>(flags & ~kZeroed),
             .skip = static_cast<uint8_t>(flags & kCounted     ? 12
                                          : flags & kFinalized ? 8
                                                               : 0),
             .list = static_cast<uint16_t>(list),
             .pages = pages};
    std::memset(page->states, 0, page->first - kHeader);
    setPageMap(page, address | (small ? kSmallBlocks : kLargeBlock));
    gc_scan::lowest = std::min(gc_scan::lowest, address);
    gc_scan::highest = std::max(gc_scan::highest, address + pages * region::kPageSize);
    return page;
}

void GC::release(GCPage* page) {
    uint32_t pages = page->pages;
    if (stress_ && stress_->poison) ASAN_UNPOISON_MEMORY_REGION(page, pages * region::kPageSize);
    // Needs page->pages from the header, so it must come before the pages are given back.
    setPageMap(page, kNotCollected);
    pageCount_ -= pages;
    region::givePages(toWord(page), pages);
}

void GC::free(void* block) {
    assert(script_thread::isCurrent());
    if (!block) return;
    GCPage* page = GCPage::of(block);
    GC* gc = page->gc;
    if (gc->slowFree_ || !page->reciprocal) return gc->freeSlowly(block);
    uint8_t& state = page->stateOf(block);
    // Most blocks have neither a table entry nor a weak reference and skip this.
    if (page->flags & kCounted || state & GCPage::kWeak) gc->forget(block, page, state);
    state = 0;
    uint32_t& head = gc->freeLists_[page->list];
    *static_cast<uint32_t*>(block) = head;
    head = toWord(block);
}

void GC::freeSlowly(void* block) {
    if (inSweep_) return;
    GCPage* page = GCPage::of(block);
    uint8_t& state = page->stateOf(block);
    const bool isPinned = state & GCPage::kPinned;
    forget(block, page, state);
    if (stress_ && stress_->poison) {
        // Not 0, so takeBlock does not hand the block out again and a late access meets poisoned
        // memory. The fill must come before the poisoning.
        state = GCPage::kResting;
        std::memset(block, 0xDD, page->itemSize);
        ASAN_POISON_MEMORY_REGION(block, page->itemSize);
    } else if (page->reciprocal) {
        state = 0;
        uint32_t& head = stress_ ? stress_->freeLists[page->list] : freeLists_[page->list];
        *static_cast<uint32_t*>(block) = head;
        head = toWord(block);
    } else if (isPinned || (inMarking_ && page->flags & kPointers)) {
        state = 0;  // a reap's pins or the mark stack may still name it: the sweep gives it back
    } else {
        release(page);
    }
}

// Both tables hold plain addresses. An entry left behind would name whatever is put into the block
// next.
void GC::forget(void* block, GCPage* page, uint8_t& state) {
    if (state & GCPage::kWeak) dropWeakRef(block);
    if (page->flags & kCounted) {
        auto* object = static_cast<GCRefCounted*>(block);
        if (object->refs_ & GCRefCounted::kInTable) zeroCounts.remove(object);
    }
}

uint32_t GC::getPageKind(const void* p) {
    auto page = reinterpret_cast<uintptr_t>(p) / region::kPageSize;
    return page < kPageMapSize ? gcPageMap[page] % region::kPageSize : kNotCollected;
}

void* GC::findContainer(const void* p) {
    if (!isGCPointer(p)) return nullptr;
    GCPage* page = fromWord<GCPage>(gcPageMap[toWord(p) / region::kPageSize] & ~(region::kPageSize - 1));
    // Unsigned on purpose: an address in the header wraps to a huge offset and fails the same test
    // as one behind the last block.
    if (toWord(p) - page->start() >= page->extent) return nullptr;
    uint32_t index = page->indexOf(p);
    return page->states[index] & GCPage::kLive ? page->block(index) : nullptr;
}

void GC::text(const char* message) {
    for (GCObserver* o = observers_; o; o = o->next_) o->text(message);
}
