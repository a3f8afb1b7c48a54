/*
 * Checks how gradient stops become colours, in three steps: a ramp built from a record and read at
 * single places, a record built from script arguments, and a cache that hands out finished
 * colours. The record helper supplies the stops, as packed colours with alpha in the top byte.
 * Ramp colours are expected premultiplied in that same layout.
 */
#include "raster/fills/gradient.h"

#include <gtest/gtest.h>

namespace {

GradientRecord record(std::initializer_list<std::pair<uint8_t, uint32_t>> stops) {
    GradientRecord r;
    for (auto [ratio, color] : stops) {
        // The count is the write position and moves on only with the second store, so ratio and
        // colour share a slot. The list must be no longer than the record's arrays.
        r.ratios[r.count] = ratio;
        r.colors[r.count++] = color;
    }
    return r;
}

TEST(GradientRamp, RunsFromStopToStop) {
    const GradientRecord blackToWhite = record({{0, 0xFF000000}, {255, 0xFFFFFFFF}});
    const GradientRecord fadeIn = record({{0, 0x00FF8000}, {255, 0xFFFF8000}});
    const GradientRecord twoAtOnePlace = record({{0, 0xFF000000}, {100, 0xFF646464}, {100, 0xFFFF0000}});
    const GradientRecord late = record({{64, 0xFF102030}, {128, 0xFF507090}});
    struct Case {
        const char* what;
        // A reference is enough even for the temporary in the last case: brace initialization
        // keeps it alive as long as the array.
        const GradientRecord& record;
        int interpolation, place;
        uint32_t color;
    };
    // Place 128 of the fade has alpha 0x80, which scales 0xFF8000 to 0x804000. Place 96 lies
    // halfway between stops 64 and 128, so red is halfway from 0x10 to 0x50, 0x30. At a double
    // stop the first colour still holds one place further, at 101.
    const Case cases[] = {
        {"start", blackToWhite, kInterpolatePlain, 0, 0xFF000000},
        {"middle", blackToWhite, kInterpolatePlain, 128, 0xFF808080},
        {"end", blackToWhite, kInterpolatePlain, 255, 0xFFFFFFFF},
        {"behind the end", blackToWhite, kInterpolatePlain, 256, 0xFFFFFFFF},
        {"linear light", blackToWhite, kInterpolateLinearLight, 128, 0xFFBBBBBB},
        {"white stays white", blackToWhite, kInterpolateLinearLight, 255, 0xFFFFFFFF},
        {"transparent", fadeIn, kInterpolatePlain, 0, 0x00000000},
        {"premultiplied", fadeIn, kInterpolatePlain, 128, 0x80804000},
        {"before the first stop", late, kInterpolatePlain, 10, 0xFF102030},
        {"between", late, kInterpolatePlain, 96, 0xFF304860},
        {"after the last stop", late, kInterpolatePlain, 200, 0xFF507090},
        {"at a double stop", twoAtOnePlace, kInterpolatePlain, 100, 0xFF646464},
        {"the step after it", twoAtOnePlace, kInterpolatePlain, 101, 0xFF646464},
        {"behind it", twoAtOnePlace, kInterpolatePlain, 102, 0xFFFF0000},
        {"no stops", GradientRecord(), kInterpolatePlain, 77, 0},
    };
    for (const Case& c : cases) {
        GradientRamp ramp;
        buildGradientRamp(&ramp, c.record, c.interpolation);
        EXPECT_EQ(ramp[c.place], c.color) << c.what;
    }
}

TEST(GradientRecord, ReadsScriptArguments) {
    const uint32_t ratios[] = {0, 255}, colors[] = {0x112233, 0xAABBCC};
    const float alphas[] = {100, 50};
    GradientRecord r;
    // Alphas are percentages: 50 gives 127.5, cut to 0x7F.
    buildGradientRecord(&r, 2, ratios, colors, alphas);
    EXPECT_EQ(r, record({{0, 0xFF112233}, {255, 0x7FAABBCC}}));
}

TEST(GradientColorCache, SharesColoursWhileSomebodyUsesThem) {
    GradientColorCache cache;
    const GradientRecord r = record({{0, 0xFF000000}, {255, 0xFFFFFFFF}});
    auto first = cache.get(r, kInterpolatePlain);
    EXPECT_EQ(first, cache.get(r, kInterpolatePlain));
    EXPECT_NE(first, cache.get(r, kInterpolateLinearLight));
    EXPECT_EQ((*first)[128], (ColorQuad{128, 128, 128, 255}));
    // A weak pointer doesn't keep the colours alive, so it shows that the cache itself holds no
    // share in them.
    std::weak_ptr<const GradientColors> watch = first;
    first.reset();
    EXPECT_TRUE(watch.expired());
    // Each record differs in its colour and is dropped at once; afterwards the first gradient must
    // still come out right.
    for (int i = 0; i < 1000; ++i) cache.get(record({{0, 0xFF000000u + i}}), kInterpolatePlain);
    EXPECT_EQ((*cache.get(r, kInterpolatePlain))[255], (ColorQuad{255, 255, 255, 255}));
}

}  // namespace
