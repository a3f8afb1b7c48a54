// Shapes written by the script tool, and damaged ones.
#include "player/movie/shape_reader.h"

#include <gtest/gtest.h>

#include <sstream>

#include "tests/player/movie/test_movie.h"

namespace {

// The code is printed in hex and decides what follows: a colour for solid fills, an id for
// bitmaps, stops for gradients. std::hex stays in force on a stream, so each use is followed by
// std::dec, or the later numbers would change too.
void print(std::ostream& out, const ShapeFill& fill) {
    out << std::hex << int(fill.code) << std::dec;
    if (fill.code == ShapeFill::kSolid) out << ":" << std::hex << fill.color << std::dec;
    if (fill.isBitmap()) out << " id " << fill.bitmapId;
    // The solid code is 0, so just the other fills show their matrix, and of that a, b and tx.
    if (fill.code) out << " (" << fill.matrix.a << " " << fill.matrix.b << " " << fill.matrix.tx << ")";
    for (int i = 0; i < fill.gradient.count; ++i) {
        out << " " << int(fill.gradient.ratios[i]) << ":" << std::hex << fill.gradient.colors[i] << std::dec;
    }
    if (fill.isGradient()) out << " mode " << int(fill.spreadInterpolation) << " focus " << fill.focalRatio;
}

// Writes a whole shape as one line. The fills and lines are those the reader has before its first
// record; then come the records in their order. A style change reads {fill0 fill1 line} without
// gaps, an edge start>end, with ~ and the control point for curves.
std::string outlines(ShapeReader& reader) {
    std::ostringstream out;
    for (const ShapeFill& fill : reader.fills) {
        out << "fill ";
        print(out, fill);
        out << "; ";
    }
    for (const ShapeLine& line : reader.lines) {
        out << "line " << line.width << "/" << line.flags << "/" << line.miterLimit << " ";
        print(out, line.fill);
        out << "; ";
    }
    // next() gives zero when there are no more records, whether the shape has ended properly or is
    // damaged.
    while (ShapeReader::Record record = reader.next()) {
        if (record == ShapeReader::kStyles) {
            out << "{" << reader.fill0 << reader.fill1 << reader.line << "}";
            continue;
        }
        const QuadCurve& e = reader.edge;
        out << e.x0 << "," << e.y0;
        if (!e.isLine) out << "~" << e.cx << "," << e.cy;
        out << ">" << e.x1 << "," << e.y1 << " ";
    }
    // Tells the two endings apart. Edges read before the damage stay in the text.
    if (reader.damaged()) out << "DAMAGED";
    return out.str();
}

// Builds the movie and reads the first shape or morph among the ids 1 to 9. The search is needed
// because other characters may come first: in the bitmap case the photo has id 1.
std::string outlines(const std::string& source, uint16_t ratio = 0) {
    TestMovie t("#movie 8 10x10\n" + source);
    for (uint16_t id = 1; id < 10; ++id) {
        Character* c = t.character(id);
        if (!c || (c->kind != kShapeKind && c->kind != kMorphShapeKind)) continue;
        ShapeReader reader(*c, ratio);
        return outlines(reader);
    }
    return "no shape";
}

// The start has a curve where the end has a straight line, so the pair has to be read as a curve
// with its control point halfway: from 600,0 to 600,600 by way of 600,300.
constexpr const char* kMorph = R"(#morph m
fill 000000
line 1 FF0000
M 0 0 L 10 0 Q 10 5 10 10 Z
#to
fill FF8040
line 3 00FF00
M 10 0 L 30 0 L 30 30 Z
#end)";

TEST(ShapeReader, Outlines) {
    // A pixel is 20 units. The inner outline of the hole turns the same way as the outer one, so
    // its fill is on the other side: {100} after {010}. For the gradient, centre 5 gives tx 100,
    // and radius 10, or 200 units against a gradient square reaching 16384, gives 800 in 16.16.
    // Focus -0.5 is -128 and miter 4 is 1024, both in 256ths. Halfway through the morph, width 20
    // to 60 gives 40 and colour FF8040 gives 804020.
    const struct {
        const char* what;
        std::string source;
        uint16_t ratio;
        const char* expected;
    } kCases[] = {
        {"lines and a curve", "#shape a\nfill FF0000\nM 1 1 L 3 1 L 3 4 Q 2 5 1 1 Z\n#end", 0,
         "fill 0:ffff0000; {010}20,20>60,20 60,20>60,80 60,80~40,100>20,20 "},
        {"a hole and a stroke",
         "#shape a\nfill FF0000\nM 0 0 L 9 0 9 9 0 9 Z\nM 1 1 L 2 1 2 2 1 2 Z\nfill none\nline 1 00FF00\n"
         "M 0 0 L 5 5\n#end",
         0,
         "fill 0:ffff0000; line 20/0/0 0:ff00ff00; {010}0,0>180,0 180,0>180,180 180,180>0,180 0,180>0,0 "
         "{100}20,20>40,20 40,20>40,40 40,40>20,40 20,40>20,20 {001}0,0>100,100 "},
        {"gradient and bitmap",
         "#tag 20 $photo 05 01 00 01 00 00\n#shape a\nfill radial 5 5 10 000000:10 80808080:20 focus=-0.5 "
         "light\nM 0 0 L 1 0 1 1 Z\nfill bitmap photo clip hard\nM 0 0 L 1 0 1 1 Z\n#end",
         0,
         "fill 13 (800 0 100) 10:ff000000 20:80808080 mode 1 focus -128; fill 43 id 1 (1310720 0 0); "
         "{010}0,0>20,0 20,0>20,20 20,20>0,0 {020}0,0>20,0 20,0>20,20 20,20>0,0 "},
        {"strokes of the second format",
         "#shape a\nline 2 FF0000 join=miter miter=4 cap=square\nM 0 0 L 5 0\n#end", 0,
         "line 40/672/1024 0:ffff0000; {001}0,0>100,0 "},
        {"start of a morph", kMorph, 0,
         "fill 0:ff000000; line 20/0/0 0:ffff0000; {011}0,0>200,0 200,0~200,100>200,200 200,200>0,0 "},
        {"end of a morph", kMorph, 65535,
         "fill 0:ffff8040; line 60/0/0 0:ff00ff00; {011}200,0>600,0 600,0~600,300>600,600 600,600>200,0 "},
        {"middle of a morph", kMorph, 32768,
         "fill 0:ff804020; line 40/0/0 0:ff808000; {011}100,0>400,0 400,0~400,200>400,400 400,400>100,0 "},
    };
    for (const auto& c : kCases) EXPECT_EQ(outlines(c.source, c.ratio), c.expected) << c.what;
}

// Behind a rectangle [0,0,0,0]: fill styles, line styles, index widths, records.
TEST(ShapeReader, DamagedData) {
    // In tag 22 the count FF says that a 16-bit count follows, here 65535; tag 2 has no such rule,
    // so FF means 255. Both need more bytes than there are. A fill index of 3 with one fill
    // becomes 0 and reading goes on without damage. In the morph with new styles, 40 is a style
    // record with just that flag set.
    const struct {
        const char *what, *tag, *expected;
    } kCases[] = {
        {"unknown fill style", "#tag 2 07 00 08 00 01 11 00 00 00 00 10 00", "fill 11 (65536 0 0); DAMAGED"},
        {"more styles than the tag can hold", "#tag 22 07 00 08 00 FF FF FF 00 00 00 00 10 00", "DAMAGED"},
        {"255 styles count as such in the first tag", "#tag 2 07 00 08 00 FF 00 00 00 00 00 10 00",
         "DAMAGED"},
        {"no end", "#tag 2 07 00 08 00 00 00 00", "DAMAGED"},
        // 0 00100 (fill 1) 11 (3 of 1), then 1 1 0000 0 0 01 (right by 1), 0 00000.
        {"a fill that there is not", "#tag 2 07 00 08 00 01 00 FF 00 00 00 20 13 C0 40",
         "fill 0:ffff0000; {000}0,0>1,0 "},
        {"new styles in a glyph or morph", "#tag 46 07 00 08 00 08 00 03 00 00 00 00 00 00 40 00", "DAMAGED"},
        {"end edges outside the tag", "#tag 46 07 00 08 00 08 00 FF FF FF FF 00 00 00 00", "DAMAGED"},
    };
    for (const auto& c : kCases) EXPECT_EQ(outlines(c.tag), c.expected) << c.what;
}

// Whatever the data are cut to, reading ends and touches nothing behind them.
TEST(ShapeReader, CutAnywhere) {
    TestMovie t("#movie 8 10x10\n" + std::string(kMorph));
    // A character outside the movie's list, made to be given other data without changing the real
    // one.
    MorphShapeCharacter whole(&t.movie(), 9, 84);
    const Character& morph = *t.character(1);
    // Stops one short of the full length, as the uncut shape is read in the test above.
    for (uint32_t length = 0; length < morph.dataLength; ++length) {
        // A copy of exactly this length, so that a memory checker can notice a read behind the
        // cut. It lives for one turn, and the next turn points the character to a new copy.
        std::vector<uint8_t> cut(morph.data, morph.data + length);
        whole.data = cut.data();
        whole.dataLength = length;
        // The reader depends on the tag code for the layout, so the one the tool chose replaces
        // the 84 given above.
        whole.tagCode = morph.tagCode;
        // A ratio between start and end makes both outlines matter.
        ShapeReader reader(whole, 1000);
        while (reader.next()) {
        }
        // A cut must be noticed, except where a single byte is missing: the last byte can be
        // dropped without the records coming up short.
        EXPECT_TRUE(reader.damaged() || length + 1 == morph.dataLength) << length;
    }
}

}  // namespace
