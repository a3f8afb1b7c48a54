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

// Whether it is read from the left, and its words look the same wherever they stand.
static bool standsBesideBlanks(char16_t code) {
    constexpr char16_t kFirstJoined = 0x590, kLastJoined = 0x1DFF, kFirstLeftwardForm = 0xFB1D;
    return code < kFirstJoined || (code > kLastJoined && code < kFirstLeftwardForm && code != kLeftwardMark &&
                                   code != kRightwardMark);
}

// Letters do not grow evenly: at another size a line would be wider or narrower than it is laid out. So each
// word is moved together or apart, with the blank behind it, to be as wide as there; `scale` times. The
// letters of `run` stand as if all of the run around it were drawn.
static std::vector<host::PlacedGlyph> letterPlaces(TextField& field, const ShownRun& run,
                                                   const DeviceFont& shown, double scale) {
    const DeviceFont laidOut = fontOf(field, run.format);
    const std::u16string text = unicodeOf(field, run.format, run.whole),
                         before = unicodeOf(field, run.format, run.before());
    const int32_t spacing = letterSpacingOf(field, run.format), shownSpacing = roundToInt(spacing * scale);
    const auto shownWidth = [&](std::u16string_view part) {
        return shown.measure(part) + double(shownSpacing) * double(part.size());
    };
    const auto wantedWidth = [&](std::u16string_view part) {
        return (layoutWidth(laidOut, part) + double(spacing) * double(part.size())) * scale;
    };
    std::vector<host::PlacedGlyph> glyphs =
        shown.layOut(unicodeOf(field, run.format, run.cells), shownSpacing);

    const bool byWords = std::ranges::all_of(text, standsBesideBlanks);
    double from = -shownWidth(before), to = -wantedWidth(before);
    auto glyph = glyphs.begin();
    for (size_t begin = 0, end; begin < text.size(); begin = end) {
        end = byWords ? std::min(text.find(u' ', begin), text.size() - 1) + 1 : text.size();
        const std::u16string_view word = std::u16string_view(text).substr(begin, end - begin);
        const double width = shownWidth(word), wanted = wantedWidth(word);
        const double stretch = width > 0 && wanted > 0 ? wanted / width : 1;
        for (; glyph != glyphs.end() && size_t(glyph->at) + before.size() < end; ++glyph)
            glyph->x = float(to + (double(glyph->x) - from) * stretch);
        from += width;
        to += wanted;
    }
    return glyphs;
}

static DeviceFont shownFont(TextField& field, const ShownRun& run, const SurfacePlace& place) {
    DeviceFont font = fontOf(field, run.format);
    if (place.isEnlarged()) font.size = std::max(roundToInt(font.size * place.scaleY), 1);
    return font;
}

double shiftOfDeviceText(TextField& field, const ShownRun& run, const SurfacePlace& place) {
    if (!place.isEnlarged()) return 0;
    const std::vector<host::PlacedGlyph> glyphs =
        letterPlaces(field, run, shownFont(field, run, place), place.scaleY);
    const bool hasFirst = !glyphs.empty() && glyphs[0].at == 0;  // it may be a blank
    return hasFirst ? glyphs[0].x * place.scaleX / place.scaleY : 0;
}

void drawDeviceText(TextField& field, DevicePicture& picture, const ShownRun& run, const RunStart& start,
                    uint32_t color, const Rect* part) {
    constexpr uint32_t kOpaque = 0xFF000000;
    if (picture.area().isEmpty()) return;
    const SurfacePlace& place = start.place;
    const DeviceFont font = shownFont(field, run, place);
    const Point baseline = place(start.x, start.baseline);
    if (!place.isEnlarged() && font.size >= kFirstReadable) {
        const std::vector<host::PlacedGlyph> glyphs =
            font.layOut(unicodeOf(field, run.format, run.cells), letterSpacingOf(field, run.format));
        return picture.drawGlyphs(glyphs, float(font.size), color | kOpaque, baseline, part);
    }
    picture.drawGlyphs(letterPlaces(field, run, font, place.scaleY), float(font.size), color | kOpaque,
                       {place.scaleX / place.scaleY, 0, 0, 1, place.across(start.x), double(baseline.y)},
                       part);
}
