#include "text/classic/text_measuring.h"

#include "fonts/unicode/unicode.h"
#include "text/classic/drawing/device_text_renderer.h"
#include "text/classic/drawing/glyph_run.h"
#include "text/classic/text_bytes.h"
#include "text/classic/text_field.h"

const FontMetrics& ensureMetrics(TextField& field, TextFormatRecord& format) {
    if (format.metrics) return *format.metrics;
    if (!field.hasFlag(TextField::kUseOutlines))
        return format.metrics.emplace(getDeviceFontMetrics(field, format));
    static constexpr FontMetrics kNone;
    const std::optional<EmbeddedFont> font = findEmbeddedFont(field, format);
    return font ? format.metrics.emplace(font->metrics(format.height())) : kNone;  // it may still come
}

ShownRun::ShownRun(TextField& field, const TextLine& line, int32_t from, int32_t to,
                   std::optional<char16_t> mark)
    : format(field.formats[line.cells[from].format]), cells(line.range(from, to)) {
    const bool isSecret = field.hasFlag(TextField::kPassword);
    if (to < line.cellCount()) {
        following = isSecret ? u'*' : line.cells[to].code;
        followingFormat = line.cells[to].format;
    }
    if (isSecret) {
        replaced_.assign(cells.begin(), cells.end());
        for (TextCell& cell : replaced_) cell.code = u'*';
        cells = replaced_;
    } else if (mark) {
        replaced_.push_back({*mark, cells[0].format, cells[0].paragraphFormat});
        replaced_.insert(replaced_.end(), cells.begin(), cells.end());
        cells = replaced_;
    }
    whole = cells;
}

void ShownRun::cut(int32_t from, int32_t to) {
    if (size_t(to) < whole.size()) {
        following = whole[to].code;
        followingFormat = whole[to].format;
    }
    cells = whole.subspan(from, to - from);
}

double measureText(TextField& field, const ShownRun& run) {
    if (!field.hasFlag(TextField::kUseOutlines)) return measureDeviceText(field, run.format, run.cells);
    double width = 0;
    for (GlyphRun glyphs(field, run.format, run.cells, run.following); glyphs.next();)
        width += glyphs.advance;
    return width;
}

bool isSetByNeighbours(const TextField& field) {
    return !(field.flags & (TextField::kUseOutlines | TextField::kPassword)) &&
           field.movieVersion() >= kFirstWithUnicode;
}

bool isTab(const TextField& field, const TextCell& cell) {
    return cell.code == u'\t' && !field.hasFlag(TextField::kPassword);
}

// The letters of most scripts from Arabic to Mongolian do so with their neighbours.
static bool mayJoin(const TextCell& cell) {
    return cell.code >= 0x600 && cell.code < 0x1E00;
}

int32_t endOfRun(const TextField& field, const TextLine& line, int32_t from, int32_t to) {
    int32_t end = from + 1;
    if (isTab(field, line.cells[from])) return end;
    uint16_t format = line.cells[from].format;  // of the last letter
    for (; end < to && !isTab(field, line.cells[end]); ++end) {
        const TextCell &last = line.cells[end - 1], &next = line.cells[end];
        if (next.format == format) continue;
        if (!isSetByNeighbours(field)) break;
        const bool isLetter = last.code != u' ';  // blanks may be pictures, whose font is tiny
        if (isLetter && fonts::Unicode::isMark(next.code)) continue;
        if (!mayJoin(last) || !mayJoin(next) || !field.formats[format].isSetLike(field.formats[next.format]))
            break;
        format = next.format;
    }
    return end;
}
