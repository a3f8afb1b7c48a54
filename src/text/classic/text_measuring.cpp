#include "text/classic/text_measuring.h"

#include "text/classic/drawing/device_text_renderer.h"
#include "text/classic/drawing/glyph_run.h"
#include "text/classic/text_field.h"

const FontMetrics& ensureMetrics(TextField& field, TextFormatRecord& format) {
    if (format.metrics) return *format.metrics;
    if (!field.hasFlag(TextField::kUseOutlines))
        return format.metrics.emplace(getDeviceFontMetrics(field, format));
    const std::optional<EmbeddedFont> font = findEmbeddedFont(field, format);
    return format.metrics.emplace(font ? font->metrics(format.height()) : FontMetrics());
}

ShownRun::ShownRun(TextField& field, const TextLine& line, int32_t from, int32_t to)
    : format(field.formats[line.cells[from].format]), cells(line.range(from, to)) {
    if (field.hasFlag(TextField::kPassword)) {
        stars_.assign(cells.size(), {u'*', cells[0].format, cells[0].paragraphFormat});
        cells = stars_;
    }
    if (to < line.cellCount()) following = stars_.empty() ? line.cells[to].code : u'*';
}

double measureText(TextField& field, const ShownRun& run) {
    if (!field.hasFlag(TextField::kUseOutlines)) return measureDeviceText(field, run.format, run.cells);
    double width = 0;
    for (GlyphRun glyphs(field, run.format, run.cells, run.following); glyphs.next();)
        width += glyphs.advance;
    return width;
}

bool isTab(const TextField& field, const TextCell& cell) {
    return cell.code == u'\t' && !field.hasFlag(TextField::kPassword);
}

int32_t endOfRun(const TextField& field, const TextLine& line, int32_t from, int32_t to) {
    const TextCell& first = line.cells[from];
    int32_t end = from + 1;
    if (isTab(field, first)) return end;
    while (end < to && line.cells[end].format == first.format && !isTab(field, line.cells[end])) ++end;
    return end;
}
