#include "text/classic/drawing/device_text_renderer.h"

#include <algorithm>

#include "fonts/device_font.h"
#include "foundation/numbers.h"
#include "text/classic/drawing/device_picture.h"
#include "text/classic/drawing/surface_place.h"
#include "text/classic/field_definition.h"
#include "text/classic/lines/line_geometry.h"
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
    if (format.platformFont == TextFormatRecord::kNoPlatformFont) {
        format.platformFont =
            static_cast<int32_t>(chooseDeviceFont({fontNames(field, format), version, fontLanguageCode(field),
                                                   bool(format.styleFlags & TextFormatRecord::kShiftJis)}));
    }
    const int32_t size = scaleToDevice(field, format.size < 0 ? -format.size : format.size / 10);
    const bool bold = format.styleFlags & TextFormatRecord::kBold;
    const bool italic = format.styleFlags & TextFormatRecord::kItalic;
    return {static_cast<host::FontId>(format.platformFont), size == 0 && version > 7 ? 1 : size,
            (bold ? host::kBold : 0) | (italic ? host::kItalic : 0)};
}

std::u16string unicodeOf(const TextField& field, const TextFormatRecord& format, TextCells cells) {
    std::u16string codes = codesOf(cells);
    const int version = field.movieVersion();
    if (version >= kFirstWithUnicode || std::ranges::all_of(codes, [](char16_t code) { return code < 0x80; }))
        return codes;
    const bool shiftJis = format.styleFlags & TextFormatRecord::kShiftJis;
    return bytesToCodes(bytesToUtf8(codesToBytes(codes, version), version, shiftJis), kFirstWithUnicode);
}

int32_t letterSpacingOf(const TextField& field, const TextFormatRecord& format) {
    return field.movieVersion() > 7 ? scaleToDevice(field, format.letterSpacing) : 0;
}

constexpr int32_t kFirstReadable = 5;  // pixels

// What is too small to be read waits for being enlarged, and whole pixels are too coarse for it. A mere gap
// is meant to be so small.
double layoutWidth(const DeviceFont& font, std::u16string_view text) {
    constexpr int32_t kFiner = 16;
    if (font.size >= kFirstReadable || text.find_first_not_of(u' ') == text.npos) return font.measure(text);
    return double(DeviceFont{font.id, font.size * kFiner, font.style}.measure(text)) / kFiner;
}

}  // namespace

FontMetrics getDeviceFontMetrics(TextField& field, TextFormatRecord& format) {
    const int version = field.movieVersion();
    const DeviceFont::Metrics metrics =
        fontOf(field, format).metrics(fontNames(field, format), -format.size, version);
    return {double(metrics.ascent), double(metrics.descent), double(metrics.halfHeight)};
}

double measureDeviceText(TextField& field, TextFormatRecord& format, TextCells cells) {
    return layoutWidth(fontOf(field, format), unicodeOf(field, format, cells)) +
           double(letterSpacingOf(field, format)) * double(cells.size());
}

// The cells of older movies are bytes, and a letter may have two.
std::vector<host::PlacedLetter> reorderedDeviceLetters(TextField& field, TextFormatRecord& format,
                                                       TextCells cells) {
    if (field.movieVersion() < kFirstWithUnicode) return {};
    return fontOf(field, format).reorderedLetters(codesOf(cells), letterSpacingOf(field, format));
}

namespace {

// Whether it is read from the left, and its words look the same wherever they stand.
bool hasWords(std::u16string_view text) {
    constexpr char16_t kFirstJoined = 0x590, kLastJoined = 0x1DFF, kFirstLeftwardForm = 0xFB1D;
    return std::ranges::all_of(text, [](char16_t code) {
        return code < kFirstJoined || (code > kLastJoined && code < kFirstLeftwardForm &&
                                       code != kLeftwardMark && code != kRightwardMark);
    });
}

// With the blank behind it.
std::u16string_view wordFrom(std::u16string_view text, size_t begin) {
    return text.substr(begin, std::min(text.find(u' ', begin), text.size() - 1) + 1 - begin);
}

// Of text in one format, as it is laid out and as it is shown: `scale` times as large.
class TwoWidths {
  public:
    TwoWidths(TextField& field, TextFormatRecord& format, double scale)
        : laidOut_(fontOf(field, format)),
          shown_(laidOut_),
          spacing_(letterSpacingOf(field, format)),
          scale_(scale) {
        if (scale != 1) shown_.size = std::max(roundToInt(laidOut_.size * scale), 1);
    }

    const DeviceFont& font() const { return shown_; }
    int32_t spacing() const { return roundToInt(spacing_ * scale_); }
    double shown(std::u16string_view text) const {
        return shown_.measure(text) + double(spacing()) * double(text.size());
    }
    double wanted(std::u16string_view text) const {
        return (layoutWidth(laidOut_, text) + double(spacing_) * double(text.size())) * scale_;
    }
    double stretch(std::u16string_view word) const {
        const double width = shown(word), room = wanted(word);
        return width > 0 && room > 0 ? room / width : 1;
    }

  private:
    const DeviceFont laidOut_;
    DeviceFont shown_;
    const int32_t spacing_;
    const double scale_;
};

// The letters of `run` stand as if all of the run around it were drawn.
std::vector<host::PlacedGlyph> letterPlaces(TextField& field, const ShownRun& run, const TwoWidths& widths) {
    const std::u16string text = unicodeOf(field, run.format, run.whole),
                         before = unicodeOf(field, run.format, run.before());
    std::vector<host::PlacedGlyph> glyphs =
        widths.font().layOut(unicodeOf(field, run.format, run.cells), widths.spacing());
    const bool byWords = hasWords(text);
    double from = -widths.shown(before), to = -widths.wanted(before);
    auto glyph = glyphs.begin();
    for (size_t end = 0; end < text.size();) {
        const std::u16string_view word = byWords ? wordFrom(text, end) : text;
        const double stretch = widths.stretch(word);
        end += word.size();
        for (; glyph != glyphs.end() && size_t(glyph->at) + before.size() < end; ++glyph)
            glyph->x = float(to + (double(glyph->x) - from) * stretch);
        from += widths.shown(word);
        to += widths.wanted(word);
    }
    return glyphs;
}

}  // namespace

double shiftOfDeviceLetter(TextField& field, const ShownRun& run, int32_t offset, double scale) {
    const TwoWidths widths(field, run.format, scale);
    const std::u16string text = unicodeOf(field, run.format, run.whole);
    const size_t at = unicodeOf(field, run.format, run.whole.first(offset)).size();
    if (at == 0) return 0;  // half of a letter
    const bool byWords = hasWords(text);
    const size_t begin = byWords ? text.rfind(u' ', at - 1) + 1 : 0;
    const std::u16string_view word = byWords ? wordFrom(text, begin) : text,
                              before = word.substr(0, at - begin);
    return (widths.shown(before) * widths.stretch(word) - widths.wanted(before)) / scale;
}

void drawDeviceText(TextField& field, DevicePicture& picture, const ShownRun& run, const RunStart& start,
                    uint32_t color, const Rect* part) {
    constexpr uint32_t kOpaque = 0xFF000000;
    if (picture.area().isEmpty()) return;
    const SurfacePlace& place = start.place;
    const TwoWidths widths(field, run.format, place.scaleY);
    const DeviceFont& font = widths.font();
    const Point baseline = place(start.x, start.baseline);
    if (!place.isEnlarged() && font.size >= kFirstReadable) {
        const std::vector<host::PlacedGlyph> glyphs =
            font.layOut(unicodeOf(field, run.format, run.cells), letterSpacingOf(field, run.format));
        return picture.drawGlyphs(glyphs, float(font.size), color | kOpaque, baseline, part);
    }
    picture.drawGlyphs(letterPlaces(field, run, widths), float(font.size), color | kOpaque,
                       {place.scaleX / place.scaleY, 0, 0, 1, place.across(start.x), double(baseline.y)},
                       part);
}
