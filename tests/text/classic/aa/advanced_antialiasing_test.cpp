/*
 * Tests smooth glyph rendering from two sides. The fixture builds a movie whose font has zones and
 * whose text has a settings tag, paints it and reads pixel rows back as letters. The later tests
 * do without a movie: they hand outlines made of boxes to the fitting and the distance field
 * renderer, or fill a glyph cache, and compare points, coverage or what is left.
 */
#include "display/drawing/font_state.h"
#include "player/movie/tags.h"
#include "tests/text/classic/field_test.h"
#include "text/classic/aa/antialias_tables.h"
#include "text/classic/aa/distance_field.h"
#include "text/classic/aa/distance_shape.h"
#include "text/classic/aa/glyph_render_context.h"
#include "text/classic/aa/outline_fitting.h"
#include "text/classic/lines/line_geometry.h"
#include "text/classic/lines/seen_letters.h"
#include "text/classic/render_settings.h"

namespace {

using Kind = OutlinePoint::Kind;

// Adds five points, the last of which closes the contour on the first, so a second box starts at
// index 5. The tests index points by this. Passing left greater than right reverses the winding,
// which makes a hole in a box around it.
void addBox(GlyphOutline* outline, float left, float bottom, float right, float top) {
    outline->insert(outline->end(), {{left, bottom, Kind::kMove},
                                     {right, bottom, Kind::kAnchor},
                                     {right, top, Kind::kAnchor},
                                     {left, top, Kind::kAnchor},
                                     {left, bottom, Kind::kAnchor}});
}

class SmoothTextTest : public FieldTest {
  protected:
    // Flag bytes for settings(). They differ in the three bits below the top two, which hold 0, 1
    // and 2.
    static constexpr uint8_t kUnfitted = 0x40, kPixel = 0x48, kSubpixel = 0x50;

    void TearDown() override {
        player.reset();
        globals.release();
    }

    // Each glyph's zones are its box.
    static std::string settings(const char* character, uint8_t flags) {
        // The zones belong to the font and the settings to one text, so `character` names the
        // field or static text that is to be smooth.
        std::string source = "#tag 73 $font 00";
        for (int glyph = 0; glyph < 99; ++glyph) source += " 02 00 00 00 00 80 41 80 42 03";
        odc::Writer record;
        record.u8(flags);
        record.append(odc::Bytes(9, 0));
        return source.append("\n#tag 74 ").append(character).append(hex(record)).append("\n");
    }
    // The height is in twentieths of a pixel and is stored negated: 260 gives letters of 13
    // pixels. It has to be set before the text is appended, since new text takes the default
    // format of that moment.
    TextField& start(int version, uint8_t flags, int32_t height, const char16_t* text) {
        place({.version = version, .more = settings("$field", flags)}).defaultFormat.size = -height;
        append(text);
        paint();
        return field();
    }
    // "#" black, "." white, "g" grey, "c" coloured
    std::string row(int y, int count = 24) {
        std::string text;
        for (int x = 0; x < count; ++x) {
            const uint32_t color = at(x, y);
            // The order of the tests matters. Multiplying the lowest byte by 0x10101 repeats it in
            // all three channels, so 0x808080 equals its product and is grey, while 0x808090 gives
            // 0x909090 and counts as coloured. Greys up to 0x040404 pass as black.
            text += color == 0xFFFFFF                  ? '.'
                    : color != (color & 255) * 0x10101 ? 'c'
                    : color < 0x050505                 ? '#'
                                                       : 'g';
        }
        return text;
    }
};

TEST_F(SmoothTextTest, FittedGlyphsAreSharpAndEvenlySpacedWhereverTheyStand) {
    // With colour off, edges can be black, white or grey, as the patterns below need.
    getGlyphRenderContext(*player).lcdDisplay = false;
    TextField& f = start(10, kPixel, 260, u"abc");  // 4.875 by 8.125 pixels, 6.5 apart
    // The 6.5 pixels between letters are 130 twips. Fitting rounds them to 7 pixels, 140 twips,
    // which is also the period of the pattern below.
    EXPECT_EQ(getTextWidth(f), 3 * 140);
    // Goes through positions within one pixel, 0 to 18 twips. The letters have to snap to whole
    // pixels from each of them.
    for (int32_t twips = 0; twips < 20; twips += 3) {
        f.displayObject->matrix.tx = twips;
        f.displayObject->invalidate();
        paint();
        EXPECT_NE(row(8).find(".#####..#####..#####."), std::string::npos) << row(8);
        // Rows at the same distance from the letter's middle are alike, so neither its top nor its
        // bottom is more blurred than the other.
        EXPECT_EQ(row(3), row(12));
        EXPECT_EQ(row(4), row(11));
    }
    f.displayObject->setTransformProperty(DisplayObject::kXScale, 200);
    validateLayout(f);
    EXPECT_EQ(getTextWidth(f), 3 * 140) << "laid out in its own pixels";

    // Centred text keeps its own advances, and so does all without the fitting.
    f.displayObject->setTransformProperty(DisplayObject::kXScale, 100);
    ensureTextRenderSettings(*f.displayObject).gridFitType = TextRenderSettings::kSubpixelFit;
    validateLayout(f);
    EXPECT_EQ(getTextWidth(f), 3 * 130);
}

TEST_F(SmoothTextTest, FittedLinesBreakAlikeAndHaveRoomAtEverySize) {
    for (int32_t height = 240; height < 290; height += 8) {
        TextField& f =
            start(10, kPixel, height, u"one of two or three words that go on, then others as before");
        // Taken before any scaling, as the reference for all the scales below.
        const std::u16string broken = lines();
        for (int scale = 50; scale < 310; scale += 20) {
            for (const auto side : {DisplayObject::kXScale, DisplayObject::kYScale})
                f.displayObject->setTransformProperty(side, scale);
            validateLayout(f);
            EXPECT_EQ(lines(), broken) << height << " at " << scale;
            for (int32_t i = 0; i < f.lineCount(); ++i) {
                // Blanks at the end of a line may hang over the edge, so the last other letter is
                // measured. In a line of blanks the search gives npos, which becomes -1 and so
                // position 0.
                const int32_t end = int32_t(f.lineText(i).find_last_not_of(' ')) + 1;
                EXPECT_LE(getCharX(f, i, end), f.textRect.xmax + 1) << height << " at " << scale;
            }
        }
    }
}

// Whole pixels would be too coarse for them.
TEST_F(SmoothTextTest, SmallLettersStandEvenlyAtEverySize) {
    getGlyphRenderContext(*player).lcdDisplay = false;
    TextField& f = start(10, kPixel, 100, u"abcdef");  // 2.5 pixels apart
    // Here the 50 twips of a letter stay as they are: rounding 2.5 pixels to 2 or 3 would shift it
    // by a fifth.
    EXPECT_EQ(getTextWidth(f), 6 * 50);
    for (const auto side : {DisplayObject::kXScale, DisplayObject::kYScale})
        f.displayObject->setTransformProperty(side, 400);
    f.displayObject->invalidate();
    paint();
    std::string even;
    // At 400 percent, 2.5 pixels become 10, the length of this pattern. Six repeats without a slip
    // show that no rounding error builds up.
    for (int letter = 0; letter < 6; ++letter) even += "g#######g.";
    EXPECT_NE(row(15, 80).find(even), std::string::npos) << row(15, 80);
}

// They are laid out narrower than the font has them, all by the same.
TEST_F(SmoothTextTest, WideAndNarrowLettersOfAnEnlargedWordStandEquallyFarApart) {
    TextField& f = start(10, kPixel, 180, u"");
    // Set before the text is appended, so that its letters are kerned.
    f.defaultFormat.styleFlags |= TextFormatRecord::kKerning;
    append(u"abAVab");
    const auto width = [&f](int32_t letter) {
        return getSeenX(f, 0, letter + 1, LetterSize::kOther) - getSeenX(f, 0, letter, LetterSize::kOther);
    };
    // Half the height of 180 is 90 twips for each of six letters, less 23 for the pair AV. The
    // fitted text must come out below that.
    EXPECT_LT(getTextWidth(f), 6 * 90 - 23);
    // Letter 1 is the b before A, letter 2 is A itself. Both would be equally wide but for the
    // kerning, so their difference is the kerning alone.
    EXPECT_NEAR(width(1) - width(2), 23, 1) << "by which A is nearer to V";
}

TEST_F(SmoothTextTest, EdgesAreColouredOnlyWhereThatIsRight) {
    // The second and fourth cases differ in the rotation alone, the first three in the version
    // alone.
    const struct {
        int version;
        double rotation;
        bool coloured;
    } cases[] = {{8, 0, true}, {10, 0, true}, {9, 0, false}, {10, 20, false}, {7, 0, false}};
    for (const auto& c : cases) {
        DisplayObject& object = *start(c.version, kUnfitted, 260, u"abc").displayObject;
        object.setTransformProperty(DisplayObject::kRotation, c.rotation);
        object.invalidate();
        paint();
        EXPECT_EQ(row(9).find('c') != std::string::npos, c.coloured) << &c - cases;
        // Without this a case that expects no colour would pass on an empty row.
        EXPECT_NE(row(9).find("###"), std::string::npos) << &c - cases;
    }
}

TEST_F(SmoothTextTest, WhatItCannotServeIsDrawnFromOutlines) {
    auto hasGlyphFill = [&] {
        field().displayObject->invalidate();
        paint();
        // The first fill record decides. An object without any counts as not drawn from glyph
        // images.
        const FillColorRecord* fill = field().displayObject->fillRecords;
        return fill && (fill->kind == kLcdGlyphFill || fill->kind == kGlyphFill);
    };
    Matrix& matrix = start(8, kSubpixel, 320, u"a").displayObject->matrix;
    EXPECT_TRUE(hasGlyphFill());
    for (auto [a, c] : {std::pair{1.0, 0.1}, {-1.0, 0.0}, {40.0, 0.0}}) {  // skewed, mirrored, huge
        // Sets the whole matrix, so the cases do not add up.
        matrix.set(a, 0, c, 1, 400, 0, true);
        EXPECT_FALSE(hasGlyphFill()) << a;
        // The letter must still be drawn, by its edges, and not just be gone.
        EXPECT_TRUE(field().displayObject->renderEdges);
    }
    // Back to an unchanged matrix first, so that the movie's mode alone can be the reason for
    // outlines.
    matrix = Matrix();
    player->rootMovie->antialiasMode = 0;
    EXPECT_FALSE(hasGlyphFill());
}

TEST_F(SmoothTextTest, StaticTextIsFittedToo) {
    getGlyphRenderContext(*player).lcdDisplay = false;
    // One glyph of 13 pixels at 2.3, 12.3, in a box that just holds it.
    const std::string text =
        "#tag 33 $text 48 B9 20 54 7B 00 00 08 08 8F $font 00 00 00 FF 2E 00 F6 00 04 01 01 21 00 00\n";
    show("#movie 10 120x80\n" + fontTag({}) + text + settings("$text", kPixel) + "#place text - 1\n", 120,
         80);
    // Black from column 3 to 7 without grey beside it: the width of 4.875 pixels has become 5,
    // although the text stands at a fraction of a pixel.
    EXPECT_EQ(row(4, 10), "...#####..");
    EXPECT_EQ(row(11, 10), "...#####..");
    EXPECT_EQ(row(12, 10), "..........");
}

TEST_F(SmoothTextTest, CutoffsComeFromTheTablesAndTheSettings) {
    // A copy: the changes below reach the lookups through `expect`, not the field.
    TextRenderSettings settings = ensureTextRenderSettings(*place({.version = 9}).displayObject);
    Movie& movie = *player->rootMovie;
    auto expect = [&](float size, uint32_t color, float inside, float outside, bool builtinOnly = false) {
        const GlyphStyle style = resolveAntialiasRow(*movie.fonts[0], size, color, settings, builtinOnly);
        EXPECT_NEAR(style.adjustedInside, inside, 1e-4) << size;
        EXPECT_NEAR(style.adjustedOutside, outside, 1e-4) << size;
    };
    EXPECT_EQ(builtinAntialiasTables().tables.size(), 49u);
    expect(4, 0, 0.25f, -0.53f);  // as a thin font, for lack of a hint
    expect(10, 0, 0.225f, -0.485f);
    expect(99, 0xFFFFFF, 0.34f, -0.86f);

    setAntialiasTableRows(movie, "Box", 0, {{10, kDarkText, 1, -1}, {20, kDarkText, 2, -3}});
    // Size 15 lies midway between the rows for 10 and 20, so the cutoffs are the means: (1 + 2) /
    // 2 and (-1 - 3) / 2. The rows are for dark text but serve white text too.
    expect(15, 0xFFFFFF, 1.5f, -2);
    expect(15, 0, 0.5f, -0.56f, true);
    settings.thickness = 900;
    // Thickness moves both cutoffs the same way, from 1 and -1 to 0.8 and -1.2. Sharpness, tried
    // below with the thickness back at 0, moves them towards each other.
    expect(10, 0, 0.8f, -1.2f);
    settings.thickness = 0;
    settings.sharpness = 200;
    expect(10, 0, 0.9f, -0.9f);

    settings.sharpness = 0;
    movie.fonts[0]->tagCode = kTagFont4;
    // Forgotten so that the table is chosen anew for the changed tag code.
    FontState::of(*movie.fonts[0]).cachedAntialiasTable = nullptr;
    expect(4, 0, 0.436f, -0.44f);  // its name does not count
}

TEST(DistanceFieldTest, CoverageAddsUpToTheArea) {
    // Two boxes that overlap and a hole; the top is an arch of 2/3 of its box.
    GlyphOutline outline;
    addBox(&outline, 0, 0, 768, 512);
    // Goes between the two top corners and bends the top edge. The control point lies 512 above
    // them, so the curve rises by half of that, 256.
    outline.insert(outline.begin() + 3, {384, 1024, Kind::kControl});
    addBox(&outline, 512, 128, 1024, 256);
    addBox(&outline, 256, 128, 128, 384);
    // The second box counts with the 256 units by which it sticks out of the first; the hole takes
    // away just as much. At size 64 a pixel is 1024 / 64 = 16 units wide, which gives 2048 pixels.
    const double area = (768 * 512 + 768 * 256 * 2 / 3 + 256 * 128 - 128 * 256) / (16.0 * 16);
    const DistanceShape shape(outline, {});
    for (float angle : {0.0f, 0.7f, 3.0f}) {
        const GlyphRenderParams params{0.3f, 0.6f, 64, 1, 1, angle, 0, GridFit::kNone, -0.5f, 0.5f, 10};
        double sum = 0;
        for (uint8_t coverage : renderGlyph(shape, params, placeGlyph(shape, params)).pixels)
            sum += coverage / 255.0;
        EXPECT_NEAR(sum, area, area / 50) << angle;  // outlines inside the ink dim it a little
    }
}

TEST(OutlineFittingTest, ThinStrokesGoOntoTheGridAndWiden) {
    const struct {
        float pixelSize, width, fitted;
    } cases[] = {{14, 0.3f, 0.5f}, {22, 0.6f, 0.8f}, {30, 0.3f, 1}, {30, 1.2f, 1.2f}};
    for (const auto& c : cases) {
        for (bool upright : {false, true}) {
            GlyphOutline outline;
            addBox(&outline, 1.1f, 2.2f, 9.1f, 2.2f + c.width);
            // Swapping the axes turns the lying stroke into an upright one, so both directions are
            // held to the same numbers.
            for (OutlinePoint& p : outline) upright ? std::swap(p.x, p.y) : void();
            fitOutline(&outline, c.pixelSize);
            const auto along = upright ? &OutlinePoint::y : &OutlinePoint::x;
            const auto across = upright ? &OutlinePoint::x : &OutlinePoint::y;
            EXPECT_FLOAT_EQ(outline[0].*across, 2.5f);
            // The closing point has to move with the first, or the contour would come apart.
            EXPECT_FLOAT_EQ(outline[4].*across, 2.5f);
            EXPECT_FLOAT_EQ(outline[2].*across, 2.5f + c.fitted);
            EXPECT_FLOAT_EQ(outline[2].*along, 9.1f);  // too far from the other end to be a stem
        }
    }

    GlyphOutline two;  // strokes in one frame, which would fall into neighbouring pixels
    addBox(&two, 0, 2.2f, 9, 4.3f);
    addBox(&two, 6, 2.7f, 3, 3.8f);
    fitOutline(&two, 14);
    // The strokes reach from 2.2 to 2.7 and from 3.8 to 4.3. They are set to begin at 1.5 and 3.5,
    // two pixels apart, so that a gap stays between them. Point 7 is the top right corner of the
    // inner box.
    EXPECT_FLOAT_EQ(two[0].y, 1.5f);
    EXPECT_FLOAT_EQ(two[7].y, 3.5f);
}

TEST(OutlineFittingTest, ColouredPixelsHaveThreePlacesForAStroke) {
    // A stroke of 1.4 pixels, 0.3 of a pixel beside the grid.
    GlyphOutline outline;
    addBox(&outline, 320, 0, 320 + 1.4f * 1024 / 20, 800);
    const DistanceShape shape(outline, {});
    const auto middleRow = [&](uint32_t lcd, GridFit fit) {
        const GlyphRenderParams params{0, 0, 20, 1, 1, 0, lcd, fit, -0.5f, 0.5f, 8};
        const GlyphPlacement placed = placeGlyph(shape, params);
        const GlyphImage image = renderGlyph(shape, params, placed);
        // Worked out from the image, so it holds however many bytes a pixel takes.
        const size_t rowSize = image.pixels.size() / image.height;
        const auto row = image.pixels.begin() + static_cast<ptrdiff_t>(rowSize * (image.height / 2));
        return std::vector<uint8_t>(row, row + static_cast<ptrdiff_t>(rowSize));
    };
    // Shows that the fitting does change this stroke. Otherwise the equality below would prove
    // nothing.
    EXPECT_NE(middleRow(0, GridFit::kOutline), middleRow(0, GridFit::kNone));
    EXPECT_EQ(middleRow(1, GridFit::kOutline), middleRow(1, GridFit::kNone));
}

TEST(GlyphCacheTest, DropsWhatWasAskedForLongestAgo) {
    GlyphHashCache<int, int> cache(3500);
    for (int key : {1, 2, 3}) cache.insert(key, std::make_shared<int>(key), 1000);
    const auto held = cache.lookup(2);
    // Being asked for makes 2 and then 1 newer, which leaves 3 as the oldest.
    cache.lookup(1);
    // Larger than the whole cache: it is not kept, and must not drive out the others either.
    cache.insert(4, std::make_shared<int>(4), 9000);
    // With 3000 held, 2000 more exceed 3500 until 3 and then 2 are dropped.
    cache.insert(5, std::make_shared<int>(5), 2000);
    for (int key : {2, 3, 4}) EXPECT_FALSE(cache.lookup(key)) << key;
    // `held` still owns the value of 2 after the cache has dropped it: 1 + 5 + 2 = 8.
    EXPECT_EQ(*cache.lookup(1) + *cache.lookup(5) + *held, 8);
}

}  // namespace
