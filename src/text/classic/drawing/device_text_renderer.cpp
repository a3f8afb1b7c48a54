#include "text/classic/drawing/device_text_renderer.h"

#include <algorithm>

#include "fonts/device_font.h"
#include "foundation/numbers.h"
#include "text/classic/drawing/device_picture.h"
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

int32_t toPixelsAt(const TextField& field, int32_t twips, FieldScale scale) {
    return scale == FieldScale::kUnscaled ? unscaledPixels(field, twips) : scaleToDevice(field, twips, true);
}

DeviceFont fontOf(const TextField& field, TextFormatRecord& format, FieldScale scale = FieldScale::kPresent) {
    const int version = field.movieVersion();
    if (format.platformFont == TextFormatRecord::kNoPlatformFont) {
        format.platformFont =
            static_cast<int32_t>(chooseDeviceFont({fontNames(field, format), version, fontLanguageCode(field),
                                                   bool(format.styleFlags & TextFormatRecord::kShiftJis)}));
    }
    const int32_t size = toPixelsAt(field, format.size < 0 ? -format.size : format.size / 10, scale);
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

int32_t letterSpacingOf(const TextField& field, const TextFormatRecord& format,
                        FieldScale scale = FieldScale::kPresent) {
    return field.movieVersion() > 7 ? toPixelsAt(field, format.letterSpacing, scale) : 0;
}

}  // namespace

FontMetrics getDeviceFontMetrics(TextField& field, TextFormatRecord& format) {
    const int version = field.movieVersion();
    const DeviceFont::Metrics metrics =
        fontOf(field, format, FieldScale::kUnscaled).metrics(fontNames(field, format), -format.size, version);
    const double pixel = unscaledPixel(field);
    return {pixel * metrics.ascent, pixel * metrics.descent, pixel * metrics.halfHeight};
}

int32_t measureDeviceText(TextField& field, TextFormatRecord& format, TextCells cells, FieldScale scale) {
    return saturateToInt32(fontOf(field, format, scale).measure(unicodeOf(field, format, cells)) +
                           letterSpacingOf(field, format, scale) * static_cast<int64_t>(cells.size()));
}

// The cells of older movies are bytes, and a letter may have two.
std::vector<host::PlacedLetter> reorderedDeviceLetters(TextField& field, TextFormatRecord& format,
                                                       TextCells cells) {
    if (field.movieVersion() < kFirstWithUnicode) return {};
    return fontOf(field, format).reorderedLetters(codesOf(cells), letterSpacingOf(field, format));
}

void drawDeviceText(TextField& field, DevicePicture& picture, const ShownRun& run, Point baseline,
                    uint32_t color, const Rect* part) {
    constexpr uint32_t kOpaque = 0xFF000000;
    if (picture.area().isEmpty()) return;
    const DeviceFont font = fontOf(field, run.format);
    std::vector<host::PlacedGlyph> glyphs =
        font.layOut(unicodeOf(field, run.format, run.cells), letterSpacingOf(field, run.format));
    if (run.narrowing < 1)
        for (host::PlacedGlyph& glyph : glyphs) glyph.x *= float(run.narrowing);
    picture.drawGlyphs(glyphs, float(font.size), color | kOpaque, baseline, part);
}
