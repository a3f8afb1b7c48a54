/*
 * Holds the compositing code to results worked out here in plain whole-number arithmetic.
 * blendLane and blended are the reference for one colour over another. The kernel tests give the
 * same random input to several sets of kernels, which must agree to the last bit, and compare them
 * with slow loops over single samples or, for gradients, with the plain kernels. The later tests
 * go through Canvas: background, groups opened by advanceLayer, shapes, then flush, after which
 * pixels are read back. Fixed seeds make every run draw the same input.
 */
#include "raster/scan/compositing.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>

#include "raster/fills/bitmap_fill.h"
#include "raster/kernels/lanes.h"
#include "raster/kernels/span_kernels.h"
#include "raster/scan/destination.h"
#include "tests/raster/canvas.h"
#include "tests/support/shader_text.h"

namespace {

using Lane = std::pair<int, int>;  // of the source and of the destination

// The blend modes in whole numbers, lane by lane.
int divide255(int v) {
    // Gives v / 255 rounded down without a division, exact from 0 to 65534. 254 gives 255 >> 8 =
    // 0, 255 gives 256 >> 8 = 1, and 255 * 255 = 65025 gives (65025 + 254 + 1) >> 8 = 255.
    return (v + (v >> 8) + 1) >> 8;
}

// Blends one lane of premultiplied colours: s and d are the lane's values, sa and da the alphas.
// It relies on s <= sa and d <= da, which keep the terms handed to divide255 from going negative.
int blendLane(int mode, int s, int d, int sa, int da) {
    const int sOnly = divide255(s * (255 - da)), dOnly = divide255(d * (255 - sa));
    // The 255 added inside makes the part taken away one larger than the rounded-down quotient.
    // With all four values at 255 it is divide255(65280) = 256, so the result is 255 + 255 - 256 =
    // 254. This rounding has to match the kernels, so it can't be simplified away.
    const int lit = s + d - divide255((sa - s) * da + (2 * s - sa) * d + 255);
    const int dimmed = divide255(s * (255 - da + 2 * d) + d * (255 - sa));
    switch (mode) {
        case kBlendMultiply:
            return divide255(s * (d + 255 - da) + (255 - sa) * d);
        case kBlendScreen:
            return divide255((s + d) * 255 - s * d);
        case kBlendLighten:
            return std::max(s + dOnly, d + sOnly);
        case kBlendDarken:
            return std::min(s + dOnly, d + sOnly);
        case kBlendDifference:
            return divide255((s + d) * 255 - 2 * std::min(s * da, d * sa));
        // Without the cap, two bright lanes would add up to more than the 8 bits a packed pixel
        // has for each.
        case kBlendAdd:
            return std::min(s + d, 255);
        case kBlendSubtract:
            return std::max(d - s, 0);
        case kBlendInvert:
            return divide255((sa + d) * 255 - 2 * d * sa);
        case kBlendAlpha:
            return divide255(d * sa);
        case kBlendErase:
            return divide255(d * (255 - sa));
        // Overlay and hard light share both formulas and differ only in who decides: here the
        // destination against half its alpha, there the source against half of its own. The middle
        // belongs to the dimmed side, so with da = 255 a d of 127 is dimmed and 128 is lit.
        case kBlendOverlay:
            return d <= da >> 1 ? dimmed : lit;
        case kBlendHardlight:
            return s <= sa >> 1 ? dimmed : lit;
        // Normal blending scales by 256 - sa and a shift instead of divide255. At sa = 255 the
        // destination gives d * 1 >> 8 = 0, at sa = 0 it stays whole, so both ends are exact.
        default:
            return s + (d * (256 - sa) >> 8);
    }
}

// Applies blendLane to blue, green and red, and then finds alpha by one of three rules, because
// most modes that mix colours still cover like ordinary paint.
ColorQuad blended(int mode, ColorQuad s, ColorQuad d) {
    auto lane = [&](int sv, int dv) { return uint16_t(blendLane(mode, sv, dv, s.alpha, d.alpha)); };
    ColorQuad r{lane(s.blue, d.blue), lane(s.green, d.green), lane(s.red, d.red), 0};
    // These modes treat alpha as just another lane: masking and erasing must shrink it along with
    // the colours, or the result would no longer be premultiplied.
    if (mode == kBlendAlpha || mode == kBlendErase || mode <= kBlendLayer) {
        r.alpha = lane(s.alpha, d.alpha);
    } else if (mode == kBlendAdd || mode == kBlendSubtract) {
        // Adding and subtracting both sum the alphas, so subtracting colour never makes the result
        // more transparent.
        r.alpha = uint16_t(std::min(s.alpha + d.alpha, 255));
    } else {
        // The union of two coverages: 128 over 128 gives divide255(127 * 128) + 128 = 63 + 128 =
        // 191.
        r.alpha = uint16_t(divide255((255 - s.alpha) * d.alpha) + s.alpha);
    }
    return r;
}

// Makes valid premultiplied colours for the kernels. The generator is taken by reference, so each
// call moves the sequence on and the order of calls decides what a test sees.
std::vector<ColorQuad> randomColors(std::mt19937& random, size_t count) {
    std::vector<ColorQuad> colors(count);
    for (ColorQuad& c : colors) {
        // One colour in four gets alpha 0 or 255 outright, since the exact ends, where rounding
        // slips show, would otherwise turn up only about once in 128 draws.
        c.alpha = uint16_t(random() % 4 ? random() % 256 : random() % 2 * 255);
        // No lane may exceed alpha. The + 1 lets a lane reach alpha itself and keeps the divisor
        // above zero when alpha is 0.
        for (uint16_t* lane : {&c.blue, &c.green, &c.red}) *lane = uint16_t(random() % (c.alpha + 1));
    }
    return colors;
}

uint32_t pixelOf(ColorQuad c) {
    return packPixel32(c);
}

}  // namespace

// Runs each set of kernels over the same colours, first blending in every mode with one source or
// many, then packing and unpacking. Counts from 0 to 39 reach empty runs, short ones and the
// remainders after whole vectors.
TEST(Compositing, BlendModesInAllForms) {
    std::mt19937 random(3);
    // The AVX2 kernels may only be called where the processor has those instructions; elsewhere
    // the SSE2 set simply runs a second time.
    const SpanKernels* forms[] = {&plainKernels, &sse2Kernels,
                                  __builtin_cpu_supports("avx2") ? &avx2Kernels : &sse2Kernels};
    for (int round = 0; round < 300; ++round) {
        const size_t count = random() % 40;
        // One source colour more than needed, so that a single source exists even when count is 0.
        const auto source = randomColors(random, count + 1), below = randomColors(random, count);
        for (const SpanKernels* k : forms) {
            for (int mode = kBlendNormal; mode <= kBlendHardlight; ++mode) {
                if (mode == kBlendLayer) continue;
                // With single set, source[0] is laid over the whole run; otherwise each pixel has
                // a source colour of its own.
                for (bool single : {false, true}) {
                    // Blending happens in place, so each pass needs a fresh copy of what lies
                    // below.
                    auto colors = below;
                    // An empty slot in the table stands for a mode without a kernel of its own. It
                    // goes through over or colorsOver, and the result must still equal what
                    // blended gives for that mode.
                    if (k->blend[mode]) {
                        k->blend[mode](source.data(), single, colors.data(), int(count));
                    } else if (single) {
                        k->colorsOver(source.data(), 1, colors.data(), int(count));
                    } else {
                        k->over(source.data(), colors.data(), int(count));
                    }
                    for (size_t i = 0; i < count; ++i)
                        ASSERT_EQ(pixelOf(colors[i]),
                                  pixelOf(blended(mode, source[single ? 0 : i], below[i])))
                            << "mode " << mode << " form " << k - &plainKernels;
                }
            }
            std::vector<uint32_t> pixels(count);
            std::vector<ColorQuad> back(count);
            for (bool opaque : {false, true}) {
                // Packing with opaque set must force the alpha byte to 255 and leave the colour
                // bytes alone, whatever alpha the colour had.
                k->pack(below.data(), pixels.data(), int(count), opaque);
                k->unpack(pixels.data(), back.data(), int(count), false);
                for (size_t i = 0; i < count; ++i) {
                    ASSERT_EQ(pixels[i], pixelOf(below[i]) | (opaque ? 0xFF000000 : 0));
                    // Unpacking has to undo packing, also for pixels whose alpha was forced and so
                    // differs from that of below.
                    ASSERT_EQ(pixelOf(back[i]), pixels[i]);
                }
            }
        }
    }
}

// Colours take samples of a row of three words one after the other, the last of them all that is left. The
// clip cuts the last word, which waits for others.
TEST(Compositing, SharedRowsInAllForms) {
    // A word holds 64 samples of each of four sample rows. Four by four samples make a pixel, so
    // one word spans 16 pixels.
    constexpr int kWords = 3, kPixels = kWords * 16;
    // The 64-bit generator fills a whole row of a word with one draw.
    std::mt19937_64 random(6);
    for (int round = 0; round < 200; ++round) {
        std::vector<std::pair<int, PixelSamples>> takings;
        for (int i = 0; i < 8; ++i) {
            takings.push_back({int(random() % kWords), {}});
            // Odd rounds combine three draws, which leaves about one bit in eight set; even rounds
            // keep about half. The thin masks leave many samples free for later colours.
            for (uint64_t& row : takings.back().second.rows)
                row = random() & (round % 2 ? random() & random() : ~uint64_t{0});
        }
        // One full taking for each word claims whatever is still free, so that every sample has an
        // owner at the end and the words can be finished.
        for (int word = 0; word < kWords; ++word) takings.push_back({word, {{~0ull, ~0ull, ~0ull, ~0ull}}});
        // Green carries the number of the taking, so a sample given to the wrong one changes the
        // sum. Eleven takings keep alpha at 210 or less.
        auto colorOf = [](size_t taking) {
            return ColorQuad{3, uint8_t(taking), 255, uint8_t(200 + taking)};
        };

        // The reference: the taking that owns each sample, -1 while it is free, and the sums of
        // colours by pixel.
        std::vector<int> owners(kWords * 256, -1);
        std::vector<ColorQuad> expected(kPixels);
        for (size_t i = 0; i < takings.size(); ++i) {
            for (int sample = 0; sample < 256; ++sample) {
                int& owner = owners[takings[i].first * 256 + sample];
                // The first taking to reach a sample keeps it. Later ones must not add to it
                // again, or the pixel would hold more than sixteen samples.
                if (owner >= 0 || !(takings[i].second.rows[sample / 64] >> sample % 64 & 1)) continue;
                owner = int(i);
                // Sample 70 lies in row 1 at column 6, so it belongs to pixel 6 / 4 = 1 of its
                // word.
                ColorQuad& sum = expected[takings[i].first * 16 + sample % 64 / 4];
                sum = addQuads(sum, colorOf(i));
            }
        }
        for (const SpanKernels* kernels : {&plainKernels, &sse2Kernels, &spanKernels()}) {
            const uint64_t inside = 0b011;
            // Words 0 and 1 start out whole, while the one cut by the clip starts as partial. The
            // bits are cleared as the words run out of free samples.
            uint64_t whole = inside, partial = 0b100;
            std::vector<PixelSamples> free(kWords, {{~0ull, ~0ull, ~0ull, ~0ull}});
            std::vector<ColorQuad> sums(kPixels);
            std::vector<uint32_t> pixels(kPixels);
            // The row only points to the locals above, which is how the state left by one
            // takeSamples call reaches the next. They have to outlive the loop.
            SharedRow row{&whole, &partial, free.data(), &inside, sums.data(), pixels.data(), {}};
            for (size_t i = 0; i < takings.size(); ++i) {
                row.color = colorOf(i);
                kernels->takeSamples(row, takings[i].first, takings[i].second);
            }
            // All samples are taken by now, so neither mask may still list a word as open.
            EXPECT_EQ(whole | partial, 0u);
            for (int i = 0; i < kPixels; ++i) {
                const bool isPainted = inside >> i / 16 & 1;
                // A pixel inside the clip is written as the sum of its sixteen samples shifted
                // down by four bits, and its sum is cleared. In the cut word the pixel stays 0 and
                // the sum is kept.
                ASSERT_EQ(pixels[i], isPainted ? packPixel32(shiftQuad(expected[i], 4)) : 0) << round;
                ASSERT_EQ(sums[i], isPainted ? ColorQuad{} : expected[i]) << round;
            }
        }
    }
}

// Compares coverWords, which turns the edges crossing four sample rows into masks of 64 columns,
// with a count of crossings made anew for every sample.
TEST(Compositing, CoveredWordsInAllForms) {
    std::mt19937 random(9);
    for (int round = 0; round < 500; ++round) {
        // The range may be empty, and its ends rarely fall on the border of a word.
        const int left = int(random() % 200), right = left + int(random() % 6000);
        // Most rounds crowd the crossings into 1500 columns. Every fiftieth spreads them over
        // 20000, where the kernel is allowed to decline.
        const int width = round % 50 ? 1500 : 20000;
        const bool toggles = random() % 2;
        std::vector<EdgeCrossing> crossings;
        for (int pairs = 1 + int(random() % 7); pairs > 0; --pairs) {
            const uint32_t rows = random() % 2 ? 15 : random() % 16;
            // Crossings come in pairs of opposite direction that share their rows, so right of
            // both of them the winding is back at zero and the covered part has an end.
            for (const int64_t falls : {0, -1}) {
                crossings.push_back({{}, {}, falls, rows, toggles});
                const int x = int(random() % unsigned(width)) - 300;
                // The four rows are crossed at columns up to 89 apart, so one edge can touch more
                // than one word.
                for (int& column : crossings.back().columns) column = x + int(random() % 90);
            }
        }
        // Counts what was crossed up to and including column x. With toggling crossings at 10 and
        // 20, columns 10 to 19 are covered and 20 is not.
        auto isCovered = [&](int x, int row) {
            int winding = 0;
            for (const EdgeCrossing& c : crossings) {
                if ((c.rows >> row & 1) && c.columns[row] <= x) winding += toggles || c.falls ? 1 : -1;
            }
            return toggles ? winding % 2 != 0 : winding != 0;
        };
        for (const SpanKernels* kernels : {&plainKernels, &sse2Kernels, &spanKernels()}) {
            CoveredWord words[4 * SpanKernels::kMostCrossings];
            const int count =
                kernels->coverWords(crossings.data(), int(crossings.size()), left, right, words, nullptr);
            // A negative count means the kernel gave up on this input. Only the spread-out rounds
            // may end so; in the others it fails the assertion below.
            if (width > 2000 && count < 0) continue;
            ASSERT_GT(count, 0);
            for (int i = 0; i < count; ++i) {
                // Words must come in rising order without repeats.
                ASSERT_TRUE(i == 0 || words[i - 1].word < words[i].word);
                for (int k = 0; k < 256; ++k) {
                    const int x = words[i].word * 64 + k % 64;
                    // The whole word is compared, also the columns of it that lie outside left and
                    // right: the range does not cut the masks.
                    ASSERT_EQ(words[i].samples.rows[k / 64] >> k % 64 & 1, isCovered(x, k / 64)) << round;
                }
            }
            for (const EdgeCrossing& c : crossings) {  // and nothing changes elsewhere
                for (const int column : c.columns) {
                    // A crossing outside the range counts at its nearer end: column -40 with left
                    // = 130 becomes 130 and needs word 2. Its word must be listed exactly once,
                    // even for rows the crossing leaves out.
                    const int word = std::clamp(column, left, right) / 64;
                    ASSERT_EQ(std::ranges::count(words, words + count, word, &CoveredWord::word), 1);
                }
            }
        }
    }
}

// Stacks up to twelve layers over 16 pixels, some of them covering only part of the samples, and
// compares paintLayers with blending each sample separately and averaging last.
TEST(Compositing, SampledLayersInAllForms) {
    std::mt19937_64 random(8);
    // randomColors takes the 32-bit generator, while the sample masks need 64-bit draws.
    std::mt19937 randomColor(8);
    for (int round = 0; round < 200; ++round) {
        const auto colors = randomColors(randomColor, 1 + random() % 12);
        std::vector<PixelLayer> layers;
        std::vector<PixelSamples> samples;
        // The bottom layer is whole and uses mode 0, so each sample simply starts out with its
        // colour.
        std::vector<ColorQuad> expected(256, colors[0]);  // of the samples, by rows
        for (uint32_t i = 0; i < colors.size(); ++i) {
            const bool isWhole = i == 0 || random() % 3 == 0;
            constexpr uint32_t kModes[] = {
                0, 0, 0, 0, kBlendLayer, kBlendMultiply, kBlendDifference, kBlendOverlay};
            const uint32_t mode = i == 0 ? 0 : kModes[random() % std::size(kModes)];
            // A whole layer is marked kAll instead of naming its samples. A mask is still pushed
            // for it below, because a partial layer's number i also serves as its index into
            // samples.
            layers.push_back({colors[i], isWhole ? PixelLayer::kAll : i, mode, i + 1, i});
            if (isWhole) {
                samples.push_back({{~0ull, ~0ull, ~0ull, ~0ull}});
            } else {
                // Rows of a mask are often equal and often empty, which random bits alone would
                // hardly ever give.
                const uint64_t common = random() % 2 ? random() << random() % 64 : 0;
                samples.emplace_back();
                for (uint64_t& row : samples.back().rows) row = random() % 4 ? common : random();
            }
            // Layer 0 is already in expected and must not be blended a second time. The others
            // follow from the bottom up, as the result of most modes depends on the order.
            for (int k = 0; i > 0 && k < 256; ++k) {
                if (samples.back().rows[k / 64] >> k % 64 & 1)
                    blendPixel(colors[i], &expected[k], uint8_t(mode), {});
            }
        }
        // The loop linked each layer to number i + 1, which does not exist for the topmost one;
        // the chain has to end here.
        layers.back().above = PixelLayer::kNone;
        for (const SpanKernels* kernels : {&plainKernels, &sse2Kernels, &spanKernels()}) {
            uint32_t pixels[16];
            kernels->paintLayers(layers.data(), samples.data(), 0, pixels);
            for (int x = 0; x < 16; ++x) {
                ColorQuad sum{};
                // Collects the four by four samples of pixel x: for x = 2, k = 5 is row 1, column
                // 9, thus 64 + 8 + 1 = 73.
                for (int k = 0; k < 16; ++k) sum = addQuads(sum, expected[k / 4 * 64 + x * 4 + k % 4]);
                ASSERT_EQ(pixels[x], pixelOf(shiftQuad(sum, 4))) << round << " at " << x;
            }
        }
    }
}

// Compares which entries of the ramp the linear and the round gradient kernels pick, in each
// spread. The plain kernels are the reference here.
TEST(Compositing, GradientsInAllForms) {
    std::mt19937 random(5);
    ColorQuad ramp[257];
    // Each entry holds its own index in blue, so the colours that come out tell which entries were
    // chosen.
    for (uint16_t i = 0; i < 257; ++i) ramp[i] = {i, 0, 0, 0};
    // Draws one of 2001 evenly spaced values from -limit to limit, zero and both ends included.
    auto upTo = [&](float limit) { return limit * (float(random() % 2001) - 1000) / 1000; };
    for (int round = 0; round < 2000; ++round) {
        const int count = random() % (kSpanPixels + 1), spread = round % 3;
        // A step is at most reach / kSpanPixels, so a full span moves u by no more than reach.
        // With 1 << 30 the position then just keeps within 32 bits; padding is tried with a
        // smaller reach.
        const int32_t reach = spread == kPadSpread ? 1 << 20 : 1 << 30;
        const int32_t u = int32_t(upTo(reach)), step = int32_t(upTo(reach / kSpanPixels));
        // Every fiftieth round uses enormous values, for which all forms still have to pick the
        // same entries.
        const float size = round % 50 ? 300 : 1e12f;
        const RoundRun run{upTo(size * size), upTo(size), upTo(2), upTo(size), upTo(1), round % 2 == 0};
        auto indexes = [&](const SpanKernels& kernels) {
            // The first half takes the linear run, the second the round one, so one comparison
            // checks both.
            std::vector<ColorQuad> colors(2 * count);
            kernels.linearGradient[spread](ramp, u, step, colors.data(), count);
            kernels.roundGradient[spread](ramp, run, colors.data() + count, count);
            std::vector<int> result;
            for (const ColorQuad& color : colors) result.push_back(color.blue);
            return result;
        };
        ASSERT_EQ(indexes(sse2Kernels), indexes(plainKernels)) << round;
        ASSERT_EQ(indexes(spanKernels()), indexes(plainKernels)) << round;
    }
}

// A pixel by itself is blended as one of many, with three exceptions.
TEST(Compositing, SinglePixels) {
    std::mt19937 random(4);
    for (int i = 0; i < 3000; ++i) {
        const auto c = randomColors(random, 2);
        // Numbers 2, 11 and 12 are missing, so agreement with blended is not asked of them here.
        for (int mode : {0, 1, 3, 4, 5, 6, 7, 8, 9, 10, 13, 14}) {
            ColorQuad result = c[1];
            blendPixel(c[0], &result, uint8_t(mode), {});
            ASSERT_EQ(pixelOf(result), pixelOf(blended(mode, c[0], c[1]))) << mode;
        }
    }
    auto after = [](ColorQuad source, uint8_t mode) {
        ColorQuad c{255, 128, 0, 255};
        blendPixel(source, &c, mode, {});
        return pixelOf(c);
    };
    // A half mask gives 255 * 128 >> 8 = 127 for blue and alpha, where divide255 would give 128.
    // This is one of the places where a single pixel departs from a run.
    EXPECT_EQ(after({0, 0, 0, 128}, kBlendAlpha), 0x7F00407Fu);
    // Full alpha must leave the pixel untouched, though the shift used above would turn 255 into
    // 254.
    EXPECT_EQ(after({0, 0, 0, 255}, kBlendAlpha), 0xFF0080FFu);
    EXPECT_EQ(after({0, 0, 0, 0}, kBlendAlpha), 0u);
    EXPECT_EQ(after({0, 0, 0, 255}, kBlendErase), 0u);
    EXPECT_EQ(after({1, 2, 3, 4}, kBlendShader), 0x0000FFFFu);
}

// What a group of shapes looks like after it was put together, coloured and blended. All painted pixels are
// equal, so one stands for the whole; the last column is half covered.
TEST(Compositing, Groups) {
    // The lanes run blue, green, red, alpha. The veil is 0x80777777 premultiplied: 119 * 129 >> 8
    // = 59.
    const ColorQuad backdrop{200, 150, 100, 255}, red{0, 0, 240, 255}, veil{59, 59, 59, 128};
    const ColorQuad both = blended(kBlendNormal, veil, red);
    ColorTransform halved;
    halved.alphaMultiplier = 128;
    halved.updateFlags();

    for (int mode = kBlendLayer; mode <= kBlendHardlight; ++mode) {
        for (bool transformed : {false, true}) {
            Canvas c(4, 1, 4, kPixels32Alpha);
            c.raster.setBackground(200, 150, 100);
            BlendGroupStack group;
            group.groups.push_back({.mode = BlendMode(mode)});
            if (transformed) group.groups[0].setColorTransform(halved);
            // The layer is opened before any shape is added to it; the shapes then name it through
            // their own stacks.
            c.raster.advanceLayer(&group);
            // Some of the modes take alpha away, and outside a layer the target is erased only
            // with this permission.
            c.raster.erasesTarget = true;
            for (uint32_t argb : {0xFFF00000u, 0x80777777u}) {
                BlendGroupStack shape = group;
                // Each shape carries the group's stack plus an entry for itself, which sets it
                // inside the group instead of making it the group.
                shape.groups.emplace_back();
                c.addRect(0, 0, 3.5, 1, c.solid(argb), &shape);
            }
            c.raster.flush();

            ColorQuad inner = both;
            // The transform works on the finished group, so it halves the veil and the red
            // together and not each shape by itself.
            if (transformed)
                for (uint16_t* lane : {&inner.blue, &inner.green, &inner.red, &inner.alpha}) *lane /= 2;
            EXPECT_EQ(c.at(1, 0), pixelOf(blended(mode, inner, backdrop))) << mode << " " << transformed;
            // Only green is looked at: the half covered column must lie midway between the full
            // result and the backdrop's 150, give or take the rounding of several steps.
            const int all = c.at(1, 0) >> 8 & 255, half = c.at(3, 0) >> 8 & 255;
            EXPECT_NEAR(half, (all + 150) / 2, 2) << mode;
        }
    }
}

// White that is turned red in the inner group and darkened by half in the outer one, where one shape lies and
// where two do, and at a border that is half covered.
TEST(Compositing, NestedGroupsColorFromTheInsideOut) {
    ColorTransform reddened, darkened;
    // White loses all its colour and gets a full red back. Darkened afterwards, it is 255 * 128 >>
    // 8 = 127 or 0x7F; in the other order the red would stay at 255.
    reddened.redMultiplier = reddened.greenMultiplier = reddened.blueMultiplier = 0;
    reddened.redOffset = 255;
    darkened.redMultiplier = darkened.greenMultiplier = darkened.blueMultiplier = 128;
    for (ColorTransform* transform : {&reddened, &darkened}) transform->updateFlags();
    BitmapSurface white;
    ASSERT_TRUE(white.create(kSurface32, 1, 1));
    std::memset(white.pixels, 0xFF, 4);

    for (const bool isBitmap : {false, true}) {
        Canvas c(6, 1, 4);
        c.raster.setBackground(0, 0, 0);
        BlendGroupStack group;
        // The outer group goes first, and advanceLayer runs after each push so that every level is
        // opened with the stack that leads to it.
        for (const ColorTransform* transform : {&darkened, &reddened}) {
            group.groups.push_back({.mode = kBlendLayer});
            group.groups.back().setColorTransform(*transform);
            c.raster.advanceLayer(&group);
        }
        // The second rectangle ends at 2, so column 1 has two shapes and columns 3 and 4 have one.
        // Both are opaque white and must look the same.
        for (const double right : {5.5, 2.0}) {
            BlendGroupStack shape = group;
            shape.groups.emplace_back();
            FillColorRecord* fill = c.solid(0xFFFFFFFF);
            if (isBitmap) setBitmapFill(*fill, ColorTransform(), &white, Matrix(), false, false);
            c.addRect(0, 0, right, 1, fill, &shape);
        }
        c.raster.flush();
        for (const int x : {1, 3, 4}) EXPECT_EQ(c.at(x, 0), 0xFF7F0000u) << isBitmap << x;
        // Half of 0x7F over black is about 0x40.
        EXPECT_NEAR(c.at(5, 0) >> 16 & 255, 0x40, 2) << isBitmap;
        EXPECT_EQ(c.at(5, 0) & 0xFFFF, 0u) << isBitmap;
    }
}

// Erasing inside a layer takes away only what the layer holds. Outside one it would cut into the
// target itself, which happens only if erasesTarget is set.
TEST(Compositing, EraseNeedsALayerOrPermission) {
    for (bool inLayer : {false, true}) {
        for (bool allowed : {false, true}) {
            Canvas c(2, 1, 4, kPixels32Alpha);
            c.surface.fillRect({0, 2, 0, 1}, 0xFF305070);
            // Makes what the surface already holds count as the backdrop.
            c.raster.destinationPainted = true;
            c.raster.erasesTarget = allowed;
            BlendGroupStack outer;
            if (inLayer) {
                outer.groups.push_back({.mode = kBlendLayer});
                c.raster.advanceLayer(&outer);
                BlendGroupStack shape = outer;
                shape.groups.emplace_back();
                c.addRect(0, 0, 2, 1, c.solid(0xFFFFFFFF), &shape);
            }
            BlendGroupStack eraser = outer;
            eraser.groups.push_back({.mode = kBlendErase});
            c.addRect(0, 0, 1.5, 1, c.solid(0xFF000000), &eraser);
            c.raster.flush();
            // In a layer the white is gone and the old target shows again; without one, permission
            // decides between nothing left and nothing changed.
            EXPECT_EQ(c.at(0, 0), inLayer || !allowed ? 0xFF305070 : 0u) << inLayer << allowed;
            // With half erased, white of alpha 127 remains in the layer: red is 127 + (0x30 * 129
            // >> 8) = 127 + 24 = 0x97. Erased directly, the target keeps half of each lane, so
            // 0x30 becomes 0x18.
            EXPECT_EQ(c.at(1, 0), inLayer   ? 0xFF97A7B7
                                  : allowed ? 0x80182838
                                            : 0xFF305070)
                << inLayer << allowed;
        }
    }
}

// One that fades away does not give back at once what it masks.
TEST(Compositing, AMaskWithoutAlphaHidesAllBelowIt) {
    for (const uint32_t alpha : {0, 1}) {
        Canvas c(2, 1, 4, kPixels32Alpha);
        c.raster.setBackground(0, 0, 0);
        BlendGroupStack group, mask;
        group.groups.push_back({.mode = kBlendLayer});
        c.raster.advanceLayer(&group);
        BlendGroupStack shape = mask = group;
        shape.groups.emplace_back();
        mask.groups.push_back({.mode = kBlendAlpha});
        c.addRect(0, 0, 2, 1, c.solid(0xFFFFFFFF), &shape);
        // The mask covers pixel 0 only. Its fill has alpha 0 or 1 and must not be dropped as
        // invisible, since the white under it would then stay.
        c.addRect(0, 0, 1, 1, c.solid(alpha << 24), &mask);
        c.raster.flush();
        EXPECT_LE(c.at(0, 0) & 255, alpha);
        // Where the mask has no shape it hides nothing.
        EXPECT_EQ(c.at(1, 0) & 255, 255u);
    }
}

// A blend shader gets each run with its place and what lies below; here it shows them.
TEST(Compositing, BlendShaders) {
    const std::shared_ptr<const ShaderProgram> program = shaderProgram(
        "in float2 f0.xy _OutCoord\nout float4 f1 dst\nnear f2 f0.xy 0\nnear f3 f0.xy 1\nconst f4.x "
        "0.0039215689\n"
        "mul f0.xy f4.x\nconst f1 1\nmov f1.z f0.x\nmov f1.y f2.y\nmov f1.x f3.x");
    Canvas c(300, 3, 4);
    c.raster.setBackground(0, 0x55, 0);
    BlendGroupStack groups;
    // The group holds a bare pointer, so program has to live until the flush.
    groups.groups.push_back({.mode = kBlendShader, .shader = program.get()});
    c.addRect(20, 1, 241, 2.5, c.solid(0xFF770000), &groups);
    c.raster.flush();
    // Red 0x77 comes from the shape through image 1 and green 0x55 from below through image 0.
    // Blue is the position over 255, here 0x14 = 20.
    EXPECT_EQ(c.at(20, 1), 0xFF775514u);
    EXPECT_EQ(c.at(239, 1), 0xFF7755F0u);
    EXPECT_EQ(c.at(19, 1), 0xFF005500u);
}

TEST(Compositing, FifteenBitTargets) {
    Canvas c(4, 2, 4, kPixels15);
    // Two bytes make a pixel, so the row is reached in bytes first and only then read as 16-bit
    // values.
    auto at = [&](int x, int y) {
        return reinterpret_cast<const uint16_t*>(c.surface.pixels() + y * c.surface.rowBytes())[x];
    };
    c.raster.setBackground(7, 128, 255);  // opaque colours are cut
    c.raster.flush();
    // Each channel keeps its upper five bits: red 255 >> 3 = 31, green 128 >> 3 = 16, blue 7 >> 3
    // = 0, and 31 << 10 | 16 << 5 is 0x7E00.
    EXPECT_EQ(at(0, 0), 0x7E00);
    c.begin(4);
    c.addRect(0, 0, 3, 1, c.solid(0x80040404));  // and others dithered: 4 x 129 >> 8 over each channel's half
    c.raster.flush();
    // Below: blue 0, green 135, red 255. Over it: 2, 69, 129; the dither adds 7, 0, 5.
    EXPECT_EQ(at(0, 0), 17 << 10 | 9 << 5 | 1);
    // The dither adds 0 here: 129 >> 3 = 16, 69 >> 3 = 8 and 2 >> 3 = 0.
    EXPECT_EQ(at(1, 0), 16 << 10 | 8 << 5 | 0);
    EXPECT_EQ(at(3, 0), 0x7E00);
}
