/*
 * Checks colour arithmetic in which a multiplier of 256 means 1 and the offset is added after the
 * multiplication. ColorTransform is tried on single colours, on its own composition and on
 * gradient stops; it goes by its flags, so fields set by hand need updateFlags before use.
 * buildColorTransformLut picks a mode for runs of premultiplied pixels, or gives null when there
 * is nothing to do. The function expected works out each mode lane by lane, and the runs must
 * match it exactly.
 */
#include "raster/color_transform.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "raster/fills/gradient.h"

namespace {

ColorTransform allChannels(int16_t multiplier, int16_t offset) {
    ColorTransform t{0, multiplier, offset, multiplier, offset, multiplier, offset, multiplier, offset};
    t.updateFlags();
    return t;
}

TEST(ColorTransform, ScalesOffsetsAndClampsEachChannel) {
    struct Case {
        int16_t multiplier, offset;
        uint8_t in, out;
    };
    // The value is in * multiplier >> 8 plus the offset, clamped to 0 to 255: 200 * 128 >> 8 =
    // 100, and 10 more is 110. The shift rounds down, so 255 * 255 >> 8 is 254.
    const Case cases[] = {
        {512, 0, 200, 255},
        {-256, 0, 200, 0},
        {256, -300, 255, 0},
        {128, 10, 200, 110},
        {256, 5, 10, 15},
        {-256, 255, 55, 200},
        {32767, 255, 255, 0},  // the sum leaves 16 bits and comes
                               // back negative
        {255, 0, 255, 254},
        {-1, 0, 1, 0},
    };
    for (const Case& c : cases) {
        const ColorTransform t = allChannels(c.multiplier, c.offset);
        SCOPED_TRACE(testing::Message() << c.multiplier << " " << c.offset << " on " << int{c.in});
        // The factor repeats the byte in the four channels: 200 becomes 0xC8C8C8C8.
        EXPECT_EQ(t.applyToColor(c.in * 0x01010101u), c.out * 0x01010101u);
        ColorQuad quad{c.in, c.in, c.in, c.in};
        t.applyToColors(&quad, 1);
        EXPECT_EQ(quad, (ColorQuad{c.out, c.out, c.out, c.out}));
    }
    ColorTransform perChannel = allChannels(256, 0);
    perChannel.alphaOffset = 1;
    perChannel.redOffset = 2;
    perChannel.greenOffset = 3;
    perChannel.blueOffset = 4;
    EXPECT_EQ(perChannel.applyToColor(0x10203040), 0x10203040u) << "the flags still say identity";
    perChannel.updateFlags();
    EXPECT_EQ(perChannel.flags, ColorTransform::kOffsets);
    EXPECT_EQ(perChannel.applyToColor(0x10203040), 0x11223344u);
}

TEST(ColorTransform, ComposesInnerBeforeOuter) {
    const ColorTransform half = allChannels(128, 10), shift = allChannels(256, 100);
    ColorTransform out;
    // The last argument is applied first: (x + 100) / 2 + 10 = x / 2 + 60. The other way round the
    // offset would be 110.
    ColorTransform::compose(&out, half, shift);
    EXPECT_EQ(out, allChannels(128, 60));

    ColorTransform::compose(&out, half, ColorTransform());
    EXPECT_EQ(out, half);
    ColorTransform::compose(&out, ColorTransform(), half);
    EXPECT_EQ(out, half);

    // (x / 2 + 10) * 2 - 20 = x, so the flags must say identity as well.
    ColorTransform::compose(&out, allChannels(512, -20), allChannels(128, 10));
    EXPECT_EQ(out.flags, 0u) << "the two cancel out";

    ColorTransform chain = half;
    chain.concat(shift);
    EXPECT_EQ(chain, allChannels(128, 60));
}

TEST(ColorTransform, LimitsTheStopsOfAGradient) {
    GradientRecord record;
    record.count = 20;
    record.colors.fill(0xFF000000);
    allChannels(256, 7).applyToGradientStops(&record);
    EXPECT_EQ(record.count, 16);
    // Alpha is 255 already and is clamped, so the 7 shows only in the colour bytes.
    EXPECT_EQ(record.colors[15], 0xFF070707u);
}

// What each mode must give, lane by lane.
ColorQuad expected(const ColorTransformLut& lut, const ColorQuad& in) {
    uint16_t lanes[4] = {in.blue, in.green, in.red, in.alpha};
    const uint8_t* tables[3] = {lut.blueTable, lut.greenTable, lut.redTable};
    const int newAlpha = lut.alphaTable[in.alpha];
    for (int i = 0; i < 4; ++i) {
        const int c = lanes[i];
        if (lut.mode == ColorTransformLut::kAlphaScale) {
            // Premultiplied colours shrink along with their alpha, so one multiplier serves the
            // four lanes.
            lanes[i] = c * lut.multipliers[3] >> 8;
        } else if (lut.mode == ColorTransformLut::kArithmetic) {
            // The 2 here and the 128 below make up 256, so the product is c * multiplier >> 8 as
            // long as the doubled multiplier fits in 16 bits; from 16384 on it wraps.
            const int doubled = int16_t(lut.multipliers[i] * 2);
            lanes[i] = std::clamp(((c * 128) * doubled >> 16) + lut.offsets[i], 0, 255);
        } else if (newAlpha == 0 || i == 3) {
            lanes[i] = newAlpha;
        } else {
            // Divides the colour by its alpha through a reciprocal: 64 at alpha 128 gives 64 * 510
            // >> 8 = 127. An alpha of 0 must have been caught above by an alphaTable[0] of 0,
            // since the division cannot take it.
            const int straight = in.alpha == 255 ? c : (c * (0xFF00 / in.alpha) >> 8) & 255;
            // With the 1 added, an alpha of 255 leaves the table's value as it is: v * 256 >> 8 =
            // v.
            lanes[i] = tables[i][straight] * (newAlpha + 1) >> 8;
        }
    }
    return {lanes[0], lanes[1], lanes[2], lanes[3]};
}

TEST(ColorTransformLut, ChoosesItsModeByVersionAndTransform) {
    ColorTransform fade = allChannels(256, 0);
    fade.alphaMultiplier = 100;
    fade.updateFlags();
    ColorTransform marked;  // an identity that claims to do something
    marked.flags = 1;
    using Lut = ColorTransformLut;
    struct Case {
        int version;
        ColorTransform transform;
        bool translucent;
        int mode;  // -1: none
    };
    // In these cases version 8 ignores a flag without effect while version 6 acts on it.
    // Arithmetic serves opaque pixels with multipliers of 256 and a positive offset; a negative
    // offset, a multiplier of 200 or translucent pixels lead to the tables.
    const Case cases[] = {
        {8, ColorTransform(), false, -1},
        {8, marked, false, -1},
        {6, marked, false, Lut::kArithmetic},
        {6, marked, true, Lut::kTables},
        {7, fade, false, Lut::kAlphaScale},
        {6, fade, false, Lut::kTables},
        {8, allChannels(256, 5), false, Lut::kArithmetic},
        {8, allChannels(256, 5), true, Lut::kTables},
        {8, allChannels(256, -5), false, Lut::kTables},
        {8, allChannels(200, 5), false, Lut::kTables},
    };
    for (const Case& c : cases) {
        const auto lut = buildColorTransformLut(c.version, c.transform, c.translucent);
        EXPECT_EQ(lut ? int{lut->mode} : -1, c.mode) << "case " << &c - cases;
    }
    EXPECT_EQ(Lut::forBlendGroup(ColorTransform()), nullptr);
    EXPECT_EQ(Lut::forBlendGroup(allChannels(256, 5))->mode, Lut::kTables);
    EXPECT_EQ(Lut::forBlendGroup(fade)->mode, Lut::kAlphaScale);
}

TEST(ColorTransformLut, MapsRunsOfPremultipliedPixels) {
    // The seed is fixed, so a failing round comes back on the next run.
    std::mt19937 random(1);
    auto pick = [&](int low, int high) { return std::uniform_int_distribution<int>(low, high)(random); };
    for (int round = 0; round < 300; ++round) {
        ColorTransform t;
        if (round % 3 == 0) {
            // Every third round touches alpha alone, which random values in all channels would
            // hardly ever do.
            t.alphaMultiplier = pick(0, 256);
        } else {
            // About one multiplier in ten is 50 times as large; the greatest, 600 * 50 = 30000,
            // still fits in int16_t.
            for (int16_t* m : {&t.alphaMultiplier, &t.redMultiplier, &t.greenMultiplier, &t.blueMultiplier})
                *m = pick(-40, 600) * (pick(0, 9) ? 1 : 50);
            for (int16_t* o : {&t.alphaOffset, &t.redOffset, &t.greenOffset, &t.blueOffset})
                *o = pick(-255, 255);
        }
        t.updateFlags();
        const auto lut = buildColorTransformLut(8, t, round & 1);
        if (!lut) continue;
        std::vector<ColorQuad> quads(pick(1, 9));
        for (ColorQuad& q : quads) {
            q.alpha = pick(0, 3) ? pick(0, 255) : 255;
            // A premultiplied colour cannot exceed its alpha.
            for (uint16_t* c : {&q.blue, &q.green, &q.red}) *c = pick(0, q.alpha);
        }
        std::vector<ColorQuad> out = quads;
        lut->applyToSpan(out.data(), static_cast<int>(out.size()));
        for (size_t i = 0; i < quads.size(); ++i)
            ASSERT_EQ(out[i], expected(*lut, quads[i])) << "mode " << int{lut->mode} << " pixel " << i;
    }
}

TEST(ColorTransformLut, KeepsTransparentPixelsTransparent) {
    const auto lut = buildColorTransformLut(8, allChannels(256, 50), true);
    ColorQuad clear{};
    // Added plainly, the offset would raise alpha from 0 to 50 and make the pixel visible.
    lut->applyToSpan(&clear, 1);
    EXPECT_EQ(clear, ColorQuad{});
}

}  // namespace
