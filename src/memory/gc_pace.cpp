#include <algorithm>

#include "memory/gc.h"
#include "memory/plain_account.h"

// When the collector works: it follows what is taken, of its own memory and of the plain memory that its
// objects hold.

namespace {

constexpr uint32_t kStep = 256 << 10;      // bytes scanned in a step,
constexpr uint32_t kStepEvery = 64 << 10;  // for so many handed out

}  // namespace

// A small heap may grow by more than half, or scripts that work on one long text would collect all the time.
bool GC::due() const {
    return inMarking || PlainAccount::of(this).isCollectionDue() ||
           pageCount > pagesAfterSweep + std::max(pagesAfterSweep / 2, startThreshold);
}

void GC::step() {
    payForMarking();
    if (!busy() && due()) markStep(kStep);
}

void GC::payForMarking() {
    PlainAccount& plain = PlainAccount::of(this);
    if (const int64_t growth = busy() ? 0 : plain.takeGrowth(); growth > 0) {
        if (plain.isCollectionDue() && !inMarking) {
            reapZeroCountTable();  // most needs no marking
            if (plain.isCollectionDue()) startMarking();
        }
        if (GC* largest = PlainAccount::beyondBudget(); largest && !largest->reserveUsed) {
            largest->collect();
            largest = PlainAccount::beyondBudget();
            if (largest) largest->reportReserveUsed();
        }
        // Marking is through when half of the allowance has been taken once more.
        const double share = std::min(2.0 * double(growth) / double(plain.allowance()), 1.0);
        if (due()) unpaidBytes += uint32_t(share * pageCount * region::kPageSize / (kStep / kStepEvery));
    }
    while (unpaidBytes >= kStepEvery && !busy() && due()) {
        unpaidBytes -= kStepEvery;
        markStep(kStep);
    }
    unpaidBytes %= kStepEvery;
}
