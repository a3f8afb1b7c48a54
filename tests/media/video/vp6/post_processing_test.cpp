/*
 * Checks VP6 post-processing against a slow second version of the same filters, and the noise and
 * the choice of level against known values. PlainFilters does its work in its constructor: it
 * copies the decoded frame, takes the planes band by band through filter(), and adds noise to luma
 * last. blockyFrame() makes the input, and samplesOf() flattens both results for an exact
 * comparison. The activity that bandEdge() measures decides how often blockPass() runs, so edges
 * must come before blocks.
 */
#include <algorithm>
#include <map>
#include <random>

#include "media/video/vp6/decoder.h"
#include "media/video/vp6/post/post_processor.h"
#include "tests/media/video/kernel_sets.h"

namespace {

using vp6::PostLevel;

struct Limits {
    int quantiser, edge, step, threshold, sharpening;
};
constexpr Limits kLimits[] = {
    {0, 15, 25, 9, -12}, {13, 9, 22, 7, -6}, {39, 5, 11, 6, -2}, {53, 2, 7, 3, 0}, {61, 0, 3, 0, 0}};

// A second opinion: the filters sample by sample, each edge and block at its turn.
class PlainFilters {
  public:
    PlainFilters(const FrameBuffer& decoded, const Limits& limits, PostLevel level)
        : decoded_(decoded),
          limits_(limits),
          level_(level),
          activity_(size_t(decoded.columns() * decoded.rows() * 6)) {
        output->copy(decoded);
        for (int row = 0; row < decoded.rows(); row++) {
            // Luma comes first in each row because the planes share activity_: chroma adds to what
            // luma has left there, and its passes depend on the sum.
            for (const auto& [plane, band] : {std::pair(0, 2 * row), {0, 2 * row + 1}, {1, row}, {2, row}})
                filter(plane, band);
        }
        vp6::Noise noise;
        noise.prepare(decoded.plane(0).width, limits.quantiser);
        noise.addTo(output->plane(0), 0, decoded.plane(0).height);
    }

    const std::shared_ptr<FrameBuffer> output = vp6::createFrame(4, 3);

  private:
    // Lets a small correction through and takes a large one back, since a large step is more
    // likely part of the picture. With limit 5, 4 stays 4, 7 becomes 3, and 10 or more becomes 0;
    // the sign is kept.
    int bound(int value) const {
        const int size = std::abs(value), limit = limits_.edge;
        return size <= limit ? value : size >= 2 * limit ? 0 : (value < 0 ? -1 : 1) * (2 * limit - size);
    }

    // Samples 10 10 | 18 18 are flat on both sides: delta is (3 * 8 + 4) >> 3 = 3, and with a
    // limit of at least 3 they become 11 13 | 15 17. The outer pair moves only when both sides are
    // flat.
    void simpleEdge(uint8_t* q, ptrdiff_t step) const {
        const int p1 = q[-2 * step], p0 = q[-step], q0 = q[0], q1 = q[step];
        const bool flat = std::abs(p1 - p0) <= 1 && std::abs(q0 - q1) <= 1;
        const int delta = bound((3 * (q0 - p0) + (flat ? 0 : p1 - q1) + 4) >> 3);
        q[-step] = clampToByte(p0 + delta), q[0] = clampToByte(q0 - delta);
        if (flat) q[-2 * step] = clampToByte(p1 + (delta >> 1)), q[step] = clampToByte(q1 - (delta >> 1));
    }

    std::pair<int, int> bandEdge(uint8_t* q, const uint8_t* from, ptrdiff_t step, bool lastBand) const {
        int samples[10], a = 0, b = 0;
        const int* p = samples + 5;
        for (int i = 0; i < 10; i++) samples[i] = from[(i - 5) * step];
        for (int i = 1; i < 5; i++) a += std::abs(p[-i] - p[-i - 1]), b += std::abs(p[i] - p[i - 1]);
        // The last band has a bound of its own. With step 25 it is 58 instead of 18, but with step
        // 3 it is 27 >> 5 = 0, which no sum is below, so nothing is smoothed there.
        const int f = limits_.step, most = lastBand ? 3 * f * f >> 5 : 3 * f >> 2;
        if (a < most && b < most && std::abs(p[0] - p[-1]) < f) {
            const int moves[8] = {0,
                                  p[0] - p[-5],
                                  p[1] - p[-5],
                                  p[2] - p[-5],
                                  p[3] - p[-4],
                                  p[4] - p[-3],
                                  p[4] - p[-2],
                                  p[4] - p[-1]};
            // A sliding sum whose weights come to 8. For i = -4 it is 3 * p[-5] + 2 * p[-4] +
            // p[-3] + p[-2] + p[-1]; the moves then trade samples on the left for samples on the
            // right, the outermost one standing in for those beyond reach.
            int sum = 3 * p[-5] + p[-4] + p[-3] + p[-2] + p[-1] + 4;
            for (int i = -4; i < 4; i++) q[i * step] = uint8_t(((sum += moves[i + 4]) + p[i]) >> 3);
        } else {
            for (int i = -4; i < 4 && !lastBand; i++) q[i * step] = uint8_t(p[i]);
            const int delta = bound((3 * (p[0] - p[-1]) + p[-2] - p[1] + 4) >> 3);
            q[-step] = clampToByte(p[-1] + delta), q[0] = clampToByte(p[0] - delta);
        }
        return {std::min(a, 255), std::min(b, 255)};
    }

    // Blends each sample with four neighbours, all weights summing to 128. In a flat spot with
    // threshold 9, a weak pass gives each neighbour min(41, 27, 24) = 24, and the sample keeps 32.
    // The results wait in filtered, so that no sample is blended with one already changed in this
    // pass.
    void blockPass(uint8_t* block, ptrdiff_t stride, bool strong) const {
        uint8_t filtered[64];
        for (int i = 0; i < 64; i++) {
            const uint8_t* at = block + i / 8 * stride + i % 8;
            int sum = 64, ownWeight = 128;
            for (const int other : {at[-stride], at[stride], at[-1], at[1]}) {
                const int t = limits_.threshold, d = std::min(std::abs(*at - other) * (strong ? 1 : 2), 255);
                const int weight = d > t + 96 ? limits_.sharpening
                                              : std::min({std::max(0, t + 32 - d), 3 * t, strong ? 32 : 24});
                sum += weight * other;
                ownWeight -= weight;
            }
            filtered[i] = clampToByte((sum + ownWeight * *at) >> 7);
        }
        for (int i = 0; i < 64; i++) block[i / 8 * stride + i % 8] = filtered[i];
    }

    void filter(int index, int band) {
        const Plane &from = decoded_.plane(index), &to = output->plane(index);
        const int count = to.width / 8, y = band * 8;
        for (int k = 0, x = 0; k < count; k++, x += 8) {
            if (level_ == PostLevel::kDeblock) {
                for (int i = 0; i < 8 && k; i++) simpleEdge(to.row(y + i) + x, 1);
                for (int i = 0; i < 8 && band; i++) simpleEdge(to.row(y) + x + i, to.stride);
                continue;
            }
            for (int i = 0; i < 8 && band; i++) {
                const auto [a, b] = bandEdge(to.row(y) + x + i, from.row(y) + x + i, to.stride, false);
                activity_[(band - 1) * count + k] += a, activity_[band * count + k] += b;
            }
            // The rows of the band above get their vertical edges only now, when the horizontal
            // edge below them has rewritten the last four.
            for (int i = -8; i < 0 && band && k; i++)
                bandEdge(to.row(y + i) + x, to.row(y + i) + x, 1, false);
        }
        // No band follows the last one to do its vertical edges, so it does them itself, from the
        // decoded samples.
        for (int i = 8; i < 8 * count && level_ > PostLevel::kDeblock && y + 8 == to.height; i++) {
            bandEdge(to.row(y + i % 8) + i / 8 * 8, from.row(y + i % 8) + i / 8 * 8, 1, true);
        }
        to.extendRows(y, 8);
        // Luma has only one of its edges counted at its turn, so it never gets as far as a strong pass.
        for (int k = 0; k < count && level_ >= PostLevel::kDering; k++) {
            const int activity = activity_[band * count + k];
            // For luma, eight columns of at most 255 make 2040, short of the 2304 for a strong
            // pass and the 5760 for three.
            const int passes = activity > 5760 && level_ == PostLevel::kStrongDering ? 3 : activity > 384;
            for (int i = 0; i < passes; i++) blockPass(to.row(y) + 8 * k, to.stride, activity > 2304);
        }
    }

    const FrameBuffer& decoded_;
    const Limits limits_;
    const PostLevel level_;
    std::vector<int> activity_;
};

// Blocks from flat to wild, with small steps between them.
std::shared_ptr<FrameBuffer> blockyFrame(unsigned seed) {
    std::mt19937 random(seed);
    const auto frame = vp6::createFrame(4, 3);
    for (int block = 0; block < 12 * 6; block++) {
        const BlockPlace place = frame->block(block / 6 % 4, block / 24, block % 6);
        // Every third seed gives all its blocks the full spread of 256; with the others it runs
        // from 1, which is flat, to 256.
        const int mean = int(seed * 25 % 240 + random() % 20), spread = 1 << (seed % 3 ? random() % 9 : 8);
        for (int i = 0; i < 64; i++)
            place.samples[i / 8 * place.stride + i % 8] =
                clampToByte(mean + int(random() % spread) - spread / 2);
    }
    return frame;
}

std::vector<uint8_t> samplesOf(const FrameBuffer& frame) {
    std::vector<uint8_t> samples;
    for (int index = 0; index < FrameBuffer::kPlanes; index++) {
        const Plane& plane = frame.plane(index);
        for (int y = 0; y < plane.height; y++)
            samples.insert(samples.end(), plane.row(y), plane.row(y) + plane.width);
    }
    return samples;
}

TEST(Vp6PostProcessing, EveryLevelAgreesWithThePlainFilters) {
    for (unsigned seed = 0; seed < 20; seed++) {
        const auto decoded = blockyFrame(seed);
        const Limits& limits = kLimits[seed % std::size(kLimits)];
        for (const auto level :
             {PostLevel::kDeblock, PostLevel::kSmooth, PostLevel::kDering, PostLevel::kStrongDering}) {
            const std::vector<uint8_t> expected = samplesOf(*PlainFilters(*decoded, limits, level).output);
            withEveryKernelSet([&] {
                const auto got = vp6::PostProcessor().process(*decoded, {level, limits.quantiser, 3});
                EXPECT_TRUE(samplesOf(*got) == expected) << "seed " << seed << ", level " << int(level);
            });
        }
    }
}

TEST(Vp6PostProcessing, NoiseIsGaussianAndRepeatable) {
    std::map<int, int> counts;
    const vp6::Noise::Distribution finest = vp6::Noise::distribution(63);
    for (const int value : finest) counts[value]++;
    EXPECT_EQ(counts, (std::map<int, int>{{-3, 1}, {-2, 14}, {-1, 62}, {0, 102}, {1, 62}, {2, 14}, {3, 1}}));
    EXPECT_EQ(vp6::Noise::distribution(0)[0], -5);

    // Two generators from one seed, one for the row of noise and one for where each line starts in
    // it. The highest index read is 255 + 15 = 270, within the 272.
    std::minstd_rand0 values(6636643), starts(6636643);
    std::vector<int> row(16 + 256);
    for (int& value : row) value = finest[values() & 255];
    const auto frame = FrameBuffer::create(1, 1, 0, 0, 254);
    vp6::Noise noise;
    noise.prepare(16, 63);
    noise.addTo(frame->plane(0), 0, 16);
    for (int y = 0; y < 16; y++) {
        const size_t start = starts() & 255;
        for (size_t x = 0; x < 16; x++)
            ASSERT_EQ(frame->plane(0).row(y)[x], std::min(254 + row[start + x], 255));
    }
}

TEST(Vp6PostProcessing, TheLevelFollowsTheTimes) {
    vp6::LevelChoice choice;
    const double costs[] = {0, 1, 4, 7, 9};  // milliseconds
    // choice keeps its state from one play() to the next, so the expectations below depend on
    // their order.
    const auto play = [&](double decoding, int frames) {
        int level = 0;
        while (frames--) {
            choice.noteDecoding(decoding / 1000);
            level = int(choice.choose());
            choice.noteProcessing(costs[level] / 1000);
        }
        return level;
    };
    EXPECT_EQ(play(8, 60), 4);
    EXPECT_EQ(play(9.5, 1), 4);  // 9.5 + 1 + 9 lies between 18.2 and 19.6: no change
    EXPECT_EQ(play(15, 1), 3);   // over 21 with level 4, and level 3 is guessed at 4
    EXPECT_EQ(play(15, 60), 1);  // in the long run, the highest that stays below 18.2
    EXPECT_EQ(play(25, 1), 0);
    choice.fix(PostLevel::kDering);
    choice.restart();
    EXPECT_EQ(play(100, 2), 3);
}

}  // namespace
