// Every tag that defines something, written by the script tool and read back field by field.
#include <gtest/gtest.h>

#include <sstream>

#include "player/core/playback.h"
#include "player/movie/sound_information.h"
#include "player/movie/tags.h"
#include "tests/player/movie/test_movie.h"

namespace {

// Brackets without numbers stand for a rectangle that isEmpty() reports. That is not the same as
// one without area: [0,0,0,0] and [0,0,0,1] both appear with their numbers in the cases below.
std::string text(const Rect& r) {
    std::ostringstream out;
    out << "[" << r.xmin << "," << r.xmax << "," << r.ymin << "," << r.ymax << "]";
    return r.isEmpty() ? "[]" : out.str();
}

// Puts a space before each byte, so the result can follow a label directly and nothing at all is
// added for a length of 0. In that case data is not touched and may be null. From 13 bytes on, the
// first 12 are shown and dots mark the rest.
std::string hex(const uint8_t* data, uint32_t length) {
    std::string out;
    // Room for the space, two digits and the terminating zero.
    char pair[4];
    for (uint32_t i = 0; i < std::min(length, 12u); ++i) {
        snprintf(pair, sizeof pair, " %02X", data[i]);
        out += pair;
    }
    return out + (length > 12 ? " ..." : "");
}

// The first byte is the length and the text follows without a terminator. A length of 0 gives '',
// which differs from none, the result for a null pointer.
std::string pascal(const uint8_t* name) {
    return name ? "'" + std::string(reinterpret_cast<const char*>(name + 1), name[0]) + "'" : "none";
}

// The overloads that take a stream add what is special to one kind. describeAsOneOf picks among
// them by static type, and they stand above it so that its lookup finds them. Flags that are off
// leave no trace in the text.
void describe(std::ostream& out, const ShapeCharacter& c) {
    out << (c.scalingLines ? " scaling" : "") << (c.nonScalingLines ? " fixed" : "")
        << (c.nonZeroFill ? " nonzero" : "");
}

// The end bounds are printed even if both are equal, unlike the start bounds, where the edge
// bounds appear just when they differ.
void describe(std::ostream& out, const MorphShapeCharacter& c) {
    out << " end " << text(c.endShapeBounds) << text(c.endEdgeBounds) << (c.scalingLines ? " scaling" : "")
        << (c.nonScalingLines ? " fixed" : "");
}

// The size is asked from the character. The lossless tags 20 and 36 state it in their data, as in
// 05 02 00 03 00 for 2x3. The broken JPEG data of the cases give 0x0.
void describe(std::ostream& out, const BitmapCharacter& c) {
    int32_t width, height;
    c.size(&width, &height);
    out << " " << width << "x" << height;
}

// Colours and sounds come from tags of their own, 23 and 17, and are attached to the button later.
// Without such a tag the label stands alone.
void describe(std::ostream& out, const ButtonCharacter& c) {
    out << (c.trackAsMenu ? " menu" : "") << " grid " << text(c.scale9Grid) << " colours"
        << hex(c.colorTransforms, c.colorTransformsLength) << " sounds" << hex(c.sounds, c.soundsLength);
}

// The names are kept by the movie, not by the character, so they are looked up through c.movie.
// One character can have several.
std::string exportsOf(const Character& c) {
    std::string names;
    for (const char* name : c.movie->exportNamesOf(c)) names += std::string(" export ") + name;
    return names;
}

void describe(std::ostream& out, const SpriteCharacter& c) {
    out << " frames " << c.frameCount << " grid " << text(c.scale9Grid) << exportsOf(c);
}

// fontName is preferred and printed bare; otherwise the name with its length byte is printed in
// quotes. That tells tag 91, which gives AB, from tag 10 with a tag 13 behind it, which gives
// 'AB'. infoTag is the code of the tag that brought the character codes, or 0.
void describe(std::ostream& out, const FontCharacter& c) {
    out << " flags " << int(c.flags) << " language " << int(c.language) << " glyphs " << c.glyphCount
        << " name " << (c.fontName ? c.fontName : pascal(c.name)) << " info " << c.infoTag
        << hex(c.info, c.infoLength);
    // Without a tag 73 there is no array to index, and the hint is left out too.
    if (!c.alignmentZones) return;
    out << " hint " << int(c.tableHint);
    // The array is taken to hold one zone for each glyph, so glyphCount is its bound.
    for (int i = 0; i < c.glyphCount; ++i) {
        const auto& z = c.alignmentZones[i];
        out << " zone " << z.xStart << "," << z.yStart << "," << z.xSize << "," << z.ySize << "/"
            << int(z.flags);
    }
}

// Shared by both kinds of text, which have renderingSettings but are separate types. The length is
// fixed: one byte of flags and two floats of four bytes, so the settings must be at least 9 bytes
// long. The tenth byte of tag 74 is not shown.
template <class Text>
void describeText(std::ostream& out, const Text& c) {
    out << " settings" << (c.renderingSettings ? hex(c.renderingSettings, 9) : " none");
}
void describe(std::ostream& out, const StaticTextCharacter& c) {
    describeText(out, c);
}
void describe(std::ostream& out, const EditTextCharacter& c) {
    describeText(out, c);
}

// seekSamples is signed. In the case with format 2F, FE FF in front of the MP3 data is -2, and
// those two bytes are not part of the data that are printed.
void describe(std::ostream& out, const SoundCharacter& c) {
    out << " format " << int(c.format) << " samples " << c.sampleCount << " seek " << c.seekSamples
        << exportsOf(c);
}

void describe(std::ostream& out, const VideoCharacter& c) {
    // Deblocking is shifted above the smoothing bit, so the last byte 01 of the tag's flags comes
    // out as smoothing alone, flags 1.
    out << " " << c.width << "x" << c.height << " frames " << c.frameCount << " codec " << int(c.codec)
        << " flags " << (c.deblocking << 1 | c.smoothing);
    // Goes by frame number, not by arrival: the case sends frame 2 before frame 0 and expects 0
    // first.
    for (const auto& [number, frame] : c.frames)
        out << " " << number << ":" << hex(frame.data(), uint32_t(frame.size()));
}

// Has nothing to add, but the fold in describeAsOneOf needs an overload for each type it is given,
// or it would not compile.
void describe(std::ostream&, const BinaryDataCharacter&) {}

// Tries the listed kinds in turn. The cast runs just when kKind equals the kind of the character,
// which is what makes it valid. A character of a kind outside the list adds no text and raises no
// error.
template <class... Kinds>
void describeAsOneOf(std::ostream& out, const Character& c) {
    ((c.kind == Kinds::kKind ? describe(out, static_cast<const Kinds&>(c)) : void()), ...);
}

// Entry point for the tests. A null pointer, for an id that was not defined, becomes a word that
// matches no case. The general fields come first, then those of the kind, then the data that
// remain after the fields were read.
std::string describe(const Character* c) {
    if (!c) return "nothing";
    std::ostringstream out;
    out << "kind " << int(c->kind) << " tag " << c->tagCode << " " << text(c->shapeBounds);
    if (c->edgeBounds != c->shapeBounds) out << text(c->edgeBounds);
    describeAsOneOf<ShapeCharacter, MorphShapeCharacter, BitmapCharacter, ButtonCharacter, SpriteCharacter,
                    FontCharacter, StaticTextCharacter, EditTextCharacter, SoundCharacter, VideoCharacter,
                    BinaryDataCharacter>(out, *c);
    out << " data" << hex(c->data, c->dataLength);
    return out.str();
}

// 10 88 is the rectangle [0,1,0,1]: 5 bits of 2, then four values of 2 bits. 10 08 is [0,0,0,1].
TEST(Definitions, ReadBackFieldByField) {
    // Each case defines id 7, and some then add to it. In the video case two frames are left out:
    // number 3, as three frames end at 2, and the second frame 2, as the first one stays. The last
    // two cases keep the first definition of an id, and leave a clip alone when additions for
    // buttons, fonts and videos name it.
    const struct {
        const char *tags, *expected;
    } kCases[] = {
        {"#tag 2 07 00 10 88 AB CD", "kind 0 tag 2 [0,1,0,1] scaling data AB CD"},
        {"#tag 22 07 00 10 88 AB", "kind 0 tag 22 [0,1,0,1] scaling data AB"},
        {"#tag 32 07 00 10 88 AB", "kind 0 tag 32 [0,1,0,1] scaling data AB"},
        {"#tag 83 07 00 10 88 10 08 06 AB", "kind 0 tag 83 [0,1,0,1][0,0,0,1] fixed nonzero data AB"},
        {"#tag 46 07 00 10 88 10 08 AB", "kind 7 tag 46 [0,1,0,1] end [0,0,0,1][0,0,0,1] scaling data AB"},
        {"#tag 84 07 00 10 88 10 08 08 00 08 00 03 AB",
         "kind 7 tag 84 [0,1,0,1][0,0,0,0] end [0,0,0,1][0,0,0,0] scaling fixed data AB"},
        {"#tag 8 FF D8 FF D9\n#tag 6 07 00 FF D8 01", "kind 1 tag 6 [] 0x0 data FF D8 01"},
        {"#tag 21 07 00 FF D8 01", "kind 1 tag 21 [] 0x0 data FF D8 01"},
        {"#tag 35 07 00 01 00 00 00 FF 55", "kind 1 tag 35 [] 0x0 data 01 00 00 00 FF 55"},
        {"#tag 90 07 00 01 00 00 00 00 01 FF 55", "kind 1 tag 90 [] 0x0 data 01 00 00 00 00 01 FF 55"},
        {"#tag 20 07 00 05 02 00 03 00 78", "kind 1 tag 20 [] 2x3 data 05 02 00 03 00 78"},
        {"#tag 36 07 00 03 02 00 03 00 00 78", "kind 1 tag 36 [] 2x3 data 03 02 00 03 00 00 78"},
        {"#tag 7 07 00 01 02\n#tag 23 07 00 04\n#tag 17 07 00 05 06",
         "kind 2 tag 7 [] grid [] colours 04 sounds 05 06 data 01 02"},
        {"#tag 34 07 00 01 05 00 01 02\n#tag 78 07 00 10 88",
         "kind 2 tag 34 [] menu grid [0,1,0,1] colours sounds data 05 00 01 02"},
        {"#tag 10 07 00 04 00 05 00 10 00 00\n#tag 13 07 00 02 41 42 01 61 00 62 00",
         "kind 3 tag 10 [] flags 0 language 0 glyphs 2 name 'AB' info 13 02 41 42 01 61 00 62 00 data 04 00 "
         "05 00 10 00 "
         "00"},
        {"#tag 10 07 00 02 00 00\n#tag 62 07 00 01 41 11 01 61 00",
         "kind 3 tag 10 [] flags 0 language 0 glyphs 1 name 'A' info 62 01 41 11 01 61 00 data 02 00 00"},
        {"#tag 48 07 00 05 01 02 41 42 01 00 04 00 05 00 00 61 00\n"
         "#tag 73 07 00 40 02 01 00 02 00 03 00 04 00 03",
         "kind 3 tag 48 [] flags 5 language 1 glyphs 1 name 'AB' info 0 hint 1 zone 1,2,3,4/3 data 04 00 05 "
         "00 00 61 00"},
        {"#tag 75 07 00 04 00 00 00 00\n#tag 88 07 00 41 00 42 00",
         "kind 3 tag 75 [] flags 4 language 0 glyphs 0 name '' info 0 data"},
        {"#tag 91 07 00 05 41 42 00 4F 54",
         "kind 3 tag 91 [] flags 1 language 0 glyphs 0 name AB info 0 data 4F 54"},
        {"#tag 11 07 00 10 88 00 08 08 00", "kind 4 tag 11 [0,1,0,1] settings none data 00 08 08 00"},
        {"#tag 33 07 00 10 88 00 08 08 00\n#tag 74 07 00 48 00 00 00 00 00 00 80 3F 00",
         "kind 4 tag 33 [0,1,0,1] settings 48 00 00 00 00 00 00 80 3F data 00 08 08 00"},
        {"#tag 37 07 00 10 88 08 00 76 00\n#tag 74 07 00 40 00 00 00 00 00 00 00 00",
         "kind 9 tag 37 [0,1,0,1] settings 40 00 00 00 00 00 00 00 00 data 08 00 76 00"},
        {"#tag 14 07 00 0E 03 00 00 00 64 00", "kind 5 tag 14 [] format 14 samples 3 seek 0 data 64 00"},
        {"#tag 14 07 00 2F 80 04 00 00 FE FF FF FB\n#tag 56 01 00 07 00 73 6E 64 00",
         "kind 5 tag 14 [] format 47 samples 1152 seek -2 export snd data FF FB"},
        {"#tag 39 07 00 01 00 40 00 00 00\n#tag 78 07 00 10 88\n#tag 56 01 00 07 00 63 6C 69 70 00",
         "kind 6 tag 39 [] frames 1 grid [0,1,0,1] export clip data 40 00 00 00"},
        {"#tag 60 07 00 03 00 02 00 01 00 01 04\n#tag 61 07 00 02 00 AA BB\n#tag 61 07 00 00 00 CC\n"
         "#tag 61 07 00 03 00 DD\n#tag 61 07 00 02 00 EE",
         "kind 10 tag 60 [0,40,0,20] 2x1 frames 3 codec 4 flags 1 0: CC 2: AA BB data"},
        {"#tag 87 07 00 00 00 00 00 01 02", "kind 13 tag 87 [] data 01 02"},
        {"#tag 14 07 00 0E 01 00 00 00 01\n#tag 14 07 00 0E 02 00 00 00 02",
         "kind 5 tag 14 [] format 14 samples 1 seek 0 data 01"},
        {"#tag 39 07 00 01 00\n#tag 23 07 00 04\n#tag 13 07 00 00 00\n#tag 73 07 00 00\n#tag 61 07 00 00 00 "
         "AA",
         "kind 6 tag 39 [] frames 1 grid [] data"},
    };
    for (const auto& c : kCases) {
        TestMovie t("#movie 8 10x10\n" + std::string(c.tags));
        // The expected text holds the kind's number and the tag code, so it also shows that the
        // right class was made.
        EXPECT_EQ(describe(t.character(7)), c.expected) << c.tags;
        // Also covers the last two cases: a repeated id or an unsuitable addition is passed over
        // and does not count as damage.
        EXPECT_FALSE(t.player->playback.badContent) << c.tags;
    }
}

TEST(Definitions, DecodedPicturesGoInTheOrderOfTheirLastUse) {
    // A picture of 1 by 1 pixel in format 5 with its zlib data. Four characters get the same
    // bytes, so they differ in nothing but their id.
    const std::string pixel = " 05 01 00 01 00 78 9C FB CF C8 C4 0C 00 04 0A 01 06\n";
    TestMovie t("#movie 8 10x10\n#tag 36 01 00" + pixel + "#tag 36 02 00" + pixel + "#tag 36 03 00" + pixel +
                "#tag 36 04 00" + pixel);
    // Weak pointers, as a shared one would keep the surface alive and expired() could not tell
    // whether it was dropped. The ids 1 to 4 are used as indexes, hence five places.
    std::weak_ptr<BitmapSurface> surfaces[5];
    // Decodes 1, 2, 3 and 4, then uses 1 and 3 again. From the oldest use to the latest the order
    // is now 2, 4, 1, 3, not the order of decoding.
    for (int id : {1, 2, 3, 4, 1, 3})
        surfaces[id] = t.character(uint16_t(id))->as<BitmapCharacter>()->surface();
    // Before each drop the next picture must still be there, so one call gives up exactly one
    // surface from the front of that order.
    for (int id : {2, 4, 1, 3}) {
        EXPECT_FALSE(surfaces[id].expired()) << id;
        EXPECT_TRUE(BitmapCharacter::dropSurface(nullptr));
        EXPECT_TRUE(surfaces[id].expired()) << id;
    }
    // With the four gone there is nothing left to drop, and the result says so. A caller that
    // frees memory in a loop can end on it.
    EXPECT_FALSE(BitmapCharacter::dropSurface(nullptr));
}

TEST(Definitions, FontsByNameAndStyle) {
    // Font 1 is named Abc and is plain; fonts 2 and 3 are abc and bold, the latter from tag 91.
    // Font 2 counts a closing zero in its length of 4. Font 4 has no name until tag 13 gives it X.
    TestMovie t(R"(#movie 8 10x10
#tag 48 01 00 04 00 03 41 62 63 00 00
#tag 75 02 00 05 00 04 61 62 63 00 00 00
#tag 91 03 00 01 61 62 63 00
#tag 10 04 00
#tag 13 04 00 01 58 00
)");
    // ofTag91 chooses between fonts 2 and 3, which share name and style. Letter case is ignored,
    // the closing zero of font 2 does not count, the style must fit exactly, and ab is not enough
    // to find abc.
    const struct {
        const char* name;
        uint8_t style;
        bool ofTag91;
        int id;
    } kCases[] = {{"ABC", 0, false, 1},
                  {"abc", FontCharacter::kBold, false, 2},
                  {"abc", FontCharacter::kBold, true, 3},
                  {"x", 0, false, 4},
                  {"abc", FontCharacter::kItalic, false, 0},
                  {"ab", 0, false, 0}};
    for (const auto& c : kCases) {
        const FontCharacter* font = t.movie().findFont(c.name, c.style, c.ofTag91);
        // 0 stands for no font, which is clear because the fonts here start at 1.
        EXPECT_EQ(font ? font->id : 0, c.id) << c.name << int(c.style);
    }
}

}  // namespace
