// Gradient, perspective, glyph and shader fills, by the colours that their runs give.

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <random>

#include "foundation/worker_pool.h"
#include "raster/fills/glyph_fill.h"
#include "raster/fills/gradient_fill.h"
#include "raster/fills/perspective_fill.h"
#include "raster/fills/shader_fill.h"
#include "raster/scan/band_painter.h"
#include "tests/raster/canvas.h"
#include "tests/support/shader_text.h"

namespace {

// Gives pixels x0 to x1 - 1 of row y as the fill writes them over below. chooseSpanProcs runs on
// each call, since tests change the fill's data in between, and has to come before colorRunProc is
// read.
std::vector<ColorQuad> run(FillColorRecord* fill, int x0, int x1, int y, ColorQuad below = {}) {
    BandPainter painter(*fill->owner);
    painter.destY = y;
    std::vector<ColorQuad> colors(x1 - x0, below);
    fill->chooseSpanProcs();
    fill->colorRunProc(*fill, painter, x0, x1, colors.data());
    return colors;
}

// Takes the way for single pixels, where colorAt leaves its result in the fill's color. Tests hold
// it against run, because both must agree.
ColorQuad pixel(FillColorRecord* fill, int x, int y) {
    BandPainter painter(*fill->owner);
    painter.destY = y;
    fill->chooseSpanProcs();
    fillKinds[fill->kind]->colorAt(*fill, painter, x);
    return fill->color;
}

// A ramp whose colours are its places: blue is the index up to 255.
FillColorRecord* placeGradient(Canvas* canvas, GradientType type, int spread, const Matrix& inverse,
                               int focus = 0) {
    FillColorRecord* fill = canvas->newFill(kGradientFill);
    auto& data = fill->data<GradientFillData>();
    data.type = type;
    // The spread sits above the two lowest bits, which stay 0 here.
    data.spreadInterpolation = static_cast<uint8_t>(spread << 2);
    data.focalRatio = static_cast<int16_t>(focus);
    data.inverse = inverse;
    data.record.count = 2;
    data.record.ratios = {0, 255};
    data.record.colors = {0xFF000000, 0xFFFF00FF};
    return fill;
}

TEST(GradientFill, PlacesOnTheRampAndBeyond) {
    // One pixel is 128 units of the gradient's square, one place of the ramp; x 0 is in the middle.
    Matrix m;
    m.a = m.d = 128 << 16;
    struct Case {
        GradientType type;
        int spread, x, place;
    };
    // The linear place is x + 128, the radial one 2x. Beyond 255, padding stays at 255, repeating
    // takes off 256 and reflecting counts back from 511: linear x 172 is place 300, which repeats
    // as 44 and reflects as 211.
    const Case cases[] = {
        {kLinearGradient, kPadSpread, 0, 128},       {kLinearGradient, kPadSpread, 100, 228},
        {kLinearGradient, kPadSpread, 200, 255},     {kLinearGradient, kReflectSpread, 172, 211},
        {kLinearGradient, kReflectSpread, 128, 255}, {kLinearGradient, kRepeatSpread, 172, 44},
        {kRadialGradient, kPadSpread, 0, 0},         {kRadialGradient, kPadSpread, 50, 100},
        {kRadialGradient, kPadSpread, 200, 255},     {kFocalGradient, kReflectSpread, 150, 211},
        {kFocalGradient, kRepeatSpread, 150, 44},    {kRadialGradient, kRepeatSpread, 150, 44},
    };
    for (const Case& c : cases) {
        Canvas canvas(8, 8, 1);
        FillColorRecord* fill = placeGradient(&canvas, c.type, c.spread, m);
        SCOPED_TRACE(testing::Message() << "type " << c.type << " spread " << c.spread << " x " << c.x);
        // Distances are estimated: 1 beside the place is possible.
        const int tolerance = c.type == kLinearGradient ? 0 : 1;
        EXPECT_NEAR(run(fill, c.x, c.x + 1, 0)[0].blue, c.place, tolerance);
        EXPECT_NEAR(pixel(fill, c.x, 0).blue, c.place, tolerance);
        // The same pixel inside a longer run.
        const int start = std::max(c.x - 100, 0);
        // Where x is above 0 the run begins up to 100 pixels earlier, so the place is reached in
        // the middle of it and not at its start.
        EXPECT_NEAR(run(fill, start, c.x + 20, 0)[c.x - start].blue, c.place, tolerance);
    }
}

TEST(GradientFill, LinearRunsStepEvenly) {
    std::mt19937 random(3);
    auto pick = [&](int low, int high) { return std::uniform_int_distribution<int>(low, high)(random); };
    for (int round = 0; round < 500; ++round) {
        Canvas canvas(8, 8, 1);
        Matrix m;
        // Drawing the exponent gives small and huge steps alike; an even draw up to 1 << 30 would
        // hardly ever give a small one.
        const int size = 1 << pick(8, 30);
        m.a = pick(-size, size), m.c = pick(-size, size), m.tx = pick(-8000000, 8000000);
        const int spread = pick(0, 2), x0 = pick(0, 3000), y = pick(0, 2000), count = pick(1, 256);
        const auto colors = run(placeGradient(&canvas, kLinearGradient, spread, m), x0, x0 + count, y);
        // Takes one off when the signs differ, so that halves round away from zero: -32768 becomes
        // -32769, which ends as -1 once 0x8000 is added and the sum shifted, just as 32768 ends as
        // 1.
        auto product = [](int64_t p, int64_t q) { return p * q - ((p < 0) != (q < 0)); };
        // Pixels enter in 256ths. Only the first is worked out from the matrix; the others add a
        // >> 8, so the fraction lost in that shift is part of the expected result.
        int64_t u = ((product(x0 * 256, m.a) + product(y * 256, m.c) + 0x8000) >> 16) + m.tx;
        for (int i = 0; i < count; ++i, u += m.a >> 8) {
            // 32768 units of u make one place, and u = 0 is place 128. The shift rounds down for
            // negative u as well.
            int64_t place = (u >> 15) + 128;
            if (spread == kPadSpread) place = std::clamp<int64_t>(place, 0, 255);
            // Odd laps have bit 256 set and run backwards. Place 300 has the low byte 44, and the
            // complement of that is 211.
            if (spread == kReflectSpread && place & 256) place = ~place;
            ASSERT_EQ(colors[i].blue, place & 255) << "round " << round << " pixel " << i;
        }
    }
}

TEST(GradientFill, OneUnitAPixel) {
    Canvas canvas(8, 8, 1);
    FillColorRecord* fill = placeGradient(&canvas, kLinearGradient, kPadSpread, Matrix());
    // The default matrix moves one unit a pixel, so 128 pixels make one place and the first change
    // comes at pixel 128.
    const auto colors = run(fill, 0, 129, 3);
    EXPECT_EQ(colors[0].blue, 128);
    EXPECT_EQ(colors[127].blue, 128);
    EXPECT_EQ(colors[128].blue, 129);
}

TEST(GradientFill, StaysAtItsEndFarAway) {
    // A gradient of 2 pixels: 10,000 pixels on the place is beyond 32 bits.
    Matrix m;
    m.a = m.d = 16384 << 16;
    Canvas canvas(8, 8, 1);
    for (GradientType type : {kLinearGradient, kRadialGradient, kFocalGradient}) {
        FillColorRecord* fill = placeGradient(&canvas, type, kPadSpread, m);
        // For the linear gradient the place is 10000 * 128 + 128, over a million. Cut to 32 bits
        // on the way, it could land anywhere on the ramp instead of at its end.
        for (const ColorQuad& c : run(fill, 10000, 10200, 0)) ASSERT_EQ(c.blue, 255);
        EXPECT_EQ(pixel(fill, 10000, 0).blue, 255);
    }
}

TEST(GradientFill, FocusMovesTheCentre) {
    Matrix m;
    m.a = m.d = 128 << 16;
    Canvas canvas(8, 8, 1);
    for (int focus : {60, -200, 255}) {
        // The expected place keeps the focus at least 6 of 256 units away from the rim, so 255
        // counts as 250.
        const int nearRim = std::clamp(focus, -250, 250);
        // Half way from the focus to the rim, to the right: seen from there that is half the ramp.
        m.tx = -(256 << 14);  // x 128 is the centre
        FillColorRecord* fill = placeGradient(&canvas, kFocalGradient, kPadSpread, m, focus);
        // In 256ths of the radius, half way from focus 60 to the rim is 60 + 98 = 158. A pixel is
        // two of these, so x is 128 + 79 = 207. For focus -200 it is 128 + 14 = 142.
        const int x = 128 + (nearRim + (256 - nearRim) / 2) / 2;
        // With focus 255 only 6 units lie between focus and rim. One pixel covers two of them, a
        // third of the ramp, hence the tolerance of 90.
        EXPECT_NEAR(run(fill, x, x + 1, 0)[0].blue, 128, focus == 255 ? 90 : 2) << focus;
        EXPECT_NEAR(pixel(fill, x, 0).blue, run(fill, x, x + 1, 0)[0].blue, 2) << focus;
    }
}

TEST(GradientFill, ScriptsChooseTypeAndOpacity) {
    GradientRecord record;
    record.count = 2;
    record.colors = {0xFF000000, 0xFFFFFFFF};
    ColorTransform fade;
    fade.alphaMultiplier = 128;
    fade.updateFlags();
    struct Case {
        bool linear;
        int spread, focus, type, focalRatio;
    };
    // A radial gradient that repeats becomes a focal one with focus 0. The last two focus values
    // agree with low nine bits read as a signed number: 0x101 is 257 - 512 = -255, and 0x20F
    // leaves 0x00F, which is 15.
    const Case cases[] = {
        {true, kPadSpread, 0, kLinearGradient, 0},      {false, kPadSpread, 0, kRadialGradient, 0},
        {false, kRepeatSpread, 0, kFocalGradient, 0},   {false, kPadSpread, 0x101, kFocalGradient, -255},
        {false, kPadSpread, 0x20F, kFocalGradient, 15},
    };
    for (const Case& c : cases) {
        Canvas canvas(8, 8, 1);
        FillColorRecord* fill = canvas.newFill();
        setGradientFill(*fill, ColorTransform(), c.linear, static_cast<uint8_t>(c.spread << 2), c.focus,
                        Matrix(), record);
        EXPECT_EQ(fill->data<GradientFillData>().type, c.type);
        EXPECT_EQ(fill->data<GradientFillData>().focalRatio, c.focalRatio);
        EXPECT_EQ(fill->blendMode, kBlendOpaque);
        // The same record at half alpha can no longer be painted as opaque, so a second call on
        // the same fill has to change its blend mode. 128 of 256 turns alpha 255 into 127.
        setGradientFill(*fill, fade, c.linear, 0, 0, Matrix(), record);
        EXPECT_EQ(fill->blendMode, kBlendNormal);
        EXPECT_EQ(pixel(fill, 0, 0).alpha, 127);
    }
}

TEST(PerspectiveFill, MapsTrianglesAndParallelograms) {
    // The unit triangle of texture space on pixels (10, 10), (30, 10), (10, 50).
    const TextureMapping::Corner corners[3] = {{{10, 10}, 0, 0, 1}, {{30, 10}, 1, 0, 1}, {{10, 50}, 0, 1, 1}};
    // Without repeating, 0 to 1 spans the side less one texel: half way along a width of 5 is 4 /
    // 2 = 2 texels. The last number of each corner is 1, so t is 1 all over the plane.
    const TextureMapping clipped = TextureMapping::forTriangle(corners, 5, 9, false);
    EXPECT_NEAR(clipped.u.at(20, 10), 2 * 65536, 1);
    EXPECT_NEAR(clipped.v.at(10, 50), 8 * 65536, 1);
    EXPECT_NEAR(clipped.t.at(17, 23), 1, 1e-5);
    // With repeating, 0 to 1 spans 65536 whatever the size, so half way is 32768; the size shows
    // in the limit, 5 - 1 = 4.
    const TextureMapping repeating = TextureMapping::forTriangle(corners, 5, 9, true);
    EXPECT_NEAR(repeating.u.at(20, 10), 32768, 1);
    EXPECT_EQ(repeating.width.limit, 4);

    struct Case {
        int size;
        bool repeating;
        float scale;
        int limit, last;
    };
    // A clipped limit is one unit below the scale: for 256 it is 0x00FEFFFF, in column 254, whose
    // right neighbour 255 is the last texel. Sides of 1, a clipped 32768 and a repeating 8192 get
    // limit 0, which leaves texel 0 alone.
    for (const Case& c :
         {Case{256, false, 255 * 65536.0f, 0x00FEFFFF, 255}, Case{1, false, 1, 0, 0},
          Case{32768, false, 1, 0, 0}, Case{2, false, 65536, 65535, 1}, Case{8191, true, 65536, 8190, 8190},
          Case{8192, true, 65536, 0, 0}, Case{1, true, 65536, 0, 0}}) {
        const auto side = TextureMapping::Side::of(c.size, c.repeating);
        EXPECT_EQ(side.scale, c.scale) << c.size;
        EXPECT_EQ(side.limit, c.limit) << c.size;
        EXPECT_EQ(side.lastTexel(), c.last) << c.size;
    }
}

TEST(PerspectiveFill, SamplesEverySizeInsideTheBitmap) {
    std::mt19937 random(8);
    for (int round = 0; round < 1500; ++round) {
        const int width = 1 + random() % 4, height = 1 + random() % 4;
        const SurfaceFormat formats[] = {kPalette1, kPalette8, kSurface15, kSurface32};
        BitmapSurface s;
        BitmapPalette palette;
        palette.count = 256;
        std::fill_n(palette.colors, 256, 0xFF404040);
        ASSERT_TRUE(s.create(formats[random() % 4], width, height, &palette));
        // Writes four bytes at a time, so rowBytes * height has to be a multiple of 4. The 15-bit
        // texel 0x2108 holds 8 in each colour, which widens to 8 * 8 + 7 = 71. Palette indices do
        // not matter, as the entries are alike.
        for (int i = 0; i < s.rowBytes * height; i += 4) {
            const uint32_t gray = s.format == kSurface15 ? 0x21082108 : 0xFF404040;
            std::memcpy(s.pixels + i, &gray, 4);
        }
        Canvas canvas(8, 8, 1);
        canvas.raster.qualityFlags = random() & 1;
        FillColorRecord* fill = canvas.newFill(kPerspectiveFill);
        auto& data = fill->data<PerspectiveFillData>();
        data.surface = &s;
        // Whole numbers from -100 to 99: corners can coincide or lie on one line, and the last
        // number of the second corner can be 0 or negative.
        auto any = [&] { return static_cast<float>(random() % 200) - 100; };
        const TextureMapping::Corner corners[3] = {{{any(), any()}, any(), any(), 1},
                                                   {{any(), any()}, any(), any(), any()},
                                                   {{any(), any()}, any(), any(), 1}};
        data.mapping = TextureMapping::forTriangle(corners, width, height, random() & 1);
        // All texels are alike, so every place and every mixture gives the same colour.
        const ColorQuad grey =
            s.format == kSurface15 ? ColorQuad{71, 71, 71, 255} : ColorQuad{64, 64, 64, 255};
        for (const ColorQuad& c : run(fill, 0, 60, static_cast<int>(random() % 50)))
            ASSERT_EQ(c, grey) << s.format;
    }
}

TEST(PerspectiveFill, SmoothsBetweenTexels) {
    BitmapSurface s;
    ASSERT_TRUE(s.create(kSurface32, 3, 1));
    const uint32_t row[3] = {0xFF000000, 0xFF808080, 0xFFFFFFFF};
    std::memcpy(s.pixels, row, sizeof row);
    for (bool smooth : {false, true}) {
        Canvas canvas(8, 8, 1);
        canvas.raster.qualityFlags = smooth;
        FillColorRecord* fill = canvas.newFill(kPerspectiveFill);
        auto& data = fill->data<PerspectiveFillData>();
        data.surface = &s;
        // Four pixels a texel.
        const TextureMapping::Corner corners[3] = {{{0, 0}, 0, 0, 1}, {{8, 0}, 1, 0, 1}, {{0, 8}, 0, 1, 1}};
        data.mapping = TextureMapping::forTriangle(corners, 3, 1, false);
        const auto colors = run(fill, 0, 9, 0);
        // Unsmoothed, the nearest texel counts and a half goes to the lower one: pixel 2 is at 0.5
        // and still black. Smoothed, red climbs by 128 / 4 = 32 a pixel, and it ends at 254
        // because the place stops just short of the last texel.
        const int expected[2][9] = {{0, 0, 0, 128, 128, 128, 128, 255, 255},
                                    {0, 32, 64, 96, 128, 159, 191, 223, 254}};
        for (int x = 0; x < 9; ++x) EXPECT_NEAR(colors[x].red, expected[smooth][x], smooth ? 1 : 0) << x;
    }
}

// Renders boxes of one coverage.
struct BoxRenderer : GlyphRenderer {
    void renderGlyph(const GlyphList& list, GlyphEntry* glyph) override {
        // Counted before the early return, so a glyph that gets no image counts as well. The
        // counter is a plain int and relies on the calls coming one at a time, even when many
        // threads paint.
        ++calls;
        if (glyph->glyph == 0) return;
        auto image = std::make_shared<GlyphImage>();
        image->width = 4, image->height = 2;
        image->hasColors = list.mode == 1;
        if (image->hasColors) {
            // The first row from below is empty but for its last pixel.
            const uint32_t words[8] = {0x02000000, 0x01000000, 0x00000000, 0x00FF8000,
                                       0x00FF8000, 0x00FF8000, 0x00FF8000, 0x00FF8000};
            // Words whose lower 24 bits are zero leave their pixel alone, whatever their top byte
            // holds. The others cover red fully, green by half and blue not at all.
            image->pixels.resize(sizeof words);
            std::memcpy(image->pixels.data(), words, sizeof words);
        } else {
            // The lower row comes first, with only its last pixel covered. In the upper row the
            // second pixel is half covered.
            image->pixels = {0, 0, 0, 255, 255, 128, 255, 255};
        }
        glyph->image = image;
        // glyphAt sets no right side, so the real extent is known only once the glyph is rendered.
        glyph->right = glyph->left + image->width;
        glyph->bottom = glyph->top + image->height;
    }
    int calls = 0;
};

GlyphEntry glyphAt(int x, int y, uint32_t color, uint32_t charCode = 'A') {
    GlyphEntry g;
    // The bottom is set ahead to match the two rows of BoxRenderer's image, so the rows a glyph
    // touches are known before it is rendered.
    g.left = x, g.top = y, g.bottom = y + 2;
    g.color = color;
    g.glyph = charCode;
    return g;
}

TEST(GlyphFill, CompositesTheGlyphsOfARow) {
    Canvas canvas(32, 32, 1);
    BoxRenderer renderer;
    FillColorRecord* fill = canvas.newFill(kGlyphFill);
    fill->blendMode = kBlendNormal;
    auto& data = fill->data<GlyphFillData>();
    data.list().renderer = &renderer;
    data.addGlyph(glyphAt(20, 10, 0xFFFFFFFF), {});
    data.addGlyph(glyphAt(2, 5, 0xFFFFFFFF), {});
    data.addGlyph(glyphAt(8, 5, 0xFFFF0000), {});
    data.addGlyph(glyphAt(12, 5, 0xFFFF0000, 0), {});  // cannot be rendered
    // Comes after the glyphs are added and before the first row is read, and again below once the
    // text has changed.
    fillKinds[kGlyphFill]->joinPass(*fill);

    const ColorQuad below{10, 10, 10, 255};
    auto row = run(fill, 0, 32, 5, below);
    EXPECT_EQ(row[1], below);
    EXPECT_EQ(row[2], (ColorQuad{255, 255, 255, 255}));
    // White at half coverage over 10 is 10 + 245 / 2 = 132.5, which comes out as 133.
    EXPECT_EQ(row[3], (ColorQuad{133, 133, 133, 255}));
    EXPECT_EQ(row[8], (ColorQuad{1, 1, 255, 255}));
    EXPECT_EQ(row[12], below);
    // Row 5 holds three glyphs, counting the one without an image; the glyph in row 10 was added
    // first but has not been asked for yet.
    EXPECT_EQ(renderer.calls, 3) << "only what the row needs";
    // Begins inside the glyph at 2: index 0 is x 4, which is empty in the lower row, and index 1
    // is x 5.
    row = run(fill, 4, 11, 6, below);
    EXPECT_EQ(row[0], below);
    EXPECT_NE(row[1], below) << "the last pixel of the lower row";
    EXPECT_NE(run(fill, 0, 32, 10, below)[21], below);
    EXPECT_NE(run(fill, 0, 32, 5, below)[2], below) << "back to an earlier row";
    EXPECT_EQ(pixel(fill, 0, 5), ColorQuad());
    EXPECT_EQ(pixel(fill, 2, 5).red, 254) << "full coverage is 255 of 256";

    data.addGlyph(glyphAt(0, 5, 0xFFFFFFFF), {});  // begins a new text
    fillKinds[kGlyphFill]->joinPass(*fill);
    // x 8 was covered by the old text only; the new glyph reaches from 0 to 3.
    EXPECT_EQ(run(fill, 0, 32, 5, below)[8], below);
}

TEST(GlyphFill, LeavesWhatLiesBetweenTheLetters) {
    for (FillKindNumber kind : {kGlyphFill, kLcdGlyphFill}) {
        for (int scale : {1, 4}) {
            Canvas canvas(32, 8, scale);
            canvas.raster.setBackground(0x11, 0x22, 0x33);
            BoxRenderer renderer;
            FillColorRecord* fill = canvas.newFill(kind);
            auto& data = fill->data<GlyphFillData>();
            data.list().renderer = &renderer;
            // Mode 1 makes BoxRenderer give an image with colours, so it goes with the LCD kind.
            data.list().mode = kind == kLcdGlyphFill;
            data.addGlyph(glyphAt(2, 5, 0xFFFFFFFF), {});
            canvas.addRect(0, 0, 32, 8, fill);
            canvas.raster.flush();
            EXPECT_EQ(canvas.at(20, 5), 0xFF332211u) << kind << " " << scale;
            EXPECT_NE(canvas.at(2, 5), 0xFF332211u) << kind << " " << scale;
        }
    }
}

TEST(GlyphFill, WideGlyphsShowBehindNarrowOnes) {
    Canvas canvas(32, 32, 1);
    BoxRenderer renderer;
    FillColorRecord* fill = canvas.newFill(kGlyphFill);
    fill->blendMode = kBlendNormal;
    auto& data = fill->data<GlyphFillData>();
    GlyphEntry wide = glyphAt(0, 0, 0xFFFFFFFF);
    auto image = std::make_shared<GlyphImage>();
    image->width = 30, image->height = 1;
    image->pixels.assign(30, 255);
    wide.right = 30;
    wide.image = image;
    data.list().renderer = &renderer;
    data.addGlyph(wide, {});
    data.addGlyph(glyphAt(2, 0, 0xFFFFFFFF), {});
    fillKinds[kGlyphFill]->joinPass(*fill);
    run(fill, 0, 8, 0);
    // The narrow glyph ends before x 6, and this run starts well beyond it. The wide glyph, which
    // begins further left, must still be found here.
    EXPECT_EQ(run(fill, 20, 21, 0)[0].red, 254);
}

TEST(GlyphFill, ColourCoverageLeavesAlphaAlone) {
    Canvas canvas(32, 32, 1);
    BoxRenderer renderer;
    FillColorRecord* fill = canvas.newFill(kLcdGlyphFill);
    auto& data = fill->data<GlyphFillData>();
    data.list().renderer = &renderer;
    data.list().mode = 1;
    data.addGlyph(glyphAt(2, 5, 0xFFFFFFFF), {});
    fillKinds[kLcdGlyphFill]->joinPass(*fill);
    const ColorQuad below{0, 0, 0, 77};
    const auto upper = run(fill, 0, 8, 5, below), lower = run(fill, 0, 8, 6, below);
    // Coverage counts for each colour by itself: 0, 128 and 255 of 256 of white give 0, 127 and
    // 254. Alpha keeps the 77 from below.
    EXPECT_EQ(upper[2], (ColorQuad{0, 127, 254, 77}));
    for (int x = 0; x < 5; ++x) EXPECT_EQ(lower[x], below) << x;
    EXPECT_EQ(lower[5], (ColorQuad{0, 127, 254, 77}));
}

// Each thread works on its own part of the fills' data; the picture is that of a single one.
TEST(AllFills, PaintedByManyThreads) {
    BitmapSurface s;
    ASSERT_TRUE(s.create(kSurface32, 30, 30));
    // 899 * 12345 is below 1 << 24, so the numbers do not reach into alpha.
    for (int i = 0; i < 900; ++i) reinterpret_cast<uint32_t*>(s.pixels)[i] = 0xFF000000 | i * 12345;
    BoxRenderer renderer;
    WorkerPool workers(8, false);
    // Each painting has its own canvas and glyph entries but shares the surface and the renderer,
    // so calls add up: 2000 alone and five times 2000 with threads make 12000.
    auto paint = [&](WorkerPool* pool) {
        Canvas c(200, 400, 4, kPixels32, 10, pool);
        c.raster.qualityFlags = Raster::kSmoothBitmaps;
        c.raster.setBackground(255, 255, 255);
        Matrix m;
        m.a = m.d = 100 << 16;
        c.add({0, 0, 200, 30, 150, 400, 10, 380}, placeGradient(&c, kRadialGradient, kReflectSpread, m));
        FillColorRecord* bitmap = c.newFill(kBitmapFill);
        auto& data = bitmap->data<BitmapFillData>();
        data.surface = &s;
        data.inverse.a = data.inverse.d = 40000;
        data.inverse.b = 9000;
        bitmap->chooseSpanProcs();
        c.add({20, 20, 120, 40, 90, 390, 10, 300}, bitmap);
        FillColorRecord* text = c.newFill(kGlyphFill);
        text->blendMode = kBlendNormal;
        auto& glyphs = text->data<GlyphFillData>();
        glyphs.list().renderer = &renderer;
        // The remainders keep the glyphs on the canvas: they reach at most x 189 + 4 and y 389 +
        // 2.
        for (int i = 0; i < 2000; ++i)
            glyphs.addGlyph(glyphAt(i * 37 % 190, i * 53 % 390, 0xFF000000 | i * 99), {});
        text->chooseSpanProcs();
        c.addRect(0, 0, 200, 400, text);
        c.raster.flush();
        std::vector<uint32_t> pixels;
        for (int y = 0; y < 400; ++y) {
            for (int x = 0; x < 200; ++x) pixels.push_back(c.at(x, y));
        }
        return pixels;
    };
    const auto alone = paint(nullptr);
    EXPECT_EQ(renderer.calls, 2000);
    // Painted several times, since threads that disturb each other may do so only under some
    // timings.
    for (int i = 0; i < 5; ++i) ASSERT_EQ(paint(&workers), alone);
    EXPECT_EQ(renderer.calls, 12000) << "each glyph once";
}

// Blue and green are twice the place.
const char kPlaces[] =
    "in float2 f0.xy _OutCoord\nout float4 f1 dst\nconst f2.x 0.007843138\nmul f0.xy f2.x\nmov f1.z f0.x\n"
    "mov f1.y f0.y\nconst f1.w 1";

TEST(ShaderFill, RunsTheShaderAtPixelCentres) {
    // The shader's factor 0.007843138 is 2 / 255; x goes to blue and y to green. Pixel 10 has its
    // centre at 10.5, which gives 21, and row 20 gives 41. The program is held here while the fill
    // gets a bare pointer to it.
    const std::shared_ptr<const ShaderProgram> program = shaderProgram(kPlaces);
    Canvas canvas(32, 32, 1);
    FillColorRecord* fill = canvas.newFill();
    ColorTransform half;
    half.redMultiplier = 128;
    half.updateFlags();
    // The transform halves red, which is 0 in the expected colours, so blue, green and alpha must
    // come through unchanged.
    setShaderFill(*fill, half, Matrix(), program.get());
    const auto colors = run(fill, 10, 117, 20);
    for (int i : {0, 6, 63, 64, 106})
        EXPECT_EQ(colors[i], (ColorQuad{uint16_t(21 + 2 * i), 41, 0, 255})) << i;

    Matrix mirrored;
    mirrored.a = -65536;
    // x becomes 50 - x, so the centre 0.5 reads 49.5 and blue is 99.
    mirrored.tx = 50 << 16;
    fill->releaseCache();
    setShaderFill(*fill, half, Matrix(), program.get());
    // The inverse is written straight into the data, after setShaderFill has set up the rest from
    // a default matrix.
    fill->data<ShaderFillData>().inverse = mirrored;
    EXPECT_EQ(run(fill, 0, 1, 0)[0].blue, 99);

    fill->releaseCache();
    const ColorQuad below{1, 2, 3, 255};
    EXPECT_EQ(run(fill, 0, 1, 0, below)[0], below) << "its shader has gone";
}

}  // namespace
