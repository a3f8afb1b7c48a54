/*
 * Checks how plain memory, taken with new, standard containers or the block functions, is charged
 * to the collector whose Scope is in force, and how those charges drive collection. A Scope
 * selects the account, gc.step() gives the collector its chance to act, and bytes() shows the
 * result. Other tests watch the process itself, through its resident memory and page faults.
 * Several change static settings such as GC::secondsOfRest and PlainAccount::budget, which must be
 * put back for the tests that follow.
 */
#include "memory/plain_account.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <fstream>
#include <memory>
#include <numeric>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "memory/plain_blocks.h"
#include "memory/sanitizers.h"
#include "tests/memory/collected_fixture.h"

namespace {

constexpr int64_t kMegabyte = 1 << 20;

// Nothing but a collection frees it.
struct Picture : GCFinalizable {
    explicit Picture(size_t size) : pixels(new char[size]) {}
    std::unique_ptr<char[]> pixels;
};

TEST(PlainAccount, GetsBackWhatItGaveWhoeverFreesIt) {
    GC ours, other;
    const auto megabytes = [](const GC& gc) {
        // Rounds to the nearest megabyte, so small extra allocations and bookkeeping do not
        // disturb the sums.
        return (PlainAccount::of(&gc).bytes() + kMegabyte / 2) / kMegabyte;
    };
    std::unique_ptr<char[]> bytes, fromThread;
    std::vector<double> numbers;
    struct alignas(64) Line {
        char bytes[64];
    };
    std::unique_ptr<Line[]> lines;
    void* zeroes;
    {
        const PlainAccount::Scope work(&ours);
        bytes = std::make_unique<char[]>(3 * kMegabyte);
        numbers.resize(kMegabyte / 2);
        lines = std::make_unique<Line[]>(5 * kMegabyte / sizeof(Line));
        zeroes = allocZeroed(2 * kMegabyte);
        // A new thread does not run inside this block's Scope by itself; the wrapper from
        // sharing() carries the account over, so the 7 MB count as ours.
        std::thread(PlainAccount::sharing([&] { fromThread.reset(new char[7 * kMegabyte]); })).join();
        {
            const PlainAccount::Scope inner(&other);
            // Resizing under another Scope moves the whole charge: 2 MB leave the first account
            // and 6 MB enter the second.
            zeroes = resizeBlock(zeroes, 6 * kMegabyte);
            fromThread[0] = 1;
        }
    }
    // Allocated while no Scope is in force, so it appears in neither sum.
    const std::string outside(9 * kMegabyte, ' ');
    EXPECT_EQ(megabytes(ours), 3 + 4 + 5 + 7);
    EXPECT_EQ(megabytes(other), 6);

    const PlainAccount::Scope work(&other);
    // Freed on a thread without a Scope, and the rest below under the other collector's. Each
    // block must still be taken off the account that paid for it, which brings ours to 0 and
    // leaves the other at 6.
    std::thread([&] { bytes.reset(); }).join();
    numbers = std::vector<double>();
    lines.reset();
    fromThread.reset();
    EXPECT_EQ(megabytes(ours), 0);
    EXPECT_EQ(megabytes(other), 6);
    ::operator delete[](zeroes);
}

TEST(PlainAccount, GarbageGoesBeforeItsPlainMemoryFillsTheMachine) {
    GC gc;
    const PlainAccount::Scope work(&gc);
    Roots roots(&gc);
    // Returns the highest charge seen after any step, in megabytes. Every frame makes ten pictures
    // in the same root, so each one turns into garbage as soon as the next replaces it.
    const auto most = [&](int frames, int64_t size) {
        int64_t result = 0;
        for (int i = 0; i < frames; ++i) {
            away([&] {
                for (int k = 0; k < 10; ++k) roots.held[0] = gcNew<Picture>(&gc, 0, size);
            });
            gc.step();
            result = std::max(result, PlainAccount::of(&gc).bytes());
        }
        return result / kMegabyte;
    };
    // 200 frames of ten 8 MB pictures allocate 16,000 MB in all, so staying below 150 takes many
    // collections along the way.
    EXPECT_LT(most(200, 8 * kMegabyte), 150);
    EXPECT_LT(most(3000, 64 << 10), 100);
    // Much that lives takes longer to mark.
    std::vector<char> large(300 * kMegabyte);
    auto** lists = static_cast<void**>(gc.calloc(100000, sizeof(void*), GC::kRecord));
    // Rooted before it is filled, so the blocks already made stay reachable while later ones are
    // allocated. It uses held[1] because most() overwrites held[0]. The limit of 700 below
    // includes the 300 MB vector.
    roots.held[1] = lists;
    for (int i = 0; i < 100000; ++i) lists[i] = gc.alloc(1000, GC::kRecord);
    EXPECT_LT(most(100, 8 * kMegabyte), 700);
}

TEST(PlainAccount, AMovieAtRestLosesWhatItHasLetGoOf) {
    GC gc;
    const PlainAccount::Scope work(&gc);
    Roots roots(&gc);
    const double usual = std::exchange(GC::secondsOfRest, -1);
    away([&] {
        for (void*& held : roots.held) held = gcNew<Picture>(&gc, 0, 25 * kMegabyte);
    });
    // With every picture still held, a full collection may free none of them. After the roots are
    // cleared, steps alone have to bring the charge down.
    gc.collect();
    EXPECT_GE(PlainAccount::of(&gc).bytes(), 200 * kMegabyte);
    std::ranges::fill(roots.held, nullptr);
    for (int i = 0; i < 100; ++i) gc.step();
    EXPECT_LT(PlainAccount::of(&gc).bytes(), 60 * kMegabyte);
    GC::secondsOfRest = usual;
}

#ifndef ZINDO_ADDRESS_SANITIZER  // which keeps what is freed for a while
TEST(PlainAccount, FreeMemoryGoesBackToTheSystemAsOftenAsThereIsMuch) {
    GC gc;
    const PlainAccount::Scope work(&gc);
    const double usual = std::exchange(GC::secondsOfRest, -1);
    const auto inUse = [] {  // of the machine's memory, in megabytes
        int64_t all, resident;
        // The second field of statm is the number of resident pages, taken here as 4096 bytes
        // each.
        std::ifstream("/proc/self/statm") >> all >> resident;
        return resident * 4096 / kMegabyte;
    };
    const int64_t before = inUse();
    for (int turn = 0; turn < 3; ++turn) {
        std::vector<std::unique_ptr<char[]>> pieces(400), others;
        for (auto& piece : pieces) {
            // The parentheses zero the array, which touches its pages and makes them resident: 400
            // halves make 200 MB, of which at least 180 must show.
            piece.reset(new char[kMegabyte / 2]());
            others.emplace_back(new char[1000]);  // lie between them, and stay
        }
        gc.step();
        EXPECT_GT(inUse(), before + 180);
        pieces.clear();
        gc.step();  // nothing is left for a collection to free
        for (int i = 0; i < 10; ++i) gc.step();
        EXPECT_LT(inUse(), before + 90) << turn;
    }
    GC::secondsOfRest = usual;
}

TEST(PlainBlocks, PicturesThatAreMadeAnewNeedNoFreshMemory) {
    // Counts the minor page faults while a string of this size is filled. 50 MB span 12,800 pages
    // of 4096 bytes, so fewer than 3000 faults means that most of the memory was reused. The call
    // before the loop provides that memory.
    const auto pagesTouched = [](size_t size) {
        rusage before, after;
        getrusage(RUSAGE_SELF, &before);
        const std::string pixels(size, 'x');
        getrusage(RUSAGE_SELF, &after);
        return after.ru_minflt - before.ru_minflt;
    };
    pagesTouched(50 << 20);
    for (const size_t size : {50, 51, 53, 55, 50}) EXPECT_LT(pagesTouched(size << 20), 3000) << size;
}
#endif

TEST(PlainBlocks, KeepTheirContentWhateverTheirSizeBecomes) {
    constexpr size_t kSizes[] = {1000, 900'000, 1 << 20, 1'500'000, 9 << 20, 8 << 20, 3 << 20, 100, 5 << 20};
    char* block = static_cast<char*>(resizeBlock(nullptr, 100));
    std::iota(block, block + 100, 'a');
    for (const size_t size : kSizes) {
        block = static_cast<char*>(resizeBlock(block, size));
        // Writes to the middle and the end prove that the new size is usable. Even at 100 bytes
        // these are bytes 50 and 99, clear of the first 50 that are compared.
        block[size - 1] = block[size / 2] = 1;
        for (int i = 0; i < 50; ++i) ASSERT_EQ(block[i], char('a' + i)) << size;
        const std::unique_ptr<char[]> zeroed(static_cast<char*>(allocZeroed(size)));
        EXPECT_EQ(std::count(&zeroed[0], &zeroed[size], 0), ptrdiff_t(size));
        std::fill_n(zeroed.get(), size, char(7));  // the next one may get this memory
    }
    operator delete[](block);
}

TEST(PlainAccount, WhoHoldsTooMuchIsToldAloneAndMayGoOnAfterwards) {
    // Static, so that the lambda below can reach it without a capture.
    static std::vector<Player*> stopped;
    const auto stop = [](Player* player) { stopped.push_back(player); };
    const auto asPlayer = [](int* p) { return reinterpret_cast<Player*>(p); };
    int one, two;
    GC large(asPlayer(&one)), small(asPlayer(&two));
    large.onReserveUsed = small.onReserveUsed = stop;
    const int64_t usual = std::exchange(PlainAccount::budget, 100 * kMegabyte);
    // The returned vector stays charged to this collector for as long as the caller keeps it; the
    // step gives the collector an occasion to call onReserveUsed.
    const auto take = [](GC& gc, int64_t size) {
        const PlainAccount::Scope work(&gc);
        std::vector<char> bytes(size);
        gc.step();
        return bytes;
    };

    auto first = take(large, 90 * kMegabyte), second = take(small, 50 * kMegabyte);
    EXPECT_TRUE(stopped.empty());
    // The charges reach 90 + 50 + 20 = 160 MB during this step. Although the small one is running,
    // the one holding most is told.
    take(small, 20 * kMegabyte);  // together they hold more than there is room for
    EXPECT_EQ(stopped, std::vector{large.player});
    stopped.clear();
    first = std::vector<char>();
    large.collect();
    // The first 90 MB are gone, so now the small one is the large holder, with 50 + 60 = 110 MB
    // against a budget of 100.
    const auto third = take(small, 60 * kMegabyte);
    EXPECT_EQ(stopped, std::vector{small.player});
    PlainAccount::budget = usual;
}

}  // namespace
