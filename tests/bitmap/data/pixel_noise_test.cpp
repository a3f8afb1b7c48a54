/*
 * Compares the noise functions and the dissolve with slow formulas, known random numbers and
 * counts of pixels. SlowPerlin prepares its gradients and lattice once from the seed; pixel() then
 * asks value() for one channel at a time, which sums the octaves. The other tests use tiny
 * pictures with known results, or run the dissolve in steps, handing the seed that each call
 * returns to the next.
 */
#include "bitmap/data/pixel_noise.h"

#include <gtest/gtest.h>

#include <cmath>

#include "foundation/worker_pool.h"
#include "tests/bitmap/data/test_pictures.h"

namespace {

// Turbulence from its formula, one value at a time.
class SlowPerlin {
  public:
    // Gradients and lattice draw from one stream of numbers, so the order of the loops is part of
    // the result. The state has 64 bits because the product outgrows 32.
    SlowPerlin(const PerlinSettings& settings, int width, int height) : s_(settings), size_{width, height} {
        int64_t state = s_.seed;
        auto draw = [&] { return int(state = state * 16807 % 0x7FFFFFFF); };
        for (auto& set : gradients_) {
            for (auto& g : set) {
                // From -1 up to 255/256. Seed 1 first draws 16807, whose remainder 423 gives
                // 167/256.
                for (double& part : g) part = (draw() % 512 - 256) / 256.0;
                const double length = std::sqrt(g[0] * g[0] + g[1] * g[1]);
                // A vector of length 0 stays 0 instead of being divided by it.
                for (double& part : g) part = length ? part / length : 0;
            }
        }
        for (int i = 0; i < 256; ++i) lattice_[i] = i;
        // Draws from all 256 places, not just the first i + 1. Swapping still keeps every number
        // exactly once.
        for (int i = 255; i > 0; --i) std::swap(lattice_[i], lattice_[draw() % 256]);
    }

    int value(int slot, int x, int y) const {
        double sum = 0, amplitude = 255;
        for (size_t octave = 0; octave < s_.octaves.size(); ++octave, amplitude /= 2) {
            int64_t cell[2][2];
            double r[2];
            for (int d = 0; d < 2; ++d) {
                const double base = d ? s_.baseY : s_.baseX, size = size_[d];
                // A base of 0 gives frequency 0 and the sign of a base does not count.
                double f = base ? 1 / std::fabs(base) : 0;
                const double low = std::floor(size * f) / size, high = std::ceil(size * f) / size;
                // Stitching needs a whole number of cells across the picture and takes the nearer
                // one by ratio. Size 20 with base 8 has 2.5 cells: 2.5 / 2 = 1.25 is not below 3 /
                // 2.5 = 1.2, so it becomes 3.
                if (s_.stitch && f) f = f / low < high / f ? low : high;
                const int64_t period = std::llrint(size * f) << octave;
                const double v =
                    (d ? y + s_.octaves[octave].y : x + s_.octaves[octave].x) * (f * std::exp2(octave)) +
                    4096;
                // Nearly the fraction of v, but halves round to even: v = 4096 gives 0 in cell
                // 4096, while v = 4097 gives 1 in that same cell. The cell below has to be rounded
                // alike, or the two would disagree.
                r[d] = v - std::rint(v - 0.5);
                for (int k = 0; k < 2; ++k) {
                    cell[d][k] = std::llrint(v - 0.5) + k;
                    // Corners past the last cell wrap to the first, which makes opposite edges
                    // meet.
                    if (s_.stitch && cell[d][k] >= period + 4096) cell[d][k] -= period;
                }
            }
            auto dot = [&](int i, int j) {
                const double* g = gradients_[slot][lattice_[(lattice_[cell[0][i] & 255] + cell[1][j]) & 255]];
                return (r[0] - i) * g[0] + (r[1] - j) * g[1];
            };
            auto blend = [](double t, double a, double b) { return a + t * t * (3 - 2 * t) * (b - a); };
            const double noise =
                blend(r[1], blend(r[0], dot(0, 0), dot(1, 0)), blend(r[0], dot(0, 1), dot(1, 1)));
            sum += (s_.fractalNoise ? noise : std::fabs(noise)) * amplitude;
        }
        // Fractal noise is centred, so a sum of 0 gives 255 >> 1 = 127; turbulence starts from 0.
        return std::clamp<int>(s_.fractalNoise ? std::lrint(sum + 255) >> 1 : std::lrint(sum), 0, 255);
    }

    uint32_t pixel(int x, int y, bool transparent) const {
        int slot = 0, colors[3];
        // Each chosen channel takes the next set of gradients, so leaving out red moves green to
        // set 0. Grey uses set 0 for all three, whatever the channels say, and set 1 for alpha.
        for (int c = 0; c < 3; ++c)
            colors[c] = s_.grayscale ? value(0, x, y) : s_.channels >> c & 1 ? value(slot++, x, y) : 0;
        const int alpha = transparent && s_.channels & 8 ? value(s_.grayscale ? 1 : slot, x, y) : 255;
        return makePixel(alpha, std::min(colors[0], alpha), std::min(colors[1], alpha),
                         std::min(colors[2], alpha));
    }

  private:
    PerlinSettings s_;
    int size_[2], lattice_[256];
    double gradients_[4][256][2];
};

TEST(PixelNoise, PerlinNoiseFollowsItsFormula) {
    std::mt19937 random(1);
    WorkerPool pool(4, false);
    for (int round = 0; round < 200; ++round) {
        // Round 0 has the one large picture. Later ones are small and vary the settings, including
        // bases of 0, no octaves at all and, in every twentieth round, 30 octaves.
        const int width = round ? 1 + random() % 20 : 300, height = round ? 1 + random() % 12 : 200;
        const Picture picture = randomPicture(random, width, height, random() % 2);
        PerlinSettings settings;
        settings.seed = 1 + random() % 100000;
        settings.channels = random() % 16;
        settings.grayscale = random() % 4 == 0;
        settings.baseX = (int(random() % 40) - 8) / 1.5;
        settings.baseY = random() % 30;
        settings.stitch = random() % 2;
        settings.fractalNoise = random() % 2;
        settings.octaves.resize(round % 20 == 1 ? 30 : round ? random() % 5 : 3);
        for (auto& offset : settings.octaves) offset = {random() % 100 / 7.0 - 5, double(random() % 3)};

        perlinNoise(*picture, settings, &pool);
        const SlowPerlin slow(settings, width, height);
        Pixels expected;
        for (int i = 0; i < width * height; ++i)
            expected.push_back(slow.pixel(i % width, i / width, isTransparent(*picture)));
        ASSERT_EQ(pixelsOf(*picture), expected) << round;
    }
}

TEST(PixelNoise, NoiseDrawsOneValueForEachChosenChannel) {
    // From seed 1 the generator gives 16807, 282475249, 1622650073, 984943658: A7, F1, D9, 2A in the low
    // byte.
    const struct {
        // A seed of 0 or less counts as 1 - seed, so -16806 starts at 16807 and its first value is
        // F1. INT32_MAX would stay at 0 in the plain formula; the values wanted are those of
        // INT32_MAX - 1: FF - A7 = 58, FF - F1 = 0E. An opaque picture draws nothing for alpha.
        NoiseSettings settings;
        bool transparent;
        Pixels expected;
    } cases[] = {
        {{1, kRedChannel | kBlueChannel}, true, {0xFFA700F1, 0xFFD9002A}},
        {{0, kGreenChannel | kAlphaChannel}, false, {0xFF00A700, 0xFF00F100}},
        {{1, kAlphaChannel, true}, true, {premultiplyPixel(0xF1A7A7A7), premultiplyPixel(0x2AD9D9D9)}},
        {{-16806, kBlueChannel}, true, {0xFF0000F1, 0xFF0000D9}},
        {{INT32_MAX, kBlueChannel}, true, {0xFF000058, 0xFF00000E}},
    };
    for (const auto& c : cases) {
        const Picture picture = pictureOf(1, c.transparent, {0, 0});
        noise(*picture, c.settings, 0, 255);
        EXPECT_EQ(pixelsOf(*picture), c.expected) << c.settings.seed;
    }
}

TEST(PixelNoise, DissolvingInStepsReachesEveryPixelOnce) {
    std::mt19937 random(1);
    for (const auto [width, height] : {Point{2, 2}, {4, 4}, {5, 3}, {33, 100}, {300, 257}}) {
        const Picture source = randomPicture(random, width, height, false),
                      shown = makeSurface(width, height, kPixels32Alpha);
        auto dissolve = [&](uint32_t seed, int count) {
            return pixelDissolve(*source, *shown, boundsOf(*source), {}, seed, count, 0).seed;
        };
        const int half = width * height / 2;
        const uint32_t seed = dissolve(0, half);
        // The source is opaque, so a 0 is a pixel not yet reached. The first call from seed 0
        // copies one pixel more than its count, and the second call needs that many fewer.
        EXPECT_EQ(std::ranges::count(pixelsOf(*shown), 0), width * height - half - 1);
        dissolve(seed, width * height - half - 1);
        EXPECT_TRUE(pixelsOf(*shown) == pixelsOf(*source));

        EXPECT_EQ(dissolve(seed, -1), seed);
        // Many more steps than pixels, so the sequence has to wrap around; single calls and one
        // long call must still end at the same seed.
        uint32_t stepped = 0xDEADBEEF;
        for (int i = 0; i < 40; ++i) stepped = dissolve(stepped, half);
        EXPECT_EQ(dissolve(0xDEADBEEF, 40 * half), stepped);
    }
    // In a picture one pixel wide nothing moves, and the seed comes back as given.
    const Picture thin = pictureOf(1, true, {1, 2, 3});
    EXPECT_EQ(pixelDissolve(*thin, *thin, boundsOf(*thin), {}, 7, 3, 9).seed, 7u);
    EXPECT_EQ(pixelsOf(*thin), Pixels({1, 2, 3}));
}

}  // namespace
