#include "memory/region.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <random>
#include <vector>

// Which pages come first. This is a program of its own: a collector of other tests would leave its reserve
// among them, and needs the places kept clear that are given up here.

namespace {

constexpr uint32_t kPage = region::kPageSize;

char* at(uint32_t address) {
    return reinterpret_cast<char*>(uintptr_t{address});
}

// Runs of all lengths come and go: no two overlap, those asked for clean read as zero, and each is the lowest
// gap that was long enough.
TEST(Region, HandsOutTheLowestRunOfPages) {
    region::keepClearOf({});
    std::mt19937 random(7);
    std::map<uint32_t, uint32_t> taken;  // address to pages
    uint32_t first = region::takePages(region::Zone::kCollected, 1, false);
    taken[first] = 1;
    for (int i = 0; i < 20000; ++i) {
        if (taken.size() > 400 || (taken.size() > 1 && random() % 2)) {
            auto run = std::next(taken.begin(), 1 + random() % (taken.size() - 1));
            region::givePages(run->first, run->second);
            taken.erase(run);
            if (i % 100 == 0) region::trim();
            continue;
        }
        uint32_t count = random() % 4 ? 1 + random() % 4 : 1 + random() % 200;
        bool zeroed = random() % 2;
        uint32_t lowest = 0;
        for (auto run = taken.begin(); run != taken.end(); ++run) {
            uint32_t end = run->first + run->second * kPage;
            auto next = std::next(run);
            if (next == taken.end() || next->first - end >= count * kPage) {
                lowest = end;
                break;
            }
        }
        uint32_t address = region::takePages(region::Zone::kCollected, count, zeroed);
        ASSERT_EQ(address, lowest) << count << " pages, operation " << i;
        for (uint32_t p = 0; p < count; ++p) {
            char* page = at(address + p * kPage);
            bool clean = std::all_of(page, page + kPage, [](char c) { return c == 0; });
            ASSERT_TRUE(clean || !zeroed);
            std::memset(page, 0x55, kPage);
        }
        taken[address] = count;
    }
    for (auto [address, count] : taken) region::givePages(address, count);
}

// Also when here and there a page stays in use.
TEST(Region, GivesMemoryBackThatIsNoLongerInUse) {
    constexpr uint32_t kCount = (96 << 20) / kPage, kStaysEvery = (1 << 20) / kPage;
    const uint32_t begin = region::takePages(region::Zone::kCollected, kCount, false);
    std::memset(at(begin), 1, size_t{kCount} * kPage);
    for (uint32_t i = 0; i < kCount; i += kStaysEvery)
        region::givePages(begin + (i + 1) * kPage, kStaysEvery - 1);

    const auto pagesWithMemory = [&] {
        std::vector<unsigned char> hasMemory(kCount);
        mincore(at(begin), size_t{kCount} * kPage, hasMemory.data());
        return std::ranges::count_if(hasMemory, [](unsigned char page) { return page & 1; });
    };
    constexpr int kTries = 600;
    int tries = 0;
    for (region::trim(); pagesWithMemory() > kCount / 4 && ++tries < kTries; region::trim()) usleep(100000);
    EXPECT_LT(tries, kTries);
    for (uint32_t i = 0; i < kCount; i += kStaysEvery) {
        EXPECT_EQ(*at(begin + i * kPage), 1);
        region::givePages(begin + i * kPage, 1);
    }
}

TEST(Region, StaysClearOfWhatPlainMemoryLooksLike) {
    const auto lowest = [] {
        const uint32_t page = region::takePages(region::Zone::kCollected, 1, false);
        region::givePages(page, 1);
        return page;
    };
    region::keepClearOf({});
    const uint32_t before = lowest(), left = region::collectedPagesLeft();
    constexpr uint32_t kSize = 64 << 20;
    const region::Place places[] = {{uintptr_t{0x560000000000} + before - kPage, kSize + 1},
                                    {uintptr_t{0x7F0000000000} + before, 2}};
    region::keepClearOf(places);
    EXPECT_EQ(lowest(), before + kSize);
    EXPECT_EQ(region::collectedPagesLeft(), left);

    // Blocks that find room nowhere else do lie there.
    std::vector<uint32_t> taken;
    constexpr uint32_t kRun = 32 << 20;
    while (uint32_t run = region::takePages(region::Zone::kCollected, kRun / kPage, false))
        taken.push_back(run);
    EXPECT_EQ(std::ranges::count(taken, before), 1);
    for (uint32_t run : taken) region::givePages(run, kRun / kPage);
    region::keepClearOf({});
    EXPECT_EQ(lowest(), before);
}

}  // namespace
