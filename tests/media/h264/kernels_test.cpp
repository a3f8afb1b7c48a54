#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <cstring>
#include <random>

#include "media/h264/kernels/residual.h"
#include "media/h264/kernels/tables.h"
#include "tests/media/h264/guarded_page.h"

namespace {

constexpr ptrdiff_t kStride = 37;  // odd, so that rows lie anywhere

class H264InterKernelsTest : public testing::Test {
  protected:
    // Runs a kernel of both sets on the same samples. `before` and `behind` are the rows and columns it may
    // read around the block; the source ends with the last sample that it may read.
    template <class Run>
    void compare(int width, int height, int behind, Run run) {
        for (int pattern = 0; pattern < 4; pattern++) {
            uint8_t* lastRow = page.end() - (width + behind);
            uint8_t* source = lastRow - (height - 1 + behind) * kStride;
            for (uint8_t* sample = source - 2 * kStride - 2; sample < page.end(); sample++) {
                *sample = pattern < 2 ? uint8_t(random()) : random() % 2 ? 255 : 0;
            }
            uint8_t results[3][16 * kStride + 16];
            for (auto& sample : results[0]) sample = uint8_t(random());
            memcpy(results[1], results[0], sizeof results[0]);
            memcpy(results[2], results[0], sizeof results[0]);
            run(h264InterKernelsScalar, results[0], source);
            run(h264InterKernelsSse2, results[1], source);
            EXPECT_EQ(memcmp(results[0], results[1], sizeof results[0]), 0)
                << "SSE2, " << width << "x" << height;
            if (!__builtin_cpu_supports("avx2")) continue;
            run(h264InterKernelsAvx2, results[2], source);
            EXPECT_EQ(memcmp(results[0], results[2], sizeof results[0]), 0)
                << "AVX2, " << width << "x" << height;
        }
    }

    GuardedPage page;
    std::minstd_rand random{5};
};

TEST_F(H264InterKernelsTest, EverySetGivesTheSameSamples) {
    for (int slot = 0; slot < 4; slot++) {
        int width = 16 >> slot;
        for (int height : {2, 4, 8, 16}) {
            for (int fraction = 0; fraction < 16 && slot < 3; fraction++) {
                SCOPED_TRACE("luma " + std::to_string(fraction));
                compare(width, height, 3,
                        [&](const H264InterKernels& kernels, uint8_t* to, const uint8_t* from) {
                            kernels.luma[slot][fraction](to, kStride, from, kStride, height);
                        });
            }
            for (int fraction = 0; fraction < 64 && slot; fraction++) {
                SCOPED_TRACE("chroma " + std::to_string(fraction));
                compare(width, height, 1,
                        [&](const H264InterKernels& kernels, uint8_t* to, const uint8_t* from) {
                            kernels.chroma[slot - 1](to, kStride, from, kStride, height, fraction % 8,
                                                     fraction / 8);
                        });
            }
            compare(width, height, 0, [&](const H264InterKernels& kernels, uint8_t* to, const uint8_t* from) {
                kernels.average[slot](to, kStride, from, kStride, height);
            });
            for (auto [shift, weight0, weight1, offset] :
                 {std::array{0, 1, 1, -128}, {7, 127, -128, 127}, {5, -128, 127, -3}, {5, 32, 32, 0}}) {
                compare(width, height, 0,
                        [&](const H264InterKernels& kernels, uint8_t* to, const uint8_t* from) {
                            kernels.weight[slot](to, kStride, height, shift, weight0, offset);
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
                             return (k == 2 ? kRow2 : kRow6)[i < 4 ? i : 7 - i];
                         }();
        int angle = k * (2 * i + 1) % 32;  // like a cosine of angle * pi / 16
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
                        expected[y * size + x] +=
                            coefficients[i] * basis(size, i / size, y) * basis(size, i % size, x) / 64;
                    }
                }
            }
            uint16_t samples[64];
            std::fill_n(samples, 64, uint16_t(2000));
            if (size == 4) {
                h264AddBlock4x4<uint16_t>(samples, 4, coefficients, 4095);
            } else {
                h264AddBlock8x8<uint16_t>(samples, 8, coefficients, 4095);
            }
            for (int i = 0; i < size * size; i++) {
                double wanted = std::clamp(2000 + expected[i], 0.0, 4095.0);
                ASSERT_NEAR(samples[i], wanted, 1.0) << size << "x" << size << ", sample " << i;
                ASSERT_EQ(coefficients[i], 0);
            }
        }
    }
}

TEST(H264Residual, VectorsAddTheSameResiduals) {
    std::minstd_rand random(5);
    // From ordinary coefficients to the largest that damaged streams give.
    for (int32_t most : {40, 1000, 30000, 1 << 22}) {
        for (int round = 0; round < 3000; round++) {
            alignas(16) int32_t coefficients[64]{}, sameCoefficients[64];
            for (unsigned count = 1 + random() % 64; count--;)
                coefficients[random() % 64] = int32_t(random() % (2 * unsigned(most) + 1)) - most;
            memcpy(sameCoefficients, coefficients, sizeof coefficients);
            std::array<uint8_t, 8 * 19> samples;
            for (uint8_t& sample : samples) sample = uint8_t(random());
            std::array<uint8_t, 8 * 19> expected = samples;
            switch (round % 3) {
                case 0:
                    h264AddBlock4x4<uint8_t>(&expected[1], 19, sameCoefficients, 255);
                    h264AddBlock4x4(&samples[1], 19, coefficients, 255);
                    break;
                case 1:
                    h264AddBlock8x8<uint8_t>(&expected[1], 19, sameCoefficients, 255);
                    h264AddBlock8x8(&samples[1], 19, coefficients, 255);
                    break;
                case 2:
                    h264AddDc4x4<uint8_t>(&expected[1], 19, coefficients[0], 255);
                    h264AddDc4x4(&samples[1], 19, coefficients[0], 255);
            }
            ASSERT_EQ(samples, expected) << "kind " << round % 3 << ", coefficients up to " << most;
            ASSERT_TRUE(std::equal(coefficients, coefficients + 64, sameCoefficients));
        }
    }
}

}  // namespace
