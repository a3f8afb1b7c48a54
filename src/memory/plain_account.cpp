/*
 * Counts plain memory for each collector and judges when it is too much. Changes gather in
 * here_.unsettled until settle adds them to an account's total, which swept and takeGrowth compare
 * with earlier readings. beyondBudget and makeRoomFor repeat their test after each successful
 * dropSpare, until the use fits or nothing more can be dropped. If operator new fails, the handler
 * tries to make room in the same way before it gives up the reserve.
 */
#include "memory/plain_account.h"

#include <malloc.h>
#include <sys/resource.h>
#include <unistd.h>
#include <cassert>

#include <algorithm>
#include <cstdlib>
#include <new>

#include "memory/large_blocks.h"
#include "memory/script_thread.h"

namespace {

// With 16 GiB of memory and no address limit this is 8 GiB; an address limit of 8 GiB makes it
// min(16, 4) / 2 = 2 GiB.
int64_t halfOfMemory() {
    const int64_t memory = int64_t{sysconf(_SC_PHYS_PAGES)} * sysconf(_SC_PAGESIZE);
    rlimit limit = {};
    getrlimit(RLIMIT_AS, &limit);
    // Of limited addresses the region and the libraries take a good half.
    return static_cast<int64_t>(std::min<uint64_t>(memory, limit.rlim_cur / 2) / 2);
}

// Given up when the system refuses memory, so that the program can go on while the largest movie ends.
class Reserve {
  public:
    static bool fill() {
        constexpr size_t kSize = 32 << 20;  // costs nothing until it is used
        if (!block_) block_ = std::malloc(kSize);
        return block_;
    }
    // operator new tries again whenever its handler returns, so this must free something or throw.
    // The exchange lets only one thread free the block.
    static void giveUp() {
        if (PlainAccount::makeRoom()) return;
        void* const block = block_.exchange(nullptr);
        if (!block) throw std::bad_alloc();
        std::free(block);
    }

  private:
    static inline std::atomic<void*> block_ = nullptr;
};

}  // namespace

int64_t PlainAccount::budget = halfOfMemory();

void PlainAccount::open(GC* gc) {
    assert(script_thread::isCurrent());
    std::set_new_handler(Reserve::giveUp);
    // One whose last blocks have gone, but for what threads have not settled.
    PlainAccount* account = all_;
    while (account && (account->gc_ || std::abs(account->bytes()) > kStep)) account = account->next_;
    if (!account) {
        account = new PlainAccount;
        account->next_ = std::exchange(all_, account);
    }
    account->gc_ = gc;
    account->swept();
}

PlainAccount& PlainAccount::of(const GC* gc) {
    // The collector must have an open account, as the loop has no other end.
    PlainAccount* account = all_;
    while (account->gc_ != gc) account = account->next_;
    return *account;
}

PlainAccount* PlainAccount::enter(PlainAccount* account) {
    // What has gathered so far belongs to the account being left, so it is settled before the
    // switch.
    settle();
    return std::exchange(here_.account, account);
}

void PlainAccount::add(int64_t bytes) {
    // Only the sum matters and no other data depends on its order, so relaxed is enough.
    bytes_.fetch_add(bytes, std::memory_order_relaxed);
}

void PlainAccount::settle() {
    PlainAccount* const account = here_.account;
    const int64_t bytes = std::exchange(here_.unsettled, 0);
    if (bytes) account->add(bytes);
}

int64_t PlainAccount::allowance() const {
    constexpr int64_t kLeast = 32 << 20;
    // 100 MiB after the last sweep allow 50 MiB, and 40 MiB allow the least, 32 MiB.
    return std::max(afterSweep_ / 2, kLeast);
}

void PlainAccount::swept() {
    assert(script_thread::isCurrent());
    constexpr int64_t kMuch = 64 << 20;
    if (unreturned() > kMuch) {
        malloc_trim(0);
        // The peak starts again from the present total once free memory has been handed back.
        most_ = bytes();
    }
    afterSweep_ = seen_ = bytes();
}

int64_t PlainAccount::takeGrowth() {
    assert(script_thread::isCurrent());
    const int64_t now = bytes();
    most_ = std::max(most_, now);
    afterSweep_ = std::min(afterSweep_, now);  // what goes without a sweep makes no room for garbage
    // Growth since the last call or sweep, negative when memory has shrunk.
    return now - std::exchange(seen_, now);
}

PlainAccount::Use PlainAccount::use() {
    assert(script_thread::isCurrent());
    Use use;
    for (PlainAccount* account = all_; account; account = account->next_) {
        // An account without a collector may still hold bytes but counts in neither result. With
        // none open, largest stays null.
        if (!account->gc_) continue;
        use.together += account->bytes();
        if (!use.largest || account->bytes() > use.largest->bytes()) use.largest = account;
    }
    return use;
}

GC* PlainAccount::beyondBudget() {
    for (;;) {
        const auto [largest, together] = use();
        const bool isTooLarge = largest->bytes() > budget;
        // With a budget of 8 GiB one collector may hold 8 and all together 12, and the reserve
        // must be in place as well.
        if (!isTooLarge && together <= budget / 2 * 3 && Reserve::fill()) return nullptr;
        if (!dropSpare || !dropSpare(isTooLarge ? largest->gc_ : nullptr)) return largest->gc_;
    }
}

bool PlainAccount::makeRoomFor(int64_t bytes) {
    // Stays below the limits of beyondBudget: a budget of 8 GiB allows 7 for one and 10.5
    // together.
    const int64_t most = budget / 8 * 7;
    for (;;) {
        const PlainAccount* const account = current();
        const bool isTooLarge = bytes + (account ? account->bytes() : 0) > most;
        if (!isTooLarge && use().together + bytes <= most / 2 * 3) return true;
        if (!dropSpare || !dropSpare(isTooLarge && account ? account->gc_ : nullptr)) return false;
    }
}

bool PlainAccount::makeRoom() {
    // Large blocks may be dropped from any thread, dropSpare only runs on the script thread.
    return large_blocks::drop() || (script_thread::isCurrent() && dropSpare && dropSpare(nullptr));
}
