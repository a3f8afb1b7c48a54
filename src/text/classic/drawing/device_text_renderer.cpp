/*
 * Measures and draws runs of text in fonts of the platform. A format is first resolved to a
 * DeviceFont, and its cells to Unicode; both feed the measuring for the layout as well as the
 * drawing. Where the surface shows letters in another size than the layout has them, they are
 * measured sixteen times as large and each word is stretched to the width the layout gave it, so
 * lines keep their length at each zoom. The functions for the shift and the spacing of letters use
 * the same stretching as the drawing, and have to change together with it.
 */
#include "text/classic/drawing/device_text_renderer.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "bitmap/data/pixel.h"
#include "fonts/device_font.h"
#include "foundation/numbers.h"
#include "text/classic/drawing/device_picture.h"
#include "text/classic/drawing/surface_place.h"
#include "text/classic/field_definition.h"
#include "text/classic/lines/line_geometry.h"
#include "text/classic/lines/seen_letters.h"
#include "text/classic/text_bytes.h"
#include "text/classic/text_field.h"
#include "text/classic/text_measuring.h"

namespace {

std::string fontNames(const TextField& field, const TextFormatRecord& format) {
    const int version = field.movieVersion();
    return bytesToUtf8(format.name(version), version, format.styleFlags & TextFormatRecord::kShiftJis);
}

DeviceFont fontOf(const TextField& field, TextFormatRecord& format) {
    const int version = field.movieVersion();
    // The choice is kept in the format and made only while none is there, so a format whose font
    // name changes needs this field reset to get another font.
    if (format.platformFont == TextFormatRecord::kNoPlatformFont) {
        format.platformFont =
            static_cast<int32_t>(chooseDeviceFont({fontNames(field, format), version, fontLanguageCode(field),
                                                   bool(format.styleFlags & TextFormatRecord::kShiftJis)}));
    }
    // Negative sizes are taken as they are, positive ones in tenths: -12 and 120 both give 12
    // before scaling.
    const int32_t size = scaleToDevice(field, format.size < 0 ? -format.size : format.size / 10);
    const bool bold = format.styleFlags & TextFormatRecord::kBold;
    const bool italic = format.styleFlags & TextFormatRecord::kItalic;
    // After version 7 a size that has come down to 0 is raised to 1; older movies keep the 0.
    return {static_cast<host::FontId>(format.platformFont), size == 0 && version > 7 ? 1 : size,
            (bold ? host::kBold : 0) | (italic ? host::kItalic : 0)};
}

std::u16string unicodeOf(const TextField& field, const TextFormatRecord& format, TextCells cells) {
    std::u16string codes = codesOf(cells);
    const int version = field.movieVersion();
    // Codes below 0x80 need no conversion. Others in older movies are bytes of a code page, and
    // two of them may become one character, so the result can be shorter than the cells.
    if (version >= kFirstWithUnicode || std::ranges::all_of(codes, [](char16_t code) { return code < 0x80; }))
        return codes;
    const bool shiftJis = format.styleFlags & TextFormatRecord::kShiftJis;
    return bytesToCodes(bytesToUtf8(codesToBytes(codes, version), version, shiftJis), kFirstWithUnicode);
}

int32_t letterSpacingOf(const TextField& field, const TextFormatRecord& format) {
    return field.movieVersion() > 7 ? scaleToDevice(field, format.letterSpacing) : 0;
}

double widthOfGaps(int32_t letterSpacing, std::u16string_view text) {
    // Each letter brings its gap, the last one included: a spacing of 2 adds 6 to three letters.
    // So widths of neighbouring pieces can simply be added up.
    return letterSpacing == 0 ? 0 : double(letterSpacing) * countLetters(text);
}

// Below this size, text is measured through the enlarged font and is never drawn on the
// whole-pixel path.
constexpr int32_t kFirstReadable = 5;  // pixels

// Letters stand on whole pixels, which is too coarse wherever those of the layout are not the surface's. So
// many times as large their places are exact enough.
constexpr int32_t kFiner = 16;

DeviceFont finer(const DeviceFont& font) {
    return {font.id, font.size * kFiner, font.style};
}

// What is too small to be read waits for being enlarged. A mere gap is meant to be so small.
double layoutWidth(const DeviceFont& font, std::u16string_view text) {
    if (font.size >= kFirstReadable || text.find_first_not_of(u' ') == text.npos) return font.measure(text);
    // A font of size 3 is measured at 48: a width of 40 there counts as 2.5 pixels.
    return double(finer(font).measure(text)) / kFiner;
}

}  // namespace

FontMetrics getDeviceFontMetrics(TextField& field, TextFormatRecord& format) {
    const int version = field.movieVersion();
    const DeviceFont::Metrics metrics =
        fontOf(field, format).metrics(fontNames(field, format), -format.size, version);
    return {double(metrics.ascent), double(metrics.descent), double(metrics.halfHeight)};
}

double measureDeviceText(TextField& field, TextFormatRecord& format, TextCells cells) {
    const std::u16string text = unicodeOf(field, format, cells);
    // The gaps are counted in the converted text, not in the cells, since two cells may be one
    // letter.
    return layoutWidth(fontOf(field, format), text) + widthOfGaps(letterSpacingOf(field, format), text);
}

namespace {

// Whether it is read from the left, and its words look the same wherever they stand.
bool hasWords(std::u16string_view text) {
    // When this is false, callers treat the whole text as a single word, because cutting it could
    // change how letters join or in which order they stand.
    return std::ranges::none_of(
        text, [](char16_t code) { return mayJoin(code) || code == kLeftwardMark || code == kRightwardMark; });
}

// With the blank behind it.
std::u16string_view wordFrom(std::u16string_view text, size_t begin) {
    // Without a further blank it runs to the end of the text. In "ab cd" it gives "ab " from 0 and
    // "cd" from 3. `begin` must not lie behind the end.
    return text.substr(begin, std::min(text.find(u' ', begin), text.size() - 1) + 1 - begin);
}

// Text of one format, as it is laid out and as its letters are set where that is shown. In pixels of the
// layout.
class TwoWidths {
  public:
    TwoWidths(TextField& field, TextFormatRecord& format, LetterSize size)
        : laidOut_(fontOf(field, format)),
          set_(size == LetterSize::kAsLaidOut ? laidOut_ : finer(laidOut_)),
          parts_(size == LetterSize::kAsLaidOut ? 1 : kFiner),
          spacing_(letterSpacingOf(field, format)) {}

    double set(std::u16string_view text) const {
        return double(set_.measure(text)) / parts_ + widthOfGaps(spacing_, text);
    }
    double wanted(std::u16string_view text) const {
        return layoutWidth(laidOut_, text) + widthOfGaps(spacing_, text);
    }
    // Widths of 0 or less, as a negative spacing can make them, give no usable ratio, so such text
    // keeps its own width.
    static double stretch(double set, double wanted) { return set > 0 && wanted > 0 ? wanted / set : 1; }
    double stretch(std::u16string_view word) const { return stretch(set(word), wanted(word)); }

    std::vector<host::PlacedGlyph> layOut(std::u16string_view text) const {
        // The spacing has to grow with the enlarged font; dividing the places by parts_ afterwards
        // brings both back to pixels of the layout.
        std::vector<host::PlacedGlyph> glyphs = set_.layOut(text, spacing_ * parts_);
        for (host::PlacedGlyph& glyph : glyphs) {
            glyph.x /= float(parts_);
            glyph.y /= float(parts_);
        }
        return glyphs;
    }
    std::vector<SeenPart> reorderedLetters(std::u16string_view text) const {
        std::vector<SeenPart> letters;
        for (const auto& [begin, end, left, right, runsLeft] : set_.reorderedLetters(text, spacing_ * parts_))
            letters.push_back({begin, end, double(left) / parts_, double(right) / parts_, runsLeft});
        return letters;
    }

  private:
    const DeviceFont laidOut_, set_;
    const int32_t parts_;  // of a pixel
    const int32_t spacing_;
};

// The letters of `run` stand as if all of the run around it were drawn.
std::vector<host::PlacedGlyph> letterPlaces(TextField& field, const ShownRun& run,
                                            const SurfacePlace& place) {
    const TwoWidths widths(field, run.format, place.letterSize());
    const std::u16string text = unicodeOf(field, run.format, run.whole),
                         before = unicodeOf(field, run.format, run.before());
    std::vector<host::PlacedGlyph> glyphs = widths.layOut(unicodeOf(field, run.format, run.cells));
    const bool byWords = hasWords(text);
    // Places of glyphs count from the start of run.cells, while the words are walked from the
    // start of run.whole. So both sums begin to the left of zero, by the width of the text before
    // the cells.
    double from = -widths.set(before), to = -widths.wanted(before);
    auto glyph = glyphs.begin();
    for (size_t end = 0; end < text.size();) {
        const std::u16string_view word = byWords ? wordFrom(text, end) : text;
        // If a first word is set 21 wide and wanted 20, a glyph at 10.5 in it moves to 10. The
        // next word then starts at 20 instead of 21, so errors do not add up along the line.
        const double width = widths.set(word), wanted = widths.wanted(word),
                     stretch = TwoWidths::stretch(width, wanted);
        end += word.size();
        // glyph->at counts within the cells, so the length of the text before them is added to
        // compare it with `end`. Words are walked in text order; text that is not read that way
        // comes as one piece, which takes all its glyphs in any order.
        for (; glyph != glyphs.end() && size_t(glyph->at) + before.size() < end; ++glyph) {
            // Only the vertical scale goes in here. The matrix in drawDeviceText() brings in the
            // rest of the horizontal one.
            glyph->x = float((to + (double(glyph->x) - from) * stretch) * place.scaleY);
            glyph->y *= float(place.scaleY);
        }
        from += width;
        to += wanted;
    }
    return glyphs;
}

}  // namespace

// The cells of older movies are bytes, and a letter may have two.
std::vector<SeenPart> reorderedDeviceLetters(TextField& field, TextFormatRecord& format, TextCells cells,
                                             LetterSize size) {
    if (field.movieVersion() < kFirstWithUnicode) return {};
    return TwoWidths(field, format, size).reorderedLetters(codesOf(cells));
}

double shiftOfDeviceLetter(TextField& field, const ShownRun& run, int32_t offset) {
    const TwoWidths widths(field, run.format, LetterSize::kOther);
    const std::u16string text = unicodeOf(field, run.format, run.whole);
    // The offset counts cells, but the text may be shorter than they are, so the place is found by
    // converting the cells up to there.
    const size_t at = unicodeOf(field, run.format, run.whole.first(offset)).size();
    if (at == 0) return 0;  // half of a letter
    const bool byWords = hasWords(text);
    // Without a blank before it, rfind() gives npos, and adding 1 wraps that to 0, the start of
    // the text. Right behind a blank a new word starts, and the shift comes out as 0.
    const size_t begin = byWords ? text.rfind(u' ', at - 1) + 1 : 0;
    const std::u16string_view word = byWords ? wordFrom(text, begin) : text,
                              before = word.substr(0, at - begin);
    // Where the letter is shown less where the layout has it. With 10.5 set before it, a stretch
    // of 20 / 21 and 11 in the layout, it is 10 - 11 = -1.
    return widths.set(before) * widths.stretch(word) - widths.wanted(before);
}

void spaceDeviceLetters(TextField& field, const ShownRun& run, std::span<SeenPart> letters) {
    const TwoWidths widths(field, run.format, LetterSize::kOther);
    // Plain codes and not unicodeOf(), because the letters' begin and end count cells.
    const std::u16string codes = codesOf(run.whole);
    const std::u16string_view text = codes;
    const bool byWords = hasWords(text);
    // `letters` must not be empty, and its first one has to be the first of run.whole, as all
    // offsets into the text are taken from it.
    const int32_t first = letters[0].begin;
    double x = letters[0].left, stretch = 1;
    size_t wordEnd = 0;
    for (SeenPart& letter : letters) {
        const auto begin = size_t(letter.begin - first), end = size_t(letter.end - first);
        // The stretch holds for a whole word and is worked out again only at the first letter of
        // the next.
        if (begin >= wordEnd) {
            const std::u16string_view word = byWords ? wordFrom(text, begin) : text;
            stretch = widths.stretch(word);
            wordEnd = begin + word.size();
        }
        letter.left = x;
        // Each letter starts where the one before it ends, so no gaps or overlaps arise between
        // them.
        letter.right = x += widths.set(text.substr(begin, end - begin)) * stretch;
    }
}

// In steps too small to be seen: each further size needs new pictures of all letters while text grows.
static float shownSize(const DeviceFont& font, const SurfacePlace& place) {
    // Steps of a quarter below 32, a half below 64, and whole pixels above: 12.4 is shown as 12.5,
    // 40.3 as 40.5 and 70.4 as 70.
    const double size = font.size * place.scaleY, steps = size < 32 ? 4 : size < 64 ? 2 : 1;  // of a pixel
    return float(std::round(size * steps) / steps);
}

// Those that the cells' glyphs are drawn in. What the font sets as one has one colour: that of a part which
// differs from the next letter, so that whatever has been marked is seen.
static std::vector<uint32_t> colorsOf(const TextField& field, const ShownRun& run,
                                      std::span<const host::PlacedGlyph> glyphs) {
    std::vector<bool> isSet(run.cells.size());
    for (const host::PlacedGlyph& glyph : glyphs) isSet[size_t(glyph.at)] = true;
    std::vector<uint32_t> colors(run.cells.size());
    uint32_t next = (run.followingFormat ? field.formats[*run.followingFormat] : field.defaultFormat).color;
    std::optional<uint32_t> marked;
    // Goes backwards, so that the cells a glyph covers behind its first one are seen before it.
    // With a blue second cell, and the first as black as what follows, the glyph turns blue. If
    // several differ, the one nearest to the start wins.
    for (size_t at = colors.size(); at-- > 0;) {
        const uint32_t color = field.formats[run.cells[at].format].color;
        if (color != next) marked = color;
        if (!isSet[at]) continue;
        colors[at] = marked.value_or(color);
        // The comparison for the glyph before this one uses this cell's own colour, not the one it
        // is drawn in.
        next = color;
        marked.reset();
    }
    return colors;
}

void drawDeviceText(TextField& field, DevicePicture& picture, const ShownRun& run, const RunStart& start,
                    std::optional<uint32_t> color, const Rect* part) {
    if (picture.area().isEmpty()) return;
    const SurfacePlace& place = start.place;
    const DeviceFont font = fontOf(field, run.format);
    const Point baseline = place(start.x, start.baseline);
    // Only at the size of the layout can the glyphs go straight onto whole pixels; otherwise
    // letterPlaces() fits them to the widths of the layout.
    const bool asLaidOut = place.letterSize() == LetterSize::kAsLaidOut && font.size >= kFirstReadable;
    const std::vector<host::PlacedGlyph> glyphs =
        asLaidOut ? font.layOut(unicodeOf(field, run.format, run.cells), letterSpacingOf(field, run.format))
                  : letterPlaces(field, run, place);
    // letterPlaces() has already multiplied by scaleY, so only the ratio is left to do across.
    // With scales of 3 and 2, a letter at 10 comes in at 20 and ends at 30. The baseline stays on
    // a whole pixel, while the start across is not rounded.
    const std::array<double, 6> toSurface{place.scaleX / place.scaleY, 0, 0, 1, place.across(start.x),
                                          double(baseline.y)};
    // A run of one format gets its colour once, which spares the search glyph by glyph.
    if (!color && run.isOfOneFormat()) color = field.formats[run.cells[0].format].color;
    const std::vector<uint32_t> colors = color ? std::vector<uint32_t>() : colorsOf(field, run, glyphs);
    const auto colorOf = [&](const host::PlacedGlyph& glyph) {
        return (color ? *color : colors[size_t(glyph.at)]) | kOpaque;
    };
    for (auto from = glyphs.begin(), to = from; from != glyphs.end(); from = to) {
        const uint32_t shown = colorOf(*from);
        // The glyph at `from` has the colour looked for, so each round takes at least one glyph
        // and the loop comes to its end.
        to = std::find_if(from, glyphs.end(), [&](const auto& glyph) { return colorOf(glyph) != shown; });
        if (asLaidOut) {
            picture.drawGlyphs({from, to}, float(font.size), shown, baseline, part);
        } else {
            picture.drawGlyphs({from, to}, shownSize(font, place), shown, toSurface, part);
        }
    }
}
