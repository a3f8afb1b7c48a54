/*
 * Runs when marking has ended and turns marks into free memory. Weak references to unmarked
 * targets are cleared first, then dead objects are finalized, and only then are the states
 * rewritten, because the first two steps read the marks that the last one erases. That last step
 * also rebuilds the lists of partly filled pages and releases pages on which nothing is left.
 * Finally the memory reserve is refilled and its flag settled.
 */
#include <sanitizer/asan_interface.h>

#include <algorithm>
#include <bit>
#include <cstring>

#include "memory/gc_object.h"
#include "memory/gc_observer.h"
#include "memory/gc_scan.h"
#include "memory/gc_stress.h"
#include "memory/plain_account.h"
#include "memory/pointer_map.h"

namespace {

// Repeats a state byte in all eight bytes of a word, so that eight states can be worked on at
// once.
constexpr uint64_t inEach(uint8_t state) {
    return state * 0x0101010101010101u;
}

}  // namespace

// After marking: dead objects are finalized while all memory is still readable, then it goes back.
void GC::sweep() {
    if (workHook) workHook->enter("[sweep]");
    clearDeadWeakRefs();
    setSweeping(true);
    finalizeDead();
    freeDead();
    setSweeping(false);
    PlainAccount::of(this).swept();
    sweptAt_ = std::chrono::steady_clock::now();
    region::keepReserve(kReservePages);
    const bool hasRoom = region::hasReserve() && region::collectedPagesLeft() >= kReservePages;
    // Once set, the flag falls only when the reserve is whole, enough pages are left and no
    // collector is beyond its budget. beyondBudget() may drop spare memory, and is asked only when
    // the other two hold.
    reserveUsed_ = reserveUsed_ && (!hasRoom || PlainAccount::beyondBudget());
    region::trim();
    if (workHook) workHook->leave();
}

void GC::setSweeping(bool on) {
    constexpr uint32_t kBornBetweenReaps = 4 << 10;
    inSweep_ = on;
    slowFree_ = on || stress_;
    const uint32_t nextReap = std::min(2 * zeroCounts.count_ + kBornBetweenReaps, ZeroCountTable::kCapacity);
    // With a count of 1000 the size becomes 2 * 1000 + 4096 = 6096, or the capacity if that is
    // smaller. During a sweep and under reap stress it is 0.
    zeroCounts.openSize_ = on || (stress_ && stress_->reap) ? 0 : nextReap;
}

void GC::clearDeadWeakRefs() {
    weakRefs_->filter([](const void* target, void* ref) {
        if (isMarked(target)) return true;
        // Set to null before any finalizer runs, so that none can get at a dying object through
        // it.
        static_cast<GCWeakRef*>(ref)->target_.set(nullptr);
        return false;
    });
}

void GC::finalizeDead() {
    gc_scan::eachPage(this, [](GCPage* page) {
        if (!(page->flags & kFinalized)) return;
        for (uint32_t i = 0; i < page->itemCount; ++i) {
            // Tests both bits together: live without a mark means dead, while free and resting
            // blocks have no live bit.
            if ((page->states[i] & (GCPage::kLive | GCPage::kMarked)) != GCPage::kLive) continue;
            // An error that left a constructor's arguments may leave a block without its virtual table.
            void* block = page->block(i);
            if (*static_cast<void**>(block)) static_cast<ManagedObject*>(block)->finalize();
        }
    });
}

void GC::freeDead() {
    // The old lists may name blocks in pages that are released below.
    std::memset(freeLists_, 0, sizeof freeLists_);
    if (stress_) std::memset(stress_->freeLists, 0, sizeof stress_->freeLists);
    GCPage** ends[kLists];
    // Each entry is the link into which the next partly filled page is written, at first the head
    // of the list. Full pages join no list, and the last links are set to null after the walk.
    for (uint32_t i = 0; i < kLists; ++i) ends[i] = &partialPages_[i];

    gc_scan::eachPage(this, [&](GCPage* page) {
        uint32_t left = freeDeadOf(page);
        if (!left) {
            release(page);
        } else if (left < page->itemCount) {
            *ends[page->list] = page;
            ends[page->list] = &page->next;
        }
    });
    for (GCPage** end : ends) *end = nullptr;
    pagesAfterSweep_ = pageCount_;
    // So that the next walk is short again after a large movie.
    while (gc_scan::highest > gc_scan::lowest && !gcPageMap[gc_scan::highest / region::kPageSize - 1]) {
        gc_scan::highest -= region::kPageSize;
    }
}

// Answers how many blocks are still taken, and clears the marks for the next marking. Resting
// blocks count as taken, which keeps their page from being released.
uint32_t GC::freeDeadOf(GCPage* page) {
    uint32_t left = 0;
    if (stress_ && stress_->poison) {
        // Freed blocks rest until the next sweep, so that whoever still uses them is found out.
        for (uint32_t i = 0; i < page->itemCount; ++i) {
            uint8_t& state = page->states[i];
            if (state & GCPage::kMarked) {
                state &= ~GCPage::kMarked;
            } else if (state & GCPage::kLive) {
                state = GCPage::kResting;
                std::memset(page->block(i), 0xDD, page->itemSize);
                ASAN_POISON_MEMORY_REGION(page->block(i), page->itemSize);
            } else {
                // A block that has rested since the last sweep becomes free here.
                state = 0;
            }
            left += state != 0;
        }
        return left;
    }
    // Goes in steps of eight: 20 items read and write 24 states, so the array must reach that far
    // and hold no marks behind the last item.
    for (uint32_t i = 0; i < page->itemCount; i += 8) {
        uint64_t states;
        std::memcpy(&states, page->states + i, 8);
        uint64_t marks = states >> std::countr_zero(uint8_t{GCPage::kMarked}) & inEach(1);
        // With blocks 0 and 2 marked, marks is 0x010001 and marks * 0xFF is 0xFF00FF: those two
        // states stay, less their mark bit, and the others become 0. The population count then
        // gives 2.
        states &= marks * 0xFF & ~inEach(GCPage::kMarked);
        std::memcpy(page->states + i, &states, 8);
        left += std::popcount(marks);
    }
    return left;
}
