/*
 * Builds small CFF fonts byte by byte, runs their charstrings through the glyph scaler and
 * compares the outlines, written as text, with the expected ones. The byte helpers feed smallFont,
 * and drawn opens and scales what it returns; a failure in either step gives the one word
 * "refused". One complete font is checked as well, by a digest over the points of all its glyphs.
 */
#include <gtest/gtest.h>

#include "fonts/cff/glyph_scaler.h"
#include "tests/fonts/text_fixture.h"

namespace fonts::cff {
namespace {

using Bytes = std::vector<uint8_t>;
using enum PathElement::Type;

constexpr Transform atSize(int pixels) {
    return {pixels * kOne, 0, 0, pixels * kOne};
}

Bytes operator+(Bytes a, const Bytes& b) {
    for (const uint8_t byte : b) a.push_back(byte);
    return a;
}

// Operands go before their operator, each as 28 and two bytes, high byte first: op(21, {100})
// gives 28, 0, 100, 21. A code above 255 becomes the escape byte 12 and its own low byte.
Bytes op(int code, std::vector<int> operands = {}) {
    Bytes bytes;
    for (const int n : operands) bytes = bytes + Bytes{28, uint8_t(n >> 8), uint8_t(n)};
    return bytes + (code > 255 ? Bytes{12, uint8_t(code)} : Bytes{uint8_t(code)});
}

// Offsets count from 1, and there is one more of them than of items: a single item of one byte has
// the offsets 1 and 2. The count must fit in one byte.
Bytes index(const std::vector<Bytes>& items) {
    if (items.empty()) return {0, 0};
    Bytes head = {0, uint8_t(items.size()), 2, 0, 1}, data;
    for (const Bytes& item : items) {
        data = data + item;
        head = head + Bytes{uint8_t((data.size() + 1) >> 8), uint8_t(data.size() + 1)};
    }
    return head + data;
}

// Blue zones below 0 and above 500; widths 400, or from 100. Its parts lie at round offsets.
Bytes smallFont(const Bytes& charstring, const std::vector<Bytes>& subroutines = {}, bool cidKeyed = false) {
    const Bytes values = op(6, {-15, 15, 500, 15}) + op(20, {400}) + op(21, {100});
    const Bytes privateAt = op(18, {int(values.size()), 1000});
    const Bytes cid = op(escaped(30), {0, 0, 0}) + op(escaped(36), {1100}) + op(escaped(37), {1200});
    Bytes font = Bytes{1, 0, 4, 2} + index({{'A'}}) + index({op(17, {1300}) + (cidKeyed ? cid : privateAt)}) +
                 index({}) + index(subroutines);
    for (const auto& [at, part] : {std::pair{1000, values},
                                   {1100, index({{}, privateAt})},
                                   {1200, {3, 0, 1, 0, 0, 1, 0, 1}},
                                   {1300, index({charstring})}}) {
        font.resize(at);
        font = font + part;
    }
    return font;
}

// The ends of the segments and then the advance, in whole `unit`s.
std::string drawn(const Bytes& font, Transform transform = atSize(1000), CffGlyphScaler::Options options = {},
                  Fix16 unit = kOne) {
    FontError error = FontError::kNone;
    auto opened = CffFont::open(error, font);
    GlyphOutline outline;
    // smallFont has a single glyph, and the results expected below show that asking for glyph 7
    // draws that one.
    if (!opened || failed(CffGlyphScaler(*opened, options).getOutline(7, transform, outline)))
        return "refused";
    const auto number = [&](Fix16 n) { return std::to_string(fix11MulDiv(n, 1, unit)); };
    std::string text;
    for (const PathElement& element : outline.path)
        text += number(element.end.x) + "," + number(element.end.y) + " ";
    return text + number(outline.advance.x);
}

TEST(Cff, OutlinesAreThoseThatFontToolsReads) {
    FontError error = FontError::kNone;
    auto scaler = CffGlyphScaler::createForFont(error, test::font(test::kCantarell), {});
    ASSERT_TRUE(scaler);
    uint64_t digest = 0;
    const auto add = [&](Vector p) { digest = (digest * 31 + p.x) * 31 + p.y; };
    GlyphOutline outline;
    for (Glyph glyph = 0; glyph < scaler->glyphCount(); ++glyph) {
        ASSERT_FALSE(failed(scaler->getOutline(glyph, atSize(1000), outline))) << glyph;
        for (const PathElement& element : outline.path) {
            if (element.type == kCubic) add(element.control1), add(element.control2);
            add(element.end);
        }
        add(outline.advance);
    }
    EXPECT_EQ(digest, 6585493591741890560u);  // tools/fonts/outline_digest.py

    const auto fallback = SfntFont::open(error, fallbackFontFile());
    CffGlyphScaler::createForFont(error, *fallback, {})->getOutline(0, atSize(1000), outline);
    EXPECT_EQ(outline.max, (Vector{500 * kOne, 700 * kOne}));
    EXPECT_FALSE(CffGlyphScaler::createForFont(error, test::font(test::kSans), {}));
}

TEST(Cff, Charstrings) {
    // The move needs both its operands, so none is taken as a width and the default of 400 holds.
    // In the stem case the odd operand 5 gives 100 + 5 = 105, and the 9 of the second operator
    // comes too late to count. In the last flex both sums are 5, a tie that makes the final 4
    // vertical: y becomes 9 and x returns to 0. Fifty operands are more than the 48 that a Type 2
    // stack holds.
    const Bytes start = op(21, {0, 0});
    const std::pair<Bytes, const char*> cases[] = {
        {op(14), "400"},
        {op(1, {5, 0, 10}) + op(1, {9, 20, 10}), "105"},
        {start + op(escaped(34), {1, 1, 5, 1, 1, 1, 1}), "0,0 3,5 6,0 0,0 400"},
        {start + op(escaped(36), {1, 2, 1, 3, 1, 1, 1, -1, 1}), "0,0 3,5 6,0 0,0 400"},
        {start + op(escaped(37), {1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 4}), "0,0 3,3 0,9 0,0 400"},
        {op(14, {0, 0, 65, 66}), "refused"},
        {op(11), "refused"},
        {op(10, {0}), "refused"},
        {op(5, std::vector<int>(50, 1)), "refused"}};
    for (const auto& [charstring, expected] : cases)
        for (const bool cidKeyed : {false, true})
            EXPECT_EQ(drawn(smallFont(charstring, {}, cidKeyed)), expected);
}

TEST(Cff, SubroutinesAreBoundedInDepthAndWork) {
    // Each subroutine but the last calls the next one callsEach times. Operands are reduced by the
    // bias of 107, so -107 calls the first. Ten levels of 20 calls keep to the allowed depth, but
    // the last subroutine would run 20^9 times.
    const auto nested = [](int depth, int callsEach) {
        std::vector<Bytes> subroutines(depth);
        for (int i = 0; i + 1 < depth; ++i)
            for (int k = 0; k < callsEach; ++k) subroutines[i] = subroutines[i] + op(29, {i + 1 - 107});
        return drawn(smallFont(op(29, {-107}), subroutines));
    };
    EXPECT_EQ(nested(10, 1), "400");
    EXPECT_EQ(nested(11, 1), "refused");
    EXPECT_EQ(nested(10, 20), "refused");
}

TEST(Cff, HintsDarkeningAndOrigins) {
    const auto bar = [](int bottom, int top, const Bytes& hints) {
        return smallFont(hints + op(21, {0, bottom}) + op(6, {100, top - bottom, -100}));
    };
    // At 10 pixels a tenth of a pixel is 10 font units, so 510 reads as 51. The stem widths -21
    // and -20 mark single edges, at 11 - 21 = -10 and at 510, which the blue zones pull to 0 and
    // 500. An ordinary stem keeps its thickness of 9 tenths while its top moves from 32 to 30,
    // unless a hint mask of 0 turns it off.
    const auto hinted = [](const Bytes& font) {
        return drawn(font, atSize(10), {.hinting = true}, kOne / 10);
    };
    EXPECT_EQ(hinted(bar(-10, 510, {})), "0,-1 10,-1 10,51 0,51 0,-1 40");
    EXPECT_EQ(hinted(bar(-10, 510, op(1, {11, -21, 520, -20}))), "0,0 10,0 10,50 0,50 0,0 40");
    EXPECT_EQ(hinted(bar(230, 320, op(1, {230, 90}))), "0,21 10,21 10,30 0,30 0,21 40");
    EXPECT_EQ(hinted(bar(230, 320, op(18, {230, 90}) + op(19) + Bytes{0})), "0,23 10,23 10,32 0,32 0,23 40");

    // At 20 pixels the usual stem gains a third of a pixel.
    EXPECT_EQ(drawn(bar(0, 100, {}), atSize(20), {.darkening = true}, kOne / 6),
              "0,0 12,0 13,1 13,13 12,14 0,14 -1,13 -1,1 0,0 48");

    // The width is 100 - 100 = 0, so the advance shows just the origin, moved by 10.3 pixels.
    // Counted in quarters, it is expected at 10.25, then 10.5, then 10 as the size grows.
    for (const auto& [size, expected] : {std::pair{20, "41"}, {28, "42"}, {40, "40"}}) {
        Transform moved = atSize(size);
        moved.tx = kOne * 103 / 10;
        EXPECT_EQ(drawn(smallFont(op(14, {-100})), moved, {}, kOne / 4), expected);
    }
    // Along this curve x is 108 times the cube of t, so cutting it at t = 1/3 and 2/3 gives
    // quadratic pieces that end at 4, 32 and 108.
    EXPECT_EQ(
        drawn(smallFont(op(21, {0, 0}) + op(8, {0, 0, 0, 0, 108, 0})), atSize(1000), {.quadratic = true}),
        "0,0 4,0 32,0 108,0 0,0 400");
}

}  // namespace
}  // namespace fonts::cff
