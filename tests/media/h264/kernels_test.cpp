/*
 * Checks the sample kernels for prediction and residuals. The vector versions must match the
 * scalar ones bit for bit: for prediction, compare runs both on the same source at the end of a
 * guarded page, and for residuals both get the same random coefficients. That says nothing about
 * whether the scalar code is right, so the inverse transforms are also compared with a
 * floating-point calculation from their basis functions. Random numbers come from generators with
 * fixed seeds, so a failure can be repeated.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <random>

#include "media/h264/kernels/tables.h"
#include "tests/media/h264/guarded_page.h"
#include "tests/media/h264/vector_sets.h"

namespace {

constexpr ptrdiff_t kStride = 37;  // odd, so that rows lie anywhere

class H264InterKernelsTest : public testing::Test {
  protected:
    // Runs a kernel of all sets on the same samples. `behind` are the rows and columns it needs behind the
    // block; the source ends with the last byte that it may read.
    template <class Run>
    void compare(int width, int height, int behind, Run run) {
        // Patterns 0 and 1 are random values and the others only 0 and 255; for the luma filter, 6
        // and 7 also get a peak.
        for (int pattern = 0; pattern < 8; pattern++) {
            uint8_t* lastRow = page.end() - (width + behind + kH264RowSpare);
            // Goes back from the last row that may be read to the block's first row, so reading
            // one row or column too many behind it hits the forbidden page.
            uint8_t* source = lastRow - (height - 1 + behind) * kStride;
            // Starts two rows and two columns early, because the luma filter reads that far in
            // front of the block.
            for (uint8_t* sample = source - 2 * kStride - 2; sample < page.end(); sample++) {
                *sample = pattern < 2 ? uint8_t(random()) : random() % 2 ? 255 : 0;
            }
            if (pattern >= 6 && behind == 3) makePeak(source, pattern == 6);
            // Random content around the block lets the comparison notice writes outside it. Each
            // run starts from the same copy, since some kernels also read their target.
            std::array<uint8_t, 16 * kStride + 16> before;
            for (auto& sample : before) sample = uint8_t(random());
            auto expected = before;
            run(h264KernelsScalar.inter, expected.data(), source);
            for (const VectorSet& set : vectorSets()) {
                auto result = before;
                run(set.kernels.inter, result.data(), source);
                EXPECT_TRUE(result == expected) << set.name << ", " << width << "x" << height;
            }
        }
    }

    // The samples that give the largest or the smallest sums of the filter in both directions.
    static void makePeak(uint8_t* source, bool isHigh) {
        // The six taps are 1, -5, 20, 20, -5, 1 at offsets -2 to 3, so the negative ones are at -1
        // and 2.
        auto isPositive = [](int tap) { return tap != -1 && tap != 2; };
        for (int y = -2; y < 4; y++) {
            for (int x = -2; x < 4; x++)
                source[y * kStride + x] = (isPositive(x) == isPositive(y)) == isHigh ? 255 : 0;
        }
    }

    GuardedPage page;
    std::minstd_rand random{5};
};

TEST_F(H264InterKernelsTest, EverySetGivesTheSameSamples) {
    for (int slot = 0; slot < 4; slot++) {
        // 16, 8, 4 and 2. Luma has no kernel for 2 and chroma none for 16, hence the conditions on
        // slot and the index slot - 1 below.
        int width = 16 >> slot;
        for (int height : {2, 4, 8, 16}) {
            for (int fraction = 0; fraction < 16 && slot < 3; fraction++) {
                SCOPED_TRACE("luma " + std::to_string(fraction));
                // Three rows and columns behind the block are what the six taps need.
                compare(width, height, 3,
                        [&](const H264InterKernels& kernels, uint8_t* to, const uint8_t* from) {
                            kernels.luma[slot][fraction](to, kStride, from, kStride, height);
                        });
            }
            for (int fraction = 0; fraction < 64 && slot; fraction++) {
                SCOPED_TRACE("chroma " + std::to_string(fraction));
                // Both chroma blocks lie in the same rows, 16 samples apart, so the compared area
                // is 16 wider than one block and ends with the second.
                compare(16 + width, height, 1,
                        [&](const H264InterKernels& kernels, uint8_t* to, const uint8_t* from) {
                            kernels.chroma[slot - 1]({to, to + 16}, kStride, {from, from + 16}, kStride,
                                                     height, fraction % 8, fraction / 8);
                        });
            }
            // One share is negative, and 128 is just too large for a signed byte.
            for (int share : {32, -64, 21, 128}) {
                compare(width, height, 0,
                        [&](const H264InterKernels& kernels, uint8_t* to, const uint8_t* from) {
                            kernels.blend[slot](to, kStride, from, kStride, height, share);
                        });
            }
            // Shift 0 leaves nothing to round, the weights reach both ends of their range, and 32
            // with 32 at shift 5 is the plain average.
            for (auto [shift, weight0, weight1, offset] : {std::array{0, 1, 1, -128},
                                                           {7, 127, -128, 127},
                                                           {5, -128, 127, -3},
                                                           {7, 128, 127, -128},
                                                           {5, 32, 32, 0}}) {
                compare(width, height, 0,
                        [&](const H264InterKernels& kernels, uint8_t* to, const uint8_t* from) {
                            kernels.weight[slot](to, kStride, height, shift, weight0, offset);
                            // Works on what the line above has just written, so one comparison
                            // covers both kernels.
                            kernels.biWeight[slot](to, kStride, from, kStride, height, shift, weight0,
                                                   weight1, offset);
                        });
            }
        }
    }
}

TEST(H264Residual, TheInverseTransformsFollowTheirMatrices) {
    // Columns of the ideal transforms; rounding inside the integer versions costs at most one step.
    auto basis = [](int size, int k, int i) {
        static constexpr double kHalf4[4][4] = {
            {1, 1, 1, 1}, {1, .5, -.5, -1}, {1, -1, -1, 1}, {.5, -1, 1, -.5}};
        static constexpr double kHalf8[4] = {1.5, 1.25, .75, .375};
        if (size == 4) return kHalf4[k][i];
        if (k % 2 == 0)
            return k == 0 ? 1.0
                   : k == 4
                       ? (i % 4 == 0 || i % 4 == 3 ? 1.0 : -1.0)
                       : [&] {
                             static constexpr double kRow2[4] = {1, .5, -.5, -1}, kRow6[4] = {.5, -1, 1, -.5};
                             // The second half mirrors the first: sample 5 has the value of sample
                             // 2.
                             return (k == 2 ? kRow2 : kRow6)[i < 4 ? i : 7 - i];
                         }();
        int angle = k * (2 * i + 1) % 32;  // like a cosine of angle * pi / 16
        // Folds the angle into 0 to 16, and beyond 8 the sign changes. For k = 3 and i = 2 the
        // angle is 15, which gives -kHalf8[0] = -1.5.
        int folded = angle > 16 ? 32 - angle : angle;
        return folded < 8 ? kHalf8[folded / 2] : -kHalf8[(16 - folded) / 2];
    };
    std::minstd_rand random(3);
    for (int size : {4, 8}) {
        for (int round = 0; round < 200; round++) {
            int32_t coefficients[64]{};
            for (int i = 0; i < size * size; i++) coefficients[i] = int(random() % 1601) - 800;
            double expected[64]{};
            for (int y = 0; y < size; y++) {
                for (int x = 0; x < size; x++) {
                    for (int i = 0; i < size * size; i++) {
                        // Row i / size of the coefficients is the vertical frequency and column i
                        // % size the horizontal one. The 64 is the scale that the integer versions
                        // remove by their final shift.
                        expected[y * size + x] +=
                            coefficients[i] * basis(size, i / size, y) * basis(size, i % size, x) / 64;
                    }
                }
            }
            uint16_t samples[64];
            // With coefficients up to 800 the residuals stay within 680 either way, so from 2000
            // no sample reaches the limits 0 and 4095 and clipping cannot hide an error.
            std::fill_n(samples, 64, uint16_t(2000));
            if (size == 4) {
                h264DeepResidualKernels.block4x4(samples, 4, coefficients, 4095);
            } else {
                h264DeepResidualKernels.block8x8(samples, 8, coefficients, 4095);
            }
            for (int i = 0; i < size * size; i++) {
                double wanted = std::clamp(2000 + expected[i], 0.0, 4095.0);
                ASSERT_NEAR(samples[i], wanted, 1.0) << size << "x" << size << ", sample " << i;
                // The kernel has to clear the coefficients it used, so the array is ready for the
                // next block.
                ASSERT_EQ(coefficients[i], 0);
            }
        }
    }
}

TEST(H264Residual, VectorsAddTheSameResiduals) {
    std::minstd_rand random(5);
    using Kernels = H264ResidualKernels<uint8_t>;
    // Pointers to members, so that one loop can run the same kind of kernel from any set.
    const Kernels::Add Kernels::*slots[] = {&Kernels::block4x4, &Kernels::pair4x4, &Kernels::block8x8,
                                            &Kernels::pairOfDcs};
    // From ordinary coefficients to the largest that damaged streams give.
    for (int32_t most : {40, 1000, 30000, 1 << 25}) {
        for (int round = 0; round < 4000; round++) {
            auto slot = slots[round % 4];
            alignas(32) std::array<int32_t, 64> coefficients{};
            for (unsigned count = 1 + random() % 64; count--;) {
                // This kernel takes just the first coefficient of each of two 4x4 blocks, which
                // lie 16 apart.
                size_t at = slot == &Kernels::pairOfDcs ? random() % 2 * 16 : random() % 64;
                coefficients[at] = int32_t(random() % (2 * unsigned(most) + 1)) - most;
            }
            // Eight rows of 19 samples. The block starts at sample 1, so its rows are unaligned
            // and have neighbours that must not change.
            std::array<uint8_t, 8 * 19> before;
            for (uint8_t& sample : before) sample = uint8_t(random());
            auto run = [&](const H264Kernels& kernels) {
                alignas(32) auto left = coefficients;
                auto samples = before;
                (kernels.residual.*slot)(&samples[1], 19, left.data(), 255);
                // The coefficients are returned as well, so the sets must also agree on what they
                // leave behind in them.
                return std::pair(samples, left);
            };
            for (const VectorSet& set : vectorSets()) {
                ASSERT_EQ(run(set.kernels), run(h264KernelsScalar))
                    << set.name << ", kind " << round % 4 << ", coefficients up to " << most;
            }
        }
    }
}

}  // namespace
