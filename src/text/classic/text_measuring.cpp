/*
 * Finds which cells of a line can be measured together and how wide they are. endOfRun() sets the
 * limits of a run, ShownRun presents its cells as they appear on screen, and measureText() asks
 * the device or adds up glyph advances. Font metrics are stored in the format's record once they
 * are known.
 */
#include "text/classic/text_measuring.h"

#include "text/classic/drawing/device_text_renderer.h"
#include "text/classic/drawing/glyph_run.h"
#include "text/classic/lines/text_units.h"
#include "text/classic/text_bytes.h"
#include "text/classic/text_field.h"

const FontMetrics& ensureMetrics(TextField& field, TextFormatRecord& format) {
    if (format.metrics) return *format.metrics;
    if (!field.hasFlag(TextField::kUseOutlines))
        return format.metrics.emplace(getDeviceFontMetrics(field, format));
    // Metrics of a missing embedded font are not stored, so the next call looks for the font
    // again.
    static constexpr FontMetrics kNone;
    const std::optional<EmbeddedFont> font = findEmbeddedFont(field, format);
    return font ? format.metrics.emplace(font->metrics(format.height())) : kNone;  // it may still come
}

// A password gets one star for each cell, which keeps offsets valid, and ignores `mark`. Otherwise
// the mark takes the formats of the first cell and makes the run one cell longer than the range.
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
    // Must come after the replacements: before() subtracts pointers, so `cells` and `whole` have
    // to lie in the same array.
    whole = cells;
}

// Offsets count from the start of `whole`, even after an earlier cut. Of five cells, cut(1, 3)
// leaves the second and third, and the fourth becomes `following`.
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

// Whether a change of colour parts nothing before that cell. What is not parted is measured as a whole for
// each of its places, so in very long lines only letters that may join keep together. Others may then move a
// little in an enlarged window as their colour changes.
static bool isJoined(const TextLine& line, int32_t at) {
    // Up to this length one answer holds for the whole line and is remembered until invalidate().
    // Beyond it only the two cells around `at` are looked at, so `at` must be at least 1.
    constexpr int32_t kVeryLong = 1000;
    const auto joins = [](const TextCell& cell) { return mayJoin(cell.code); };
    if (line.cellCount() <= kVeryLong) {
        if (!line.hasJoined) line.hasJoined = std::ranges::any_of(line.cells, joins);
        return *line.hasJoined;
    }
    const TextCell &last = line.cells[at - 1], &cell = line.cells[at];
    return cell.format == last.format || (joins(last) && joins(cell));
}

static bool isSetWithFirst(const TextField& field, const TextLine& line, int32_t first, int32_t at) {
    const TextCell &begin = line.cells[first], &cell = line.cells[at];
    if (cell.format == begin.format) return true;
    if (!isSetByNeighbours(field)) return false;
    // Another format may go on in the run if it is set alike and the line's letters are joined.
    if (field.formats[cell.format].isSetLike(field.formats[begin.format]) && isJoined(line, at)) return true;
    const bool followsLetter = line.cells[at - 1].code != u' ';  // blanks may be pictures, whose font is tiny
    // A cell that takes no caret stays with the letter before it, even if its format differs.
    return followsLetter && !takesCaret(field, line.cells, at);
}

int32_t endOfRun(const TextField& field, const TextLine& line, int32_t from, int32_t to) {
    // Starting one further on gives each run at least one cell and lets the tests look at the cell
    // before `end`. Formats are compared with the first cell's, not the previous one's, as the run
    // is measured in that font.
    int32_t end = from + 1;
    if (isTab(field, line.cells[from])) return end;
    while (end < to && !isTab(field, line.cells[end]) && isSetWithFirst(field, line, from, end)) ++end;
    return end;
}
