/*
 * Checks how the host layer finds fonts, lays out lines and draws on a canvas, partly against
 * fontconfig and Pango. Initialisers first write altered copies of one font to the temporary
 * folder and register them, along with some rules, in fontconfig's current configuration. The
 * tests then ask for these fonts by the names given there, so names and sizes in installCopies and
 * in the tests must change together. Most drawing tests lay out a line and pass its glyphs to a
 * small canvas whose pixels they read back.
 */
#include <fontconfig/fontconfig.h>
#include <gtest/gtest.h>
#include <pango/pangocairo.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <map>

#include "platform/host/canvas.h"
#include "platform/host/file.h"
#include "platform/host/font.h"
#include "platform/host/font_file.h"

namespace {

// Liberation Sans once more, with other names and letters of another size.
class FontCopy {
  public:
    // Takes the whole file into memory. The methods below change it there, and nothing reaches the
    // disk before install.
    FontCopy() {
        std::ifstream in(matchFont("Liberation Sans:style=Regular"), std::ios::binary);
        bytes_.assign(std::istreambuf_iterator<char>(in), {});
    }

    static std::string matchFont(const char* name) {  // the file that fontconfig prefers
        FcPattern* const wanted = FcNameParse(reinterpret_cast<const FcChar8*>(name));
        FcConfigSubstitute(nullptr, wanted, FcMatchPattern);
        FcDefaultSubstitute(wanted);
        FcResult result;
        FcPattern* const match = FcFontMatch(nullptr, wanted, &result);
        FcChar8* file = nullptr;
        FcPatternGetString(match, FC_FILE, 0, &file);
        // The string belongs to the match, so it is copied before the pattern is destroyed.
        const std::string path = reinterpret_cast<char*>(file);
        FcPatternDestroy(match);
        FcPatternDestroy(wanted);
        return path;
    }

    enum Name { kFamily = 1, kFullName = 4, kPostScriptName = 6 };
    // Writes over the old letters in place, so that no table moves. Each record with this name is
    // changed, whatever its platform and language.
    void setName(Name which, std::string_view name) {  // no longer one than it has
        constexpr size_t kRecord = 12;
        const size_t names = offsetOf("name"), storage = names + u16(names + 4);
        for (size_t at = names + 6, end = at + kRecord * u16(names + 2); at < end; at += kRecord) {
            if (u16(at + 6) != which) continue;
            // Platform 3 is Windows, which stores two bytes a letter, the high one first: "Other"
            // takes 10 bytes there and 5 in a record of one byte a letter.
            const bool isWide = u16(at) == 3;
            size_t to = storage + u16(at + 10);
            for (const char letter : name) {
                if (isWide) bytes_[to++] = 0;
                bytes_[to++] = letter;
            }
            // The length has two bytes, and the high one is set to zero, so a name must stay below
            // 256 bytes as stored.
            bytes_[at + 8] = 0;
            bytes_[at + 9] = char(name.size() * (isWide ? 2 : 1));
        }
    }
    void setAllNames(std::string_view name) {
        for (const Name which : {kFamily, kFullName, kPostScriptName}) setName(which, name);
    }
    // The weight is a big-endian number at offset 4. Regular is 400, or 0x0190, and 300 is 0x012C,
    // so the high byte is already right.
    void makeLight() { bytes_[offsetOf("OS/2") + 5] = 300 & 255; }
    // The outlines keep their numbers, so a larger em makes smaller letters: 4096 in place of 2048
    // halves them.
    void setUnitsPerEm(int units) {
        bytes_[offsetOf("head") + 18] = char(units >> 8);
        bytes_[offsetOf("head") + 19] = char(units);
    }

    // As web pages have it, though not compressed.
    void packForWeb() {
        // Builds a WOFF file: a header of 44 bytes, one entry of 20 bytes for each table, then the
        // tables. The result no longer has the directory that offsetOf reads, so names and units
        // must be set before this.
        constexpr size_t kHeader = 44, kEntry = 20;
        const size_t count = u16(4);
        std::string entries, tables;
        // The size that the plain font would have: its header, 16 bytes of directory for each
        // table, and the padded tables, which the loop adds.
        size_t unpacked = 12 + 16 * count;
        const auto u32 = [](size_t value) {
            return std::string{char(value >> 24), char(value >> 16), char(value >> 8), char(value)};
        };
        for (size_t i = 0; i < count; ++i) {
            const std::string entry = bytes_.substr(12 + 16 * i, 16);
            // Tables are padded to multiples of four, so one of 54 bytes takes up 56.
            const size_t size = u16(24 + 16 * i) << 16 | u16(26 + 16 * i), padded = (size + 3) / 4 * 4;
            // Tag, offset, packed size, full size and checksum. Two equal sizes tell the reader
            // that the table is not compressed.
            entries += entry.substr(0, 4) + u32(kHeader + kEntry * count + tables.size()) + u32(size) +
                       u32(size) + entry.substr(4, 4);
            tables += bytes_.substr(offsetOf(entry.substr(0, 4)), size);
            tables.resize((tables.size() + 3) / 4 * 4);
            unpacked += padded;
        }
        const std::string flavor = bytes_.substr(0, 4);
        // The shift puts the count into the first two bytes and leaves the reserved two at zero.
        // The 24 zero bytes stand for the version and for metadata and private data, of which
        // there are none.
        bytes_ = "wOFF" + flavor + u32(kHeader + entries.size() + tables.size()) + u32(count << 16) +
                 u32(unpacked) + std::string(24, '\0') + entries + tables;
    }

    std::string install(const std::string& name) {
        const std::string path = host::folder(host::Folder::kTemporary) + "/" + name;
        // The stream is a temporary that closes at the end of this statement, so the file is
        // complete when fontconfig reads it on the next line.
        std::ofstream(path, std::ios::binary) << bytes_;
        FcConfigAppFontAddFile(nullptr, reinterpret_cast<const FcChar8*>(path.c_str()));
        return path;
    }

  private:
    // Font files store the high byte first. Without the casts, a signed char above 0x7F would
    // spoil the sum.
    size_t u16(size_t at) const { return size_t(uint8_t(bytes_[at]) << 8 | uint8_t(bytes_[at + 1])); }
    // Searches the directory, which follows a header of 12 bytes and has 16 bytes for each table,
    // with the offset at byte 8. A missing table gives 0.
    size_t offsetOf(std::string_view tag) const {
        for (size_t at = 12; at < 12 + 16 * u16(4); at += 16)
            if (bytes_.compare(at, 4, tag) == 0) return u16(at + 8) << 16 | u16(at + 10);
        return 0;
    }

    std::string bytes_;
};

// Several files of one family and style, as for texts of different sizes.
std::map<std::string, int> cuts;  // units of the em, by file

// Each copy sets up one case for a test below. All are made from the same regular font, so they
// differ only in what is set here.
void installCopies() {
    FontCopy twin;  // its PostScript name is its full name, too
    twin.setUnitsPerEm(4096);
    twin.setName(FontCopy::kFullName, "LiberationSans");
    twin.install("zindo-small-twin.ttf");

    // Its full name is the family name of another font, and it must not be taken for that family.
    FontCopy namesake;
    namesake.setAllNames("Other");
    namesake.setName(FontCopy::kFullName, "Cantarell");
    namesake.install("zindo-namesake.ttf");

    // Two fonts answer to "Parted": a light one by its family and a regular one by its full name.
    FontCopy light;
    light.setAllNames("Parted");
    light.makeLight();
    light.install("zindo-light.ttf");
    FontCopy plain;
    plain.setAllNames("PartedPlain");
    plain.setName(FontCopy::kFullName, "Parted");
    plain.install("zindo-plain.ttf");

    for (const int units : {1000, 1100, 1200, 1300, 1400, 1500, 1600, 1700}) {
        FontCopy cut;
        cut.setAllNames("Cuts");
        cut.setUnitsPerEm(units);
        // The file names are scrambled so that their order says nothing about the units: 1000
        // becomes 3463, and 1500 becomes 191.
        cuts[cut.install("zindo-cut-" + std::to_string(units * 7919 % 10007) + ".ttf")] = units;
    }

    FontCopy packed;
    packed.setAllNames("Packed");
    packed.packForWeb();
    packed.install("zindo-packed.woff");

    // Deleted from the disk later, by the test for removed fonts.
    FontCopy leaving;
    leaving.setAllNames("Leaving");
    leaving.install("zindo-leaving.ttf");

    FontCopy ruled;
    ruled.setAllNames("Ruled");
    ruled.install("zindo-ruled.ttf");
}

// As systems have them: small letters lie between the pixels, and a family without bold and slanted letters
// gets them. The tests' own settings (tests/support/fonts.conf) have none.
constexpr char kRules[] = R"(<fontconfig>
  <match target="font">
    <test name="family"><string>Ruled</string></test>
    <test name="pixelsize" compare="less"><double>7.5</double></test>
    <edit name="hinting" mode="assign"><bool>false</bool></edit>
  </match>
  <match target="font">
    <test name="family"><string>Ruled</string></test>
    <test target="pattern" name="slant" compare="not_eq"><const>roman</const></test>
    <edit name="matrix" mode="assign"><times><name>matrix</name>
      <matrix><double>1</double><double>0.2</double><double>0</double><double>1</double></matrix></times></edit>
  </match>
  <match target="font">
    <test name="family"><string>Ruled</string></test>
    <test target="pattern" name="weight" compare="more_eq"><const>bold</const></test>
    <edit name="embolden" mode="assign"><bool>true</bool></edit>
  </match>
</fontconfig>)";

// Installed fonts are listed once in a process.
const bool hasCopies = (installCopies(), true);
// Objects at namespace scope are initialised from top to bottom, so cuts exists before
// installCopies fills it. The tests register themselves in the same way further down, so the fonts
// and rules are in place before one runs.
const bool hasRules =
    FcConfigParseAndLoadFromMemory(FcConfigGetCurrent(), reinterpret_cast<const FcChar8*>(kRules), FcTrue);
const bool hasHeavyFonts =
    FcConfigAppFontAddDir(nullptr, reinterpret_cast<const FcChar8*>("/usr/share/fonts/opentype/cantarell"));

// Looks the font up anew at each call. An unknown name is passed on as kNoFont, which gives a line
// of no width.
host::TextLine lay(const char* font, int size, int style, const std::u16string& text) {
    return host::layoutText(host::findFont(font), size, style, text.data(), int(text.size()));
}

TEST(Font, NamesAreFoundWithoutCaseAndThroughStandIns) {
    const host::FontId sans = host::findFont("Liberation Sans"),
                       bold = host::findFont("liberation sans bold");
    ASSERT_NE(sans, host::kNoFont);
    EXPECT_NE(bold, host::kNoFont);
    EXPECT_NE(bold, sans);
    EXPECT_EQ(host::findFont("LiberationSans-Bold"), bold);
    EXPECT_EQ(host::findFont("Helvetica"), sans);
    EXPECT_EQ(host::findFont("times roman"), host::findFont("Liberation Serif"));
    for (const char* name : {"Tahoma", "Trebuchet MS", "Comic Sans MS", "Impact", "Arial Black"}) {
        const host::FontId font = host::findFont(name);
        EXPECT_TRUE(font == sans || font == host::findFont("DejaVu Sans")) << name;
    }
    EXPECT_EQ(host::findFont("Monaco"), host::findFont("DejaVu Sans Mono"));
    for (const char* unknown : {"", "No Such Font", "\xFF\xFE"})
        EXPECT_EQ(host::findFont(unknown), host::kNoFont);
    const std::vector<std::string> families = host::fontFamilies();
    // The twin from installCopies has this family name too, yet the list must hold it once.
    EXPECT_EQ(std::count(families.begin(), families.end(), "Liberation Sans"), 1);

    float ascent, descent;
    ASSERT_TRUE(host::fontHeight(sans, &ascent, &descent));
    // Heights are parts of the font size: at 13 pixels these give 11.8 and 2.8, which a line
    // rounds to 12 and 3.
    EXPECT_NEAR(ascent, 0.905, 0.001);
    EXPECT_NEAR(descent, 0.212, 0.001);
    EXPECT_FALSE(host::fontHeight(host::kNoFont, &ascent, &descent));
}

// Finds how far an outline rises above the baseline. Since y grows downwards, the sign is turned.
// Of a curve only the end point counts, which is enough for a letter of straight lines such as E.
struct Height final : host::GlyphPath {
    float value = 0;
    void move(float, float y) override { value = std::max(value, -y); }
    void line(float x, float y) override { move(x, y); }
    void curve(const float p[6]) override { move(p[4], p[5]); }
    void close() override {}
};

// Reads bytes 18 and 19 of the head table, the same that setUnitsPerEm writes. A missing or short
// table gives 0.
int unitsPerEm(host::FontId font) {
    const std::vector<uint8_t> head = host::fontTable(font, 'h' << 24 | 'e' << 16 | 'a' << 8 | 'd');
    return head.size() > 19 ? head[18] << 8 | head[19] : 0;
}

TEST(Font, AFamilyComesBeforeFullNamesAndInTheFileThatTheSystemPrefers) {
    EXPECT_EQ(host::findFont("Cantarell"), host::findFont("Cantarell Regular"));
    EXPECT_NE(host::findFont("Cantarell"), host::findFont("Other"));
    // The regular font wins by its full name over the light one of that family.
    EXPECT_EQ(host::findFont("Parted"), host::findFont("PartedPlain"));
    // Checked first, because the brackets on the next line would add an unknown path with 0 units.
    ASSERT_TRUE(cuts.contains(FontCopy::matchFont("Cuts")));
    EXPECT_EQ(unitsPerEm(host::findFont("Cuts")), cuts[FontCopy::matchFont("Cuts")]);
}

TEST(Font, FilesThatOnlyWebPagesUseAreLeftOut) {
    // Shows that fontconfig itself knows the packed file and would offer it, so its absence below
    // is the host layer's choice.
    ASSERT_TRUE(FontCopy::matchFont("Packed").ends_with("packed.woff"));
    EXPECT_EQ(host::findFont("Packed"), host::kNoFont);
    EXPECT_EQ(std::ranges::count(host::fontFamilies(), "Packed"), 0);
}

// Whatever is asked of a font comes from the file that was found.
TEST(Font, FilesOfOneFamilyAndStyleStayApart) {
    // Both fonts have the same outlines over different ems. At size 100 an E is about 67 wide and
    // 69 high, and half of that in the twin.
    const struct {
        const char* name;
        int unitsPerEm, width, height;
    } fonts[] = {{"LiberationSans", 4096, 33, 34}, {"Liberation Sans", 2048, 67, 69}};
    for (const auto& [name, units, width, height] : fonts) {
        const host::FontId font = host::findFont(name);
        EXPECT_EQ(unitsPerEm(font), units) << name;
        // Asking for no style must give back the very same file, not its twin with the same family
        // and style.
        EXPECT_EQ(host::styledFont(font, 0), font);
        const host::TextLine line = lay(name, 100, 0, u"E");
        ASSERT_EQ(line.glyphs.size(), 1u);
        EXPECT_NEAR(line.width, width, 1) << name;
        EXPECT_EQ(line.glyphs[0].font, font) << name;
        Height outline;
        ASSERT_TRUE(host::glyphOutline(line.glyphs[0].font, 100, line.glyphs[0].glyph, &outline));
        EXPECT_NEAR(outline.value, height, 1) << name;
    }
}

TEST(Font, LinesHaveWholePixelAdvancesAndNoKerning) {
    const host::TextLine one = lay("Helvetica", 13, 0, u"A"), two = lay("Helvetica", 13, 0, u"V");
    const host::TextLine line = lay("Helvetica", 13, 0, u"AVfi");
    // Four glyphs for four letters: f and i are not joined.
    EXPECT_EQ(line.glyphs.size(), 4u);
    // V starts exactly where A's own advance ends; kerning would draw the two together.
    EXPECT_EQ(line.glyphs[1].x, float(one.width));
    EXPECT_EQ(line.glyphs[2].x, float(one.width + two.width));
    for (const host::PlacedGlyph& glyph : line.glyphs) EXPECT_EQ(glyph.x, std::floor(glyph.x));
    EXPECT_EQ(line.ascent, 12);
    EXPECT_EQ(line.descent, 3);
    EXPECT_GT(lay("Helvetica", 13, host::kBold, u"AVfi").width, line.width);
    // Four letters of 12 pixels each, which is 0.6 of the size.
    EXPECT_EQ(lay("Courier", 20, 0, u"iiii").width, 48);
}

// Another font stands in for the Japanese letters, with wider blanks of its own.
TEST(Font, BlanksHaveOneWidthWhateverStandsBesideThem) {
    const int blank = lay("Helvetica", 16, 0, u" ").width, letter = lay("Helvetica", 16, 0, u"あ").width;
    for (std::u16string text : {u"あ  ", u"あ  a", u"あ  あ", u"  あ", u"  あ  a"}) {
        // The plain blank must come first: once the blanks in text have become U+00A0, there is no
        // plain one left to replace.
        for (const char16_t kind : {u' ', u'\u00A0'}) {  // the latter allows no break
            std::ranges::replace(text, u' ', kind);
            const host::TextLine line = lay("Helvetica", 16, 0, text);
            const int widths[] = {blank, letter, lay("Helvetica", 16, 0, u"a").width};
            int x = 0;
            for (size_t i = 0; i < text.size(); ++i) {
                // One glyph is expected for each character, and at() throws if there are fewer.
                EXPECT_EQ(line.glyphs.at(i).x, float(x));
                x += widths[text[i] == kind ? 0 : text[i] == u'あ' ? 1 : 2];
            }
            EXPECT_EQ(line.width, x);
        }
    }
}

TEST(Font, BoldMakesNoFontLighter) {
    ASSERT_TRUE(hasHeavyFonts);
    // Equal widths show that the extra bold letters were not swapped for those of a lighter bold.
    EXPECT_EQ(lay("Cantarell Extra Bold", 100, host::kBold, u"mmmm").width,
              lay("Cantarell Extra Bold", 100, 0, u"mmmm").width);
}

TEST(Font, ArabicKeepsItsLigatures) {
    for (const char16_t* text : {u"\u0644\u0622", u"fi \u0644\u0622", u"\u0644\u0622 fi"}) {
        const std::u16string letters = text;
        // Lam and alef become one glyph, while f and i beside them stay two: the five characters
        // of the second text give four glyphs.
        EXPECT_EQ(lay("DejaVu Sans", 20, 0, letters).glyphs.size(), letters.size() - 1);
    }
}

TEST(Font, EveryTextMakesOneLineThatPointsBackToItsCharacters) {
    // The musical sign takes two UTF-16 units, 1 and 2, and its glyph points to the first. The
    // Hebrew letters at 3 and 4 are shown in reverse.
    const host::TextLine mixed = lay("Helvetica", 12, 0, u"a\U0001D11E\u05D0\u05D1b");
    std::vector<int> at;
    for (const host::PlacedGlyph& glyph : mixed.glyphs) at.push_back(glyph.at);
    EXPECT_EQ(at, (std::vector<int>{0, 1, 4, 3, 5})) << "Hebrew runs from right to left";

    // Lone surrogates, a zero and two kinds of line end must neither cut the text short nor start
    // a second line. The last unit is at index 6.
    const std::u16string broken = {u'a', 0xD800, 0, u'\n', 0x2029, u'b', 0xDC00};
    const host::TextLine line = lay("Helvetica", 12, 0, broken);
    ASSERT_GE(line.glyphs.size(), 4u);
    EXPECT_EQ(line.glyphs.back().at, 6);

    // An empty line still has a height, taken from its font.
    EXPECT_GT(lay("Helvetica", 12, 0, u"").ascent, 0);
    EXPECT_EQ(lay("Helvetica", 0, 0, u"a").width, 0);
    EXPECT_EQ(lay("No Such Font", 12, 0, u"a").width, 0);
    // The true width is far beyond the range of an int, and it must not wrap round to a negative
    // one.
    EXPECT_GT(lay("Helvetica", 2000000000, 0, std::u16string(5000, u'W')).width, 0);
}

// A canvas of 32 by 32 pixels, transparent at first, over memory that a test can read. The data
// must be declared before the canvas, which is opened on it. Not to be copied, as each copy would
// close the same canvas.
struct Picture {
    std::vector<uint32_t> data = std::vector<uint32_t>(32 * 32, 0);
    host::Canvas* canvas = host::openCanvas({data.data(), 32, 32, 32 * 4, true});

    ~Picture() { host::closeCanvas(canvas); }
    uint32_t at(int x, int y) const { return data[y * 32 + x]; }
    int painted() const { return int(data.size() - std::count(data.begin(), data.end(), 0u)); }
};

TEST(Canvas, BoxesAndLinesCoverWholePixels) {
    Picture p;
    host::fillBox(p.canvas, {2, 3, 4, 5}, 0x80FF0000);
    EXPECT_EQ(p.painted(), 20);
    // Colours are stored multiplied by their alpha: full red at alpha 0x80 becomes red 0x80.
    EXPECT_EQ(p.at(2, 3), 0x80800000u);
    // Both ends are painted, so 10 to 30 makes 21 pixels, and a line that ends where it starts
    // makes one.
    host::drawLine(p.canvas, 30, 10, 10, 10, 0xFF00FF00);
    host::drawLine(p.canvas, 0, 31, 0, 31, 0xFF0000FF);
    EXPECT_EQ(p.painted(), 20 + 21 + 1);
    EXPECT_EQ(p.at(10, 10) & p.at(30, 10), 0xFF00FF00u);
    host::drawLine(p.canvas, 12, 12, 20, 20, 0xFFFFFFFF);
    EXPECT_GT(p.at(12, 12) >> 24, 200u);
    EXPECT_GT(p.at(20, 20) >> 24, 200u);
    EXPECT_EQ(p.at(11, 11) | p.at(21, 21), 0u) << "a diagonal line ends with its end pixels";
}

TEST(Canvas, ClipAndTransformationEndWithTheirSave) {
    Picture p;
    const double scaled[6] = {2, 0, 0, 2, 10, 0}, moved[6] = {1, 0, 0, 1, 1, 1}, flat[6] = {1, 1, 1, 1, 0, 0};
    // A restore without a save must do no harm.
    host::restore(p.canvas);
    host::save(p.canvas);
    host::clip(p.canvas, {0, 0, 14, 32});
    host::transform(p.canvas, scaled);
    host::transform(p.canvas, moved);
    // The later transformation applies first: the box moves to 1..3, then doubles and shifts to
    // 12..16 across and 2..6 down. The clip ends at 14, which leaves 2 by 4 pixels.
    host::fillBox(p.canvas, {0, 0, 2, 2}, 0xFFFFFFFF);
    EXPECT_EQ(p.painted(), 2 * 4);
    EXPECT_EQ(p.at(12, 2), 0xFFFFFFFFu);
    // This matrix presses the plane into a line and has no inverse. Nothing may be painted through
    // it, and the canvas must work again after the restore.
    host::transform(p.canvas, flat);
    host::fillBox(p.canvas, {-2147483647, -2147483647, 2147483647, 2147483647}, 0xFFFFFFFF);
    EXPECT_EQ(p.painted(), 2 * 4);
    host::restore(p.canvas);
    // Starts at the lowest int and ends at -1, just left of the canvas. The next box reaches far
    // past the other edges and must fill everything, which also shows that the clip is gone.
    host::fillBox(p.canvas, {-2147483647 - 1, 0, 2147483647, 2147483647}, 0xFFFFFFFF);
    EXPECT_EQ(p.painted(), 2 * 4);
    host::fillBox(p.canvas, {0, 0, 2147483647, 2147483647}, 0xFFFFFFFF);
    EXPECT_EQ(p.painted(), 32 * 32);
}

TEST(Canvas, GlyphsStandOnTheBaseline) {
    const host::TextLine line = lay("Helvetica", 20, 0, u"H");
    Picture p;
    host::drawGlyphs(p.canvas, line.glyphs.data(), 1, 20, 0xFF000000, 5, 25);
    int top = 32, bottom = 0;
    for (int y = 0; y < 32; ++y)
        for (int x = 0; x < 32; ++x)
            if (p.at(x, y) >> 24 > 127) top = std::min(top, y), bottom = std::max(bottom, y);
    // With the baseline at 25, row 24 is the last one above it. An H of size 20 is about 14 pixels
    // high.
    EXPECT_EQ(bottom, 24);
    EXPECT_NEAR(top, 25 - 14, 1);
    // Sizes that are huge, tiny, negative or not a number may draw what they like, but the fill at
    // the end must still work.
    for (float size : {1e9f, 0.001f, -1.0f, NAN})
        host::drawGlyphs(p.canvas, line.glyphs.data(), 1, size, 0xFF000000, 5, 25);
    const double stretched[6] = {144, 0, 0.02, 14618, 0, 0};
    host::save(p.canvas);
    host::transform(p.canvas, stretched);
    host::drawGlyphs(p.canvas, line.glyphs.data(), 1, 20, 0xFF000000, 0, 0);
    host::restore(p.canvas);
    host::fillBox(p.canvas, {0, 0, 32, 32}, 0xFFFFFFFF);
    EXPECT_EQ(p.at(0, 0), 0xFFFFFFFFu) << "no size leaves the canvas unusable";
}

TEST(Canvas, LettersLookInEverySizeAsPangoShowsThem) {
    PangoFontMap* const map = pango_cairo_font_map_new();
    // At 72 dots per inch a point is a pixel, so sizes mean the same on both sides.
    pango_cairo_font_map_set_resolution(PANGO_CAIRO_FONT_MAP(map), 72);
    PangoContext* const context = pango_font_map_create_context(map);
    cairo_font_options_t* const options = cairo_font_options_create();
    // The pixels are compared for equality, so hinting and smoothing here have to be those that
    // the host layer draws with.
    cairo_font_options_set_hint_metrics(options, CAIRO_HINT_METRICS_ON);
    cairo_font_options_set_hint_style(options, CAIRO_HINT_STYLE_SLIGHT);
    cairo_font_options_set_antialias(options, CAIRO_ANTIALIAS_GRAY);
    pango_cairo_context_set_font_options(context, options);
    const struct {
        const char *name, *wanted;
        int style;
    } fonts[] = {{"DejaVu Sans", "DejaVu Sans", 0},
                 {"Ruled", "Ruled", 0},
                 {"Ruled", "Ruled Bold Italic", host::kBold | host::kItalic}};
    for (const auto& [name, wanted, style] : fonts) {
        PangoFontDescription* const description = pango_font_description_from_string(wanted);
        const host::TextLine line = lay(name, 20, style, u"g");
        ASSERT_EQ(line.glyphs.size(), 1u) << name;
        // Only 6.0 falls under the rule in kRules that turns hinting off, since 7.5 is not less
        // than 7.5. The glyph was laid out at 20 and serves for each size.
        for (const double size : {6.0, 7.5, 20.25, 24.0}) {
            Picture ours, theirs;
            host::drawGlyphs(ours.canvas, line.glyphs.data(), 1, float(size), 0xFF000000, 2, 25);

            // Pango counts in units of 1/1024, so 20.25 becomes the whole number 20736.
            pango_font_description_set_absolute_size(description, size * PANGO_SCALE);
            PangoFont* const font = pango_font_map_load_font(map, context, description);
            // Cairo paints straight into the data of theirs, whose own canvas stays idle.
            cairo_surface_t* const surface = cairo_image_surface_create_for_data(
                reinterpret_cast<uint8_t*>(theirs.data.data()), CAIRO_FORMAT_ARGB32, 32, 32, 32 * 4);
            cairo_t* const cr = cairo_create(surface);
            cairo_set_scaled_font(cr, pango_cairo_font_get_scaled_font(PANGO_CAIRO_FONT(font)));
            const cairo_glyph_t glyph{line.glyphs[0].glyph, 2, 25};
            cairo_show_glyphs(cr, &glyph, 1);
            cairo_destroy(cr);
            cairo_surface_destroy(surface);
            g_object_unref(font);
            // Two empty pictures would be equal as well.
            EXPECT_GT(ours.painted(), 4) << wanted << " " << size;
            EXPECT_EQ(ours.data, theirs.data) << wanted << " " << size;
        }
        pango_font_description_free(description);
    }
    cairo_font_options_destroy(options);
    g_object_unref(context);
    g_object_unref(map);
}

TEST(Canvas, AFontThatIsRemovedTakesNoOtherTextAway) {
    const host::TextLine gone = lay("Leaving", 20, 0, u"H"), line = lay("Helvetica", 20, 0, u"H");
    // Deleted after the layout, so the font has been found but its file is gone when the glyphs
    // are drawn. Size 19 differs from the 20 used so far.
    std::remove((host::folder(host::Folder::kTemporary) + "/zindo-leaving.ttf").c_str());
    Picture p;
    host::drawGlyphs(p.canvas, gone.glyphs.data(), 1, 19, 0xFF000000, 5, 25);
    host::drawGlyphs(p.canvas, line.glyphs.data(), 1, 19, 0xFF000000, 5, 25);
    EXPECT_GT(p.painted(), 0);
}

TEST(Canvas, LettersBetweenPixelsLookTheSameWhereverTheyStand) {
    const host::TextLine line = lay("Helvetica", 14, 0, u"Hg");
    // Draws the letters slightly turned and shrunk, with their origin at x, y. The repeats go into
    // a single call, one on top of the other.
    const auto draw = [&](const Picture& p, double x, double y, int times) {
        std::vector<host::PlacedGlyph> glyphs;
        for (int i = 0; i < times; ++i) glyphs.insert(glyphs.end(), line.glyphs.begin(), line.glyphs.end());
        const double turned[6] = {0.9, 0.1, -0.1, 0.9, x, y};
        host::save(p.canvas);
        host::transform(p.canvas, turned);
        host::drawGlyphs(p.canvas, glyphs.data(), int(glyphs.size()), 14, 0x80FF0000, 0, 0,
                         host::GlyphPlaces::kExact);
        host::restore(p.canvas);
    };
    Picture once, moved, twice, cut;
    draw(once, 4.25, 14.5, 1);
    // Moved by 5 and 7 whole pixels, so the fractions stay the same and the pixels should too.
    draw(moved, 9.25, 21.5, 1);
    draw(twice, 4.25, 14.5, 2);
    // Moved by -7 and -13, so the picture's left and top edges cut into the letters.
    draw(cut, -2.75, 1.5, 1);
    EXPECT_GT(once.painted(), 60);
    for (int y = 0; y < 32 - 7; ++y)
        for (int x = 0; x < 32 - 5; ++x) {
            ASSERT_EQ(once.at(x, y), moved.at(x + 5, y + 7)) << x << "," << y;
            ASSERT_LE(twice.at(x, y) >> 24, 0x80u) << "letters on each other are one shape";
            // Pixels of once that fall outside cut are compared as 0 with 0, which also keeps the
            // indices from going below zero.
            const bool seen = x >= 7 && y >= 13;
            ASSERT_EQ(seen ? once.at(x, y) : 0, seen ? cut.at(x - 7, y - 13) : 0) << x << "," << y;
        }
}

}  // namespace
