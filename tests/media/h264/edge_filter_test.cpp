/*
 * Compares the vector versions of the deblocking kernels with the scalar one on random samples,
 * and checks the scalar luma filter against results worked out by hand. The random test draws
 * thresholds, strengths and samples, lets filtered run one kernel on a copy in guarded memory, and
 * compares everything that comes back. The scalar result is the reference there, so only the
 * second test can tell that the formulas themselves are right.
 */
#include "media/h264/kernels/edge_filter.h"

#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <random>
#include <vector>

#include "tests/media/h264/guarded_page.h"
#include "tests/media/h264/vector_sets.h"

namespace {

struct Slot {
    const char* name;
    bool isLuma, isHorizontal;
};

// Filters one edge that ends at memory which may not be touched, and returns the samples around it. Cb lies
// eight samples to the left of Cr.
std::vector<uint8_t> filtered(const H264EdgeKernels& kernels, Slot slot, ptrdiff_t stride, uint32_t strengths,
                              const H264EdgeThresholds limits[2], const std::vector<uint8_t>& samples) {
    // One page serves all calls, and each call overwrites its tail before filtering, so no result
    // depends on an earlier one.
    static GuardedPage page;
    int lines = slot.isLuma ? 16 : 8, reach = slot.isLuma ? 4 : 2;
    int width = slot.isHorizontal ? lines : reach, height = slot.isHorizontal ? reach : lines;
    memcpy(page.end() - samples.size(), samples.data(), samples.size());
    // The first sample behind the edge, placed so that the last one the filter may reach is the
    // page's last byte. For a vertical luma edge that is 4 samples and 15 strides before the end.
    uint8_t* q = page.end() - width - (height - 1) * stride;
    if (slot.isLuma) {
        kernels.luma[slot.isHorizontal](q, stride, strengths, limits[0]);
    } else {
        kernels.chroma[slot.isHorizontal]({q - 8, q}, stride, strengths, limits[0], limits[1]);
    }
    // The whole area is returned, so a write outside the edge's own samples shows up as a
    // difference too.
    return {page.end() - samples.size(), page.end()};
}

TEST(H264EdgeFilter, EverySetGivesTheSameSamples) {
    std::minstd_rand random(11);
    // Four strengths to a word, one in each byte. Strength 4 comes only in all four at once, while
    // the weaker ones and 0 are mixed.
    static constexpr uint32_t kStrengths[] = {0x04040404, 0x03030303, 0x01010101, 0x03020100,
                                              0x01000002, 0x02000000, 0x00010203};
    const Slot slots[] = {{"luma, vertical", true, false},
                          {"luma, horizontal", true, true},
                          {"chroma, vertical", false, false},
                          {"chroma, horizontal", false, true}};
    for (const Slot& slot : slots) {
        unsigned changed = 0;
        for (int round = 0; round < 6000; round++) {
            ptrdiff_t stride = std::array{16, 24, 37, 64}[random() % 4];
            // From 16 to 51. The standard's thresholds are zero below 16, where nothing would be
            // filtered and the remainder by beta * 2 below would divide by zero.
            auto index = [&] { return int(16 + random() % 36); };
            const H264EdgeThresholds both[2] = {h264EdgeThresholds(round % 8 ? index() : 51, index(), 8),
                                                h264EdgeThresholds(index(), index(), 8)};
            const H264EdgeThresholds& limits = both[0];
            uint32_t strengths = kStrengths[random() % std::size(kStrengths)];
            // Samples that differ by less and more than the thresholds, up to both ends of their range.
            int spread = 1 + int(random() % unsigned(round % 2 ? limits.beta * 2 : limits.alpha + 2));
            // Around 0 and 255 about half of the values are clamped, which tests the ends of the
            // range.
            int middle = std::array{0, 128, 255}[random() % 3];
            std::vector<uint8_t> samples(size_t(stride) * 20);
            for (uint8_t& sample : samples) {
                int value = middle + int(random() % unsigned(2 * spread + 1)) - spread;
                // Every sixteenth round has nothing but 0 and 255, the hardest steps there can be.
                sample = uint8_t(round % 16 == 15 ? random() % 2 * 255 : std::clamp(value, 0, 255));
            }
            auto run = [&](const H264Kernels& kernels) {
                return filtered(kernels.edge, slot, stride, strengths, both, samples);
            };
            std::vector<uint8_t> expected = run(h264KernelsScalar);
            // Counts the rounds in which the filter did something; without this the test would
            // also pass if the thresholds stopped every edge.
            changed += expected != samples;
            for (const VectorSet& set : vectorSets())
                ASSERT_EQ(run(set.kernels), expected) << slot.name << ", " << set.name << ", round " << round;
        }
        EXPECT_GT(changed, 2000u) << slot.name;
    }
}

// Lines next to each threshold, with the results of the filter's formulas: p2 p1 p0 | q0 q1 q2 between
// equal outer samples.
TEST(H264EdgeFilter, ThresholdsAreExclusive) {
    // Alpha is 20 and beta 4, and the list gives the clipping value for each strength below 4: 0
    // for strength 1 and 2 for strength 3.
    const H264EdgeThresholds limits{20, 4, {0, 0, 1, 2}, 255};
    struct Case {
        int strength;
        std::array<uint8_t, 8> before, after;
    };
    // In the fourth case the step of 19 asks for a change of 7. The clipping value 2 grows by one
    // for each flat side, so p0 and q0 move by 4, to 64 and 75, while p1 and q1 move by 2.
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
        // line[4] is q0, the first sample behind the edge; the filter reaches four samples to
        // either side of it.
        h264FilterLuma(&line[4], 1, 8, 1, test.strength, limits);
        EXPECT_EQ(line, test.after) << "strength " << test.strength << ", step "
                                    << test.before[4] - test.before[3];
    }
}

}  // namespace
