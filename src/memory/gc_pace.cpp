#include <algorithm>
#include <cassert>
#include <cmath>

#include "memory/gc.h"
#include "memory/plain_account.h"
#include "memory/script_thread.h"

// When the collector works: it follows what is taken, of its own memory and of the plain memory that its
// objects hold.

namespace {

constexpr uint32_t kStep = 256 << 10;      // bytes scanned in a step,
constexpr uint32_t kStepEvery = 64 << 10;  // for so many handed out

}  // namespace

// A small heap may grow by more than half, or scripts that work on one long text would collect all the time.
bool GC::due() const {
    return inMarking_ || PlainAccount::of(this).isCollectionDue() ||
           pageCount_ > pagesAfterSweep_ + std::max(pagesAfterSweep_ / 2, startThreshold);
}

// A movie at rest takes nothing, but may have let go of much: an album that its user has closed. So there is
// a look now and then, and the seldomer the more there is to mark. While no script seems to run each one
// waits twice as long as the one before: few can let go of anything unseen, such as a timer that clears a
// variable.
bool GC::isLookDue() const {
    constexpr int64_t kMuch = 64 << 20;
    constexpr double kMarkedInASecond = 10 << 20;
    const double heap = double(pageCount_) * region::kPageSize;
    const PlainAccount& plain = PlainAccount::of(this);
    if (plain.bytes() + int64_t(heap) < kMuch && plain.unreturned() < kMuch) return false;
    const std::chrono::duration<double> rest = std::chrono::steady_clock::now() - sweptAt_;
    const int doublings = std::min(signsOfUse_.markingsSince(), 8);
    return rest.count() >= std::ldexp(secondsOfRest + heap / kMarkedInASecond, doublings);
}

void GC::step() {
    assert(script_thread::isCurrent());
    payForMarking();
    if (!busy() && !due() && isLookDue()) startMarking();
    if (!busy() && due()) markStep(std::max(kStep, pageCount_ * (region::kPageSize / 64)));
    region::trim();
}

void GC::payForMarking() {
    PlainAccount& plain = PlainAccount::of(this);
    if (const int64_t growth = busy() ? 0 : plain.takeGrowth(); growth > 0) {
        if (plain.isCollectionDue() && !inMarking_) {
            reapZeroCountTable();  // most needs no marking
            if (plain.isCollectionDue()) startMarking();
        }
        if (GC* largest = PlainAccount::beyondBudget(); largest && !largest->reserveUsed_) {
            largest->collect();
            largest = PlainAccount::beyondBudget();
            if (largest) largest->reportReserveUsed();
        }
        // Marking is through when half of the allowance has been taken once more.
        const double share = std::min(2.0 * double(growth) / double(plain.allowance()), 1.0);
        if (due()) unpaidBytes_ += uint32_t(share * pageCount_ * region::kPageSize / (kStep / kStepEvery));
    }
    while (unpaidBytes_ >= kStepEvery && !busy() && due()) {
        unpaidBytes_ -= kStepEvery;
        markStep(kStep);
    }
    unpaidBytes_ %= kStepEvery;
}
