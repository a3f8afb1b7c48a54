#include "media/h264/deblock/edge_filter.h"

#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <random>
#include <vector>

#include "tests/media/h264/guarded_page.h"

namespace {

// Filters one edge that ends at memory which may not be touched, and returns the samples around it.
std::vector<uint8_t> filtered(H264EdgeKernels::Edge kernel, bool isHorizontal, int lines, int reach,
                              ptrdiff_t stride, const uint8_t strengths[4], const H264EdgeThresholds& limits,
                              const std::vector<uint8_t>& samples) {
    static GuardedPage page;
    int width = isHorizontal ? lines : reach, height = isHorizontal ? reach : lines;
    memcpy(page.end() - samples.size(), samples.data(), samples.size());
    kernel(page.end() - width - (height - 1) * stride, stride, strengths, limits);
    return {page.end() - samples.size(), page.end()};
}

TEST(H264EdgeFilter, EverySetGivesTheSameSamples) {
    std::minstd_rand random(11);
    static constexpr uint8_t kStrengths[][4] = {{4, 4, 4, 4}, {3, 3, 3, 3}, {1, 1, 1, 1}, {0, 1, 2, 3},
                                                {2, 0, 0, 1}, {0, 0, 0, 2}, {3, 2, 1, 0}};
    struct Slot {
        const char* name;
        H264EdgeKernels::Edge scalar, sse2, avx2;
        bool isHorizontal;
        int lines, reach;
    };
    const auto &a = h264EdgeKernelsScalar, &b = h264EdgeKernelsSse2, &c = h264EdgeKernelsAvx2;
    const Slot slots[] = {{"luma, vertical", a.luma[0], b.luma[0], c.luma[0], false, 16, 4},
                          {"luma, horizontal", a.luma[1], b.luma[1], c.luma[1], true, 16, 4},
                          {"chroma, vertical", a.chroma[0], b.chroma[0], c.chroma[0], false, 8, 2},
                          {"chroma, horizontal", a.chroma[1], b.chroma[1], c.chroma[1], true, 8, 2}};
    for (const Slot& slot : slots) {
        unsigned changed = 0;
        for (int round = 0; round < 6000; round++) {
            ptrdiff_t stride = std::array{16, 24, 37, 64}[random() % 4];
            int index = round % 8 ? int(16 + random() % 36) : 51;
            H264EdgeThresholds limits = h264EdgeThresholds(index, int(16 + random() % 36), 8);
            const uint8_t* strengths = kStrengths[random() % std::size(kStrengths)];
            // Samples that differ by less and more than the thresholds, up to both ends of their range.
            int spread = 1 + int(random() % unsigned(round % 2 ? limits.beta * 2 : limits.alpha + 2));
            int middle = std::array{0, 128, 255}[random() % 3];
            std::vector<uint8_t> samples(size_t(stride) * 20);
            for (uint8_t& sample : samples) {
                int value = middle + int(random() % unsigned(2 * spread + 1)) - spread;
                sample = uint8_t(round % 16 == 15 ? random() % 2 * 255 : std::clamp(value, 0, 255));
            }
            auto run = [&](H264EdgeKernels::Edge kernel) {
                return filtered(kernel, slot.isHorizontal, slot.lines, slot.reach, stride, strengths, limits,
                                samples);
            };
            std::vector<uint8_t> expected = run(slot.scalar);
            changed += expected != samples;
            ASSERT_EQ(run(slot.sse2), expected) << slot.name << ", SSE2, round " << round;
            if (!__builtin_cpu_supports("avx2")) continue;
            ASSERT_EQ(run(slot.avx2), expected) << slot.name << ", AVX2, round " << round;
        }
        EXPECT_GT(changed, 2000u) << slot.name;
    }
}

// Lines next to each threshold, with the results of the filter's formulas: p2 p1 p0 | q0 q1 q2 between
// equal outer samples.
TEST(H264EdgeFilter, ThresholdsAreExclusive) {
    const H264EdgeThresholds limits{20, 4, {0, 0, 1, 2}, 255};
    struct Case {
        int strength;
        std::array<uint8_t, 8> before, after;
    };
    const Case cases[] = {
        {1, {60, 60, 60, 60, 80, 80, 80, 80}, {60, 60, 60, 60, 80, 80, 80, 80}},  // alpha
        {1, {60, 60, 60, 60, 79, 79, 79, 79}, {60, 60, 60, 62, 77, 79, 79, 79}},  // only p0 and q0 move
        {1, {60, 60, 60, 64, 70, 70, 70, 70}, {60, 60, 60, 64, 70, 70, 70, 70}},  // beta
        {3, {60, 60, 60, 60, 79, 79, 79, 79}, {60, 60, 62, 64, 75, 77, 79, 79}},
        {4, {60, 60, 60, 60, 67, 67, 67, 67}, {60, 60, 60, 62, 65, 67, 67, 67}},  // alpha / 4 + 2
        {4, {60, 60, 60, 60, 66, 66, 66, 66}, {60, 61, 62, 62, 64, 65, 65, 66}},
    };
    for (const Case& test : cases) {
        std::array<uint8_t, 8> line = test.before;
        h264FilterLuma(&line[4], 1, 8, 1, test.strength, limits);
        EXPECT_EQ(line, test.after) << "strength " << test.strength << ", step "
                                    << test.before[4] - test.before[3];
    }
}

}  // namespace
