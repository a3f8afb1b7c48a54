/*
 * Exercises the memory layer from whole pages up to the script thread's stack, each test driving
 * one allocator or container through its public calls. Most tests fill what they got with a
 * recognisable pattern and read it back, so overlapping or moved memory shows up as a wrong value.
 * Blocks are given back and asked for again, and requests that cannot be met must come back as
 * null.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <random>
#include <vector>

#include "memory/edge_record_allocator.h"
#include "memory/guarded_region.h"
#include "memory/page_heap.h"
#include "memory/plain_heap.h"
#include "memory/pointer_map.h"
#include "memory/region.h"
#include "memory/script_thread.h"

namespace {

constexpr uint32_t kPage = region::kPageSize;

TEST(PageHeap, BlocksAreLowAndKnowTheirSize) {
    PageHeap& heap = PageHeap::instance();
    auto* a = static_cast<char*>(heap.allocPages(3, true));
    auto* b = static_cast<char*>(heap.allocPages(2));
    ASSERT_TRUE(a && b);
    EXPECT_TRUE(region::contains(a) && region::contains(b + 2 * kPage - 1));
    EXPECT_EQ(heap.blockSize(a), 3u);
    std::memset(a, 1, 3 * kPage);
    std::memset(b, 2, 2 * kPage);
    EXPECT_EQ(a[3 * kPage - 1], 1);
    heap.freePages(a);
    heap.freePages(b);
    heap.freePages(nullptr);
    // Asking about an address that has been given back is allowed and answers 0 pages.
    EXPECT_EQ(heap.blockSize(a), 0u);
    EXPECT_EQ(heap.allocPages(0x80000), nullptr);
}

TEST(PageHeap, CodeIsWrittenAtOneAddressAndRunAtAnother) {
    for (int round = 0; round < 3; ++round) {  // the addresses are used again
        const PageHeap::CodeRegion code = PageHeap::instance().reserveCodeRegion(100000);
        ASSERT_TRUE(code.run && region::contains(code.run));
        // The second byte differs each round, so bytes left at a reused address from the round
        // before would return the wrong number.
        const unsigned char returnsTheNumber[] = {0xB8, static_cast<unsigned char>(40 + round), 0, 0, 0,
                                                  0xC3};
        std::memcpy(code.write + 4096, returnsTheNumber, sizeof returnsTheNumber);
        EXPECT_EQ(reinterpret_cast<int (*)()>(code.run + 4096)(), 40 + round);
        PageHeap::instance().releaseCodeRegion(code.run, 100000);
    }
}

TEST(GuardedRegion, CommitsWhatItPromisesAndKeepsIt) {
    // Each request adds to what is committed already: 4 pages, then 100 bytes more. The third asks
    // for far more than remains and is cut off at the end of the region, page 11; the fourth finds
    // nothing left to add.
    const std::pair<size_t, size_t> steps[] = {// asked for, and committed then
                                               {4 * kPage, 4 * kPage},
                                               {100, 4 * kPage + 100},
                                               {1 << 30, 11 * kPage},
                                               {1, 11 * kPage}};
    GuardedRegion r;
    ASSERT_NE(r.allocate(10 * kPage), nullptr);
    EXPECT_EQ(r.end - r.base, 11 * kPage);
    size_t filled = 0;
    for (const auto& [wanted, committed] : steps) {
        SCOPED_TRACE(wanted);
        EXPECT_EQ(r.commit(wanted), r.base + committed);
        EXPECT_EQ(r.committedEnd, r.base + committed);
        // Page n was filled with n + 1. Committing more must neither move nor clear those bytes.
        for (size_t i = 0; i < filled; ++i) ASSERT_EQ(r.base[i], char(i / kPage + 1));
        for (; filled < committed; ++filled) r.base[filled] = char(filled / kPage + 1);
    }
    // The two arguments are offsets of a start and an end. Page 2 alone lies wholly between them
    // and reads as zero afterwards; pages 1 and 3 are each cut by a byte or more and keep their 2
    // and 4.
    r.discard(kPage + 1, 4 * kPage - 1);  // whole pages only
    EXPECT_EQ(r.base[2 * kPage - 1], 2);
    EXPECT_EQ(r.base[2 * kPage], 0);
    EXPECT_EQ(r.base[3 * kPage], 4);
    r.release();
    EXPECT_EQ(r.base, nullptr);
    EXPECT_EQ(GuardedRegion().allocate(SIZE_MAX - 10), nullptr);
}

TEST(PointerMap, FollowsAnOrdinaryMap) {
    PointerMap map;
    std::map<uintptr_t, uintptr_t> model;
    std::mt19937 random(3);
    auto p = [](uintptr_t n) { return reinterpret_cast<void*>(n); };
    for (int i = 0; i < 100000; ++i) {
        // Just 700 keys, the multiples of 8 from 8 to 5600, so that puts, removals and lookups
        // keep meeting the same entries. Null is never used as a key.
        uintptr_t key = (1 + random() % 700) * 8, value = random();
        switch (random() % 4) {
            case 0:
                map.remove(p(key));
                model.erase(key);
                break;
            case 1:
                map.put(p(key), p(value));
                model[key] = value;
                break;
            default: {
                auto found = model.find(key);
                ASSERT_EQ(map.get(p(key)), found == model.end() ? nullptr : p(found->second));
            }
        }
        if (i % 5000 == 0) {
            // The filter keeps entries for which the function returns true, whereas erase_if drops
            // them, hence the opposite conditions. One possible key in six is a multiple of 48.
            map.filter([](const void* k, void*) { return reinterpret_cast<uintptr_t>(k) % 48 != 0; });
            std::erase_if(model, [](auto& e) { return e.first % 48 == 0; });
        }
        ASSERT_EQ(map.size(), model.size());
    }
}

TEST(EdgeRecords, AreDistinctAndUsedAgain) {
    EdgeRecordAllocator edges(44);
    for (int round = 0; round < 3; ++round) {
        std::vector<uint32_t*> out(20000 * (round + 1));
        for (uint32_t i = 0; i < out.size(); ++i) {
            out[i] = static_cast<uint32_t*>(edges.take());
            ASSERT_NE(out[i], nullptr);
            // Eleven words fill the 44 bytes exactly. Overlapping records would spoil the first or
            // the last word, which are compared once all are taken.
            std::fill_n(out[i], 11, i);
        }
        for (uint32_t i = 0; i < out.size(); ++i) ASSERT_TRUE(out[i][0] == i && out[i][10] == i);
        if (round % 2) {
            for (uint32_t* r : out) edges.give(r);
            continue;
        }
        for (size_t i = 0; i < out.size(); ++i) {  // in lists of 1,000
            // The link to the next record goes into the first bytes of the record itself. Sizes
            // are multiples of 1,000, so the last record gets null and out[i + 1] stays within the
            // vector.
            void* const next = i % 1000 == 999 ? nullptr : out[i + 1];
            std::memcpy(out[i], &next, sizeof next);
        }
        for (size_t i = 0; i < out.size(); i += 1000) edges.giveList(out[i]);
    }
}

TEST(EdgeRecords, EndAtALimitAndBeginAgain) {
    EdgeRecordAllocator edges(64);
    std::vector<void*> out;
    while (void* record = edges.take()) {
        out.push_back(record);
        // Stops the loop should the allocator never report its limit.
        ASSERT_LT(out.size(), size_t{1} << 23);
    }
    for (void* record : out) edges.give(record);
    EXPECT_NE(edges.take(), nullptr);
}

TEST(PlainHeap, RefusesWhatCannotBe) {
    EXPECT_EQ(allocBytes(0x40000000), nullptr);
    EXPECT_EQ(allocArray<uint64_t>(SIZE_MAX / 4), nullptr);
    EXPECT_EQ(allocArray(SIZE_MAX, 2), nullptr);
    char* p = allocBytes(10);
    ASSERT_NE(p, nullptr);
    delete[] p;
}

__attribute__((noinline)) int recurse(int depth) {
    char frame[4096];
    // Makes the compiler assume that the array is read, so every level really occupies its 4096
    // bytes. A depth above 1500 therefore means more than 6 million bytes of stack.
    asm volatile("" ::"r"(frame) : "memory");
    return script_thread::stackExhausted() ? depth : recurse(depth + 1);
}

TEST(ScriptThread, StackIsLowAndItsLimitLeavesRoom) {
    int local = 0;
    EXPECT_TRUE(region::contains(&local));
    EXPECT_TRUE(script_thread::isCurrent());
    EXPECT_GT(recurse(0), 1500);
    bool nested = false;
    // The test is on the script thread already, so this call is a nested one; it has to finish
    // before it returns, as the flag is read at once.
    runOnScriptThread([&] { nested = script_thread::isCurrent(); });
    EXPECT_TRUE(nested);
}

}  // namespace
