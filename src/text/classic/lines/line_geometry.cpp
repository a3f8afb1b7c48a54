/*
 * Measures laid-out lines: their heights, the x of each character, the size of the whole text, and
 * the values that scripts ask for. Lengths are in layout units, which are twips for fields with
 * outlines and device pixels for others; scaleToDevice leads into them, toPixels out of them.
 * Across, getLineLayout finds where a line starts, runsOf measures its runs from there and
 * getCharX adds the alignment. Results are cached in the lines (metrics, runWidths) and in the
 * field (heights, widths, cachedReach), so a change to text, formats or area needs those caches
 * reset.
 */
#include "text/classic/lines/line_geometry.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "foundation/numbers.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "text/classic/drawing/device_text_renderer.h"
#include "text/classic/lines/scrolling.h"
#include "text/classic/lines/seen_letters.h"
#include "text/classic/text_field.h"
#include "text/classic/text_measuring.h"

namespace {

// In twips, as scaleToDevice expects: 36 pixels.
constexpr int32_t kBulletIndent = 720;

// Returns the x at which the text goes on. A stop must lie strictly beyond x, so text that already
// stands on one moves to the next. The stops are in pixels from the left margin.
double behindTab(TextField& field, const LineLayout& layout, const TextCell& tab, double x) {
    const std::vector<int32_t>& stops = layout.paragraphFormat.tabStops;
    for (int32_t stop : stops) {
        const int32_t at = field.textRect.xmin + layout.leftMarginWidth +
                           scaleToDevice(field, toLayoutUnits(double(stop) * kTwipsPerPixel));
        if (at > x) return at;
    }
    const double unit = 4 * ensureMetrics(field, field.formats[tab.format]).halfHeight;
    // Past the last of its own stops a tab has no width; the regular grid is for paragraphs
    // without any.
    if (!stops.empty() || unit <= 0) return x;
    const int32_t origin = field.textRect.xmin - scaleToDevice(field, TextField::kGutter);
    // With the origin at 0 and a unit of 40, x = 95 leads to 120, and so does x = 80, since a tab
    // on a grid line takes a full step.
    return origin + (std::floor((x - origin) / unit) + 1) * unit;
}

// The width of a tab depends on where it stands, so this takes and returns a position instead of a
// width.
double behindRun(TextField& field, const LineLayout& layout, const TextLine& line, int32_t from, int32_t to,
                 double x) {
    if (isTab(field, line.cells[from])) return behindTab(field, layout, line.cells[from], x);
    return x + measureText(field, {field, line, from, to});
}

const std::vector<TextRun>& runsOf(TextField& field, const LineLayout& layout, TextLine& line) {
    const int32_t inset = layout.startX - field.textRect.xmin;  // images come and go beside the line
    // The widths hold for one inset only, as a tab ends at a fixed place however far the line is
    // moved in.
    if (line.runWidths && line.measuredInset == inset) return *line.runWidths;
    line.measuredInset = inset;
    std::vector<TextRun>& runs = line.runWidths.emplace();
    double x = layout.startX;
    for (int32_t from = 0, to; from < line.shownCount(); from = to) {
        to = endOfRun(field, line, from, line.shownCount());
        const double width = behindRun(field, layout, line, from, to, x) - x;
        // With outlines each run is cut to whole units, so the next one starts on a whole twip.
        x += field.hasFlag(TextField::kUseOutlines) ? toLayoutUnits(width) : width;
        // Ends are stored relative to the start of the line, and getCharX adds the present start
        // again.
        runs.push_back({to, x - layout.startX});
    }
    return runs;
}

// With all of its last pixel: a label that is made as wide as its text then has room for it.
int32_t lineEndAt(const TextField& field, double x) {
    // A device line that ends at 41.2 thus gets 42.
    return toLayoutUnits(field.hasFlag(TextField::kUseOutlines) ? x : std::ceil(x));
}

struct TrailingBlanks {
    int32_t count = 0;
    double width = 0;
};

TrailingBlanks trailingBlanks(TextField& field, const TextLine& line) {
    TrailingBlanks blanks;
    // Goes backwards to the first cell that is no blank. A line of blanks alone is counted whole.
    for (int32_t i = line.shownCount() - 1; i >= 0; --i) {
        if (line.cells[i].code != u' ' && line.cells[i].code != u'\u00A0') break;
        ++blanks.count;
        blanks.width += measureText(field, {field, line, i, i + 1});
    }
    return blanks;
}

// What does not count at the end of a line when it is aligned. Its width includes the spacing behind the last
// letter of a justified one.
TrailingBlanks overhangOf(TextField& field, const LineLayout& layout, const TextLine& line) {
    const int32_t align = layout.paragraphFormat.align;
    // Nothing hangs over in a left-aligned line, nor before version 8, where trailing blanks count
    // in the alignment.
    if (align == ParagraphFormat::kLeft || field.movieVersion() < 8) return {};
    TrailingBlanks overhang = trailingBlanks(field, line);
    if (align == ParagraphFormat::kJustify && line.shownCount() > 0)
        overhang.width += scaleToDevice(field, field.formats[line.cells.back().format].letterSpacing);
    return overhang;
}

// How far the cell at `offset` is moved to the right in a line that would end at `end`, before its trailing
// blanks.
double alignmentShift(TextField& field, const LineLayout& layout, int32_t index, int32_t offset, double end,
                      int32_t blanksAtEnd) {
    const int32_t align = layout.paragraphFormat.align;
    const bool modern = field.movieVersion() >= 8;
    if (align == ParagraphFormat::kLeft) return 0;
    const TextLine& line = field.line(index);
    const int32_t space = std::max(field.textRect.xmax - layout.startX - layout.rightMarginWidth, 0);
    // Negative when the line is longer than its space; getCharX then keeps the shift at zero.
    const double room = space - std::trunc(end - layout.startX);
    if (align == ParagraphFormat::kCenter) return std::floor(room / 2);
    if (align == ParagraphFormat::kRight) return room - 1;

    if (!modern || line.cells.empty()) return 0;
    // The last line of a paragraph is not stretched. If it begins at the right, it is moved there
    // as a whole.
    if (line.endsWithBreak() || index == field.lineCount() - 1) return beginsAtRight(field, index) ? room : 0;
    auto blanksBefore = [&](int32_t to) {
        return std::ranges::count(line.range(0, to), u' ', &TextCell::code);
    };
    const int64_t gaps = blanksBefore(line.cellCount()) - blanksAtEnd;
    // Without a gap there is nothing to widen, and the division below would be by zero.
    if (gaps < 1) return 0;
    // The room is shared out by the blanks passed so far: with 30 units and 3 gaps, a cell behind
    // the second blank moves by 20. The minimum keeps blanks at the end from adding more than the
    // whole room.
    return std::trunc(room * std::min(blanksBefore(std::clamp(offset, 0, line.cellCount())), gaps) / gaps);
}

// How far letters stand out of their line.
struct Outreach {
    double above = 0, below = 0, beside = 0;
};

// Letters that carry signs above and below themselves, or whose neighbours do: from Hebrew to Mongolian and
// in some later blocks. Those of surrogates may be, too. So may any letter before signs that are combined
// with it.
bool isStacked(char16_t code) {
    return (code >= 0x300 && code < 0x370) || (code >= 0x20D0 && code < 0x2100) ||
           (code >= 0x590 && code < 0x1E00) || (code >= 0xA800 && code < 0xAC00) ||
           (code >= 0xD800 && code < 0xE000) || (code >= 0xFB1D && code < 0xFF00);
}

// In parts of the em, as the widest and tallest of many fonts have it.
Outreach outreachOf(const TextField& field, const TextLine& line, const LineMetrics& metrics) {
    constexpr double kAccentedCapital = 1.15;  // over the baseline, with two accents
    constexpr char16_t kFirstAccented = 0x80;
    constexpr double kTail = 0.15, kStack = 0.8;                              // beyond the line
    constexpr double kBesideLetter = 0.32, kBesideStack = 0.5, kSlant = 0.2;  // beyond the letter's width
    Outreach most;
    int32_t previous = -1;
    int highest = 0;  // level of the letters seen in that format
    for (const TextCell& cell : line.cells) {
        const bool stacked = isStacked(cell.code);
        const int level = stacked ? 2 : cell.code >= kFirstAccented;
        // A cell can add something only if its format differs from the previous one or its level
        // is higher than those seen: 0 for plain letters, 1 for accented ones, 2 for stacked ones.
        if (cell.format == previous && level <= highest) continue;
        highest = level;
        previous = cell.format;
        const TextFormatRecord& format = field.formats[cell.format];
        const double em = scaleToDevice(field, format.height());
        const double slant = format.styleFlags & TextFormatRecord::kItalic ? kSlant : 0;
        if (stacked) {
            most.above = std::max(most.above, kStack * em);
        } else if (level) {
            // This measure starts at the baseline, so the ascent comes off: an em of 20 and an
            // ascent of 18 leave 23 - 18 = 5. The one for stacks already starts at the edge of the
            // line.
            most.above = std::max(most.above, kAccentedCapital * em - metrics.ascent);
        }
        most.below = std::max(most.below, (stacked ? kStack : kTail) * em);
        most.beside = std::max(most.beside, ((stacked ? kBesideStack : kBesideLetter) + slant) * em);
    }
    return most;
}

}  // namespace

// --- Units

int32_t toLayoutUnits(double x) {
    // This leaves headroom in 32 bits: even multiplied by 20, the limit stays below the largest
    // int32_t.
    constexpr double kFarthest = 1 << 26;
    return truncToInt(std::clamp(x, -kFarthest, kFarthest));
}

int32_t unitsPerPixel(const TextField& field) {
    return field.hasFlag(TextField::kUseOutlines) ? kTwipsPerPixel : 1;
}

int32_t scaleToDevice(const TextField& field, int32_t twips) {
    if (twips == 0) return 0;  // as most margins and indents are
    if (field.hasFlag(TextField::kUseOutlines)) return toLayoutUnits(twips);
    // It goes by the field's own movie alone, whichever it lies inside.
    constexpr double kTwentieth = 0xCCD / 65536.0;
    // Version 8 rounds and older movies cut off: 39 twips become 2 pixels or 1. The older factor
    // is slightly above 1/20, so that 20 twips still give a full pixel after the cut.
    return toLayoutUnits(field.movieVersion() >= 8 ? std::nearbyint(0.05f * float(twips))
                                                   : kTwentieth * twips);
}

// The sign is lost, so callers that need it must put it back, as getLineMetrics does. Device
// lengths are rounded to whole twips on the way.
double toPixels(const TextField& field, double length) {
    const double twips = field.hasFlag(TextField::kUseOutlines)
                             ? length
                             : std::round(field.inverseDeviceMatrix.getA() * length);
    return std::abs(twips) / kTwipsPerPixel;
}

// --- Down

const LineMetrics& computeLineMetrics(TextField& field, int32_t index) {
    TextLine& line = field.line(index);
    // Computed once and then kept in the line. The largest ascent and the largest descent may come
    // from different formats.
    if (line.metrics) return *line.metrics;
    LineMetrics& metrics = line.metrics.emplace();
    auto include = [&](TextFormatRecord& format) {
        const FontMetrics& font = ensureMetrics(field, format);
        metrics.ascent = std::max(metrics.ascent, font.ascent);
        metrics.descent = std::max(metrics.descent, font.descent);
    };
    // An empty line gets its height from the default format.
    if (line.cells.empty()) include(field.defaultFormat);
    int32_t previous = -1;
    for (const TextCell& cell : line.cells) {
        if (cell.format != previous) include(field.formats[cell.format]);
        previous = cell.format;
    }
    metrics.leading = scaleToDevice(field, field.paragraphFormatOfLine(index).leading);
    metrics.height = metrics.ascent + metrics.descent + metrics.leading;
    // Strongly negative leading could turn the height around: 10 + 3 - 15 gives -2, which becomes
    // 0.
    if (field.movieVersion() >= 8) metrics.height = std::max(metrics.height, 0.0);
    return metrics;
}

static double sumOfHeights(TextField& field, int32_t count) {
    double height = 0;
    for (int32_t i = 0; i < std::min(count, field.lineCount()); ++i)
        height += computeLineMetrics(field, i).height;
    return height;
}

// Rounded once, after the sum, so fractions do not pile up: three lines of 12.4 give 37, not 36.
int32_t heightOfLines(TextField& field, int32_t count) {
    return toLayoutUnits(std::round(sumOfHeights(field, count)));
}

// Scripts know the height of a text in whole pixels, and make fields as high: less than one may be missing.
bool isInView(const TextField& field, double bottom) {
    // With a height of 100 device pixels, a bottom at 100.9 is still in view and one at 101 is
    // not.
    return bottom - field.textRect.height() < unitsPerPixel(field);
}

// The sums are made in 64 bits and then limited, as an area near the ends of the int32_t range
// would overflow.
Rect LetterReach::around(const Rect& area) const {
    return {saturateToInt32(int64_t{area.xmin} - beside), saturateToInt32(int64_t{area.xmax} + beside),
            saturateToInt32(int64_t{area.ymin} - above), saturateToInt32(int64_t{area.ymax} + below)};
}

// How far the drawn letters may reach beyond the text area on its sides, at least by the gutter.
// It walks down from the first scrolled line to the last one in view.
LetterReach reachOfLetters(TextField& field) {
    // The scroll position is the only key, so other changes that affect the result must reset this
    // cache.
    if (field.cachedReach.scroll == field.scroll) return field.cachedReach.reach;
    const int32_t gutter = scaleToDevice(field, TextField::kGutter);
    LetterReach reach{gutter, gutter, gutter};
    double top = 0;
    for (int32_t index = field.scroll; index < field.lineCount(); ++index) {
        const LineMetrics& metrics = computeLineMetrics(field, index);
        const double bottom = top + metrics.ascent + metrics.descent;
        // A field that is as high as its only line is lower than the letters where the leading is negative.
        const bool isFirst = index == field.scroll;
        const bool fits = isInView(field, isFirst ? std::min(bottom, metrics.height) : bottom);
        // The first line is examined even if it does not fit.
        if (!fits && !isFirst) break;
        const Outreach letters = outreachOf(field, field.line(index), metrics);
        const auto include = [](int32_t& side, double length) {
            side = std::max(side, toLayoutUnits(std::ceil(length)));
        };
        // A lower line reaches out above only by what exceeds its distance from the top: letters
        // 12 above a line that starts at 10 give 2.
        include(reach.above, letters.above - top);
        include(reach.beside, letters.beside);
        if (!fits) {
            // A first line that is cut off at the bottom must not show anything below the area.
            reach.below = 0;
        } else {
            include(reach.below, bottom + letters.below - field.textRect.height());
        }
        top += metrics.height;
    }
    field.cachedReach = {field.scroll, reach};
    return reach;
}

// An empty last line does not count unless the field is editable, where the caret may stand in it.
int32_t countedLines(const TextField& field) {
    const int32_t count = field.lineCount();
    return count > 0 && !field.isEditable() && field.line(count - 1).cells.empty() ? count - 1 : count;
}

int32_t getTextHeight(TextField& field) {
    const int32_t count = countedLines(field);
    if (count == 0) return 0;
    const bool uniform = field.formats.size() == 1 && field.paragraphFormats.size() == 1 &&
                         computeLineMetrics(field, 0).height != 0;
    const LineMetrics& last = computeLineMetrics(field, uniform ? 0 : count - 1);
    const auto add = [&](double above, int32_t line) {
        return above + computeLineMetrics(field, line).height;
    };
    double height = uniform ? count * last.height : field.heights.upTo(count, add);
    // The leading behind the last line is no part of the text: three lines of 12 with a leading of
    // 2 give 34.
    if (field.movieVersion() >= 8 && count >= 2) height -= last.leading;
    // The result is in twips for both kinds of field: 34 device pixels give 680, and lengths that
    // are twips already stay as they are.
    return toLayoutUnits(std::round(height * kTwipsPerPixel / unitsPerPixel(field)));
}

// --- Across

LineLayout getLineLayout(const TextField& field, int32_t line) {
    const ParagraphFormat& paragraph = field.paragraphFormatOfLine(line);
    int32_t left = paragraph.leftMargin, right = paragraph.rightMargin;
    // There may be fewer image margins than lines; the lines beyond them have none.
    if (field.images && size_t(line) < field.imageMargins.size()) {
        const TextField::ImageMargins& taken = field.imageMargins[line];
        // The wider margin wins, they are not added: 100 of the paragraph and 300 of an image give
        // 300. Zero means no image, and the test then lets a negative paragraph margin stand.
        if (taken.left) left = std::max(left, taken.left);
        if (taken.right) right = std::max(right, taken.right);
    }
    int32_t indent = scaleToDevice(field, paragraph.blockIndent);
    // The block indent moves all lines of a paragraph, this one just the first.
    if (field.startsParagraph(line)) indent += scaleToDevice(field, paragraph.indent);
    left = scaleToDevice(field, left);
    right = scaleToDevice(field, right);
    if (paragraph.bullet)
        (hasBulletAtRight(field, line) ? right : indent) += scaleToDevice(field, kBulletIndent);
    // From version 8 on a hanging indent cannot pull the line out of the text area at the left.
    const int32_t inset = field.movieVersion() >= 8 ? std::max(left + indent, 0) : left + indent;
    return {paragraph, indent, left, right, std::min(field.textRect.xmin + inset, field.textRect.xmax)};
}

// Gives the x of the left edge of the cell at `offset`, alignment included; the line's cell count
// gives its right end. `lineEnd` receives the end of the whole line, without overhanging blanks.
double getCharX(TextField& field, int32_t index, int32_t offset, int32_t* lineEnd) {
    const LineLayout layout = getLineLayout(field, index);
    TextLine& line = field.line(index);
    const std::vector<TextRun>& runs = runsOf(field, layout, line);
    // Finds the run that contains the offset, so that only its first part needs measuring. With
    // runs ending at 3 and 8, offset 5 takes the end of the first and measures cells 3 to 5, while
    // offset 3 or 8 needs no measuring.
    const auto run = std::ranges::upper_bound(runs, offset, {}, &TextRun::endOffset);
    const TextRun before = run == runs.begin() ? TextRun{0, 0} : run[-1];
    const TrailingBlanks overhang = overhangOf(field, layout, line);
    const double end = layout.startX + (runs.empty() ? 0 : runs.back().endX) - overhang.width;
    double x = layout.startX + before.endX;
    if (run != runs.end() && offset > before.endOffset)
        x += measureText(field, {field, line, before.endOffset, offset});
    // A line too long for its space begins at its usual start instead of moving out at the left.
    const double shift = std::max(alignmentShift(field, layout, index, offset, end, overhang.count), 0.0);
    if (lineEnd) *lineEnd = lineEndAt(field, end + shift);
    return x + shift;
}

// Measures afresh, without the cached runs and without alignment, and returns the x behind the
// last cell. Unlike runsOf it keeps the fractions between runs.
double measureLine(TextField& field, int32_t index, int32_t from, int32_t to, std::optional<double> start) {
    const LineLayout layout = getLineLayout(field, index);
    const TextLine& line = field.line(index);
    to = std::min(to, line.shownCount());
    double x = start.value_or(layout.startX);
    for (int32_t end; from < to; from = end) {
        end = endOfRun(field, line, from, to);
        x = behindRun(field, layout, line, from, end, x);
    }
    return x;
}

double measureCells(TextField& field, int32_t line, int32_t from, int32_t to) {
    // The cells are measured as if the first of them stood at the start of the line, which matters
    // for tabs.
    return measureLine(field, line, from, to) - getLineLayout(field, line).startX;
}

// In older movies the space before a line counts, too.
static double widthOfLine(TextField& field, int32_t index) {
    const bool withSpace = field.movieVersion() < 7;
    // Alignment needs the right edge of the area, which here is still to be derived from this very
    // width; so the runs are added up without it.
    if (field.autoSize != TextField::kFixedSize && !field.hasFlag(TextField::kWordWrap)) {
        // Without what comes of the field's own size: that will follow.
        const LineLayout layout = getLineLayout(field, index);
        const std::vector<TextRun>& runs = runsOf(field, layout, field.line(index));
        const double width =
            (runs.empty() ? 0 : runs.back().endX) - overhangOf(field, layout, field.line(index)).width;
        if (!withSpace) return width;
        // A bullet at the right takes its space from the right margin, which startX does not
        // contain.
        const int32_t forBullet = hasBulletAtRight(field, index) ? scaleToDevice(field, kBulletIndent) : 0;
        return width + layout.startX - field.textRect.xmin + forBullet;
    }
    int32_t end;
    // Here the area is fixed, so the aligned start and end can be used.
    const double start = getCharX(field, index, 0, &end);
    return end - (withSpace ? field.textRect.xmin : start);
}

int32_t getTextWidth(TextField& field) {
    return field.widths.upTo(field.lineCount(), [&](int32_t widest, int32_t line) {
        // Each line is rounded before the comparison, so the result has room for the last pixel of
        // the widest.
        return std::max(widest, lineEndAt(field, widthOfLine(field, line)));
    });
}

// --- For scripts

// They take `hscroll` off by themselves, which moves lines that begin at the right another way.
static int32_t scrolledBesides(TextField& field, int32_t line) {
    return scrolledBy(field, line) - field.hscroll;
}

std::optional<PixelLineMetrics> getLineMetrics(TextField& field, int32_t line) {
    if (line < 0 || line >= field.lineCount()) return {};
    const LineMetrics& metrics = computeLineMetrics(field, line);
    int32_t end;
    const int32_t start = toLayoutUnits(getCharX(field, line, 0, &end));
    const int32_t x = start - scrolledBesides(field, line);
    // Below version 10 scripts see negative leading as positive: -2 pixels are reported as 2.
    const bool negative = metrics.leading < 0 && field.movieVersion() >= 10;
    return PixelLineMetrics{
        toPixels(field, x) * (x < 0 ? -1 : 1), toPixels(field, end - start),
        toPixels(field, metrics.ascent),       toPixels(field, metrics.descent),
        toPixels(field, metrics.height),       toPixels(field, metrics.leading) * (negative ? -1 : 1)};
}

// Gives no box for an index outside the text, a line out of view or a character without width.
std::optional<Rect> getCharBoundaries(TextField& field, int32_t index) {
    if (!field.cellAt(index)) return {};
    const auto [line, offset] = field.findLineOfChar(index);
    if (line < field.scroll || line > field.scroll + getVisibleLineCount(field)) return {};
    const LineMetrics& metrics = computeLineMetrics(field, line);
    // Counted from the first line of the text, not from the scrolled one.
    const int32_t top = field.textRect.ymin + heightOfLines(field, line);
    // A letter that reordering has moved takes its place from there; the others lie between two
    // neighbouring character positions.
    const std::optional<SeenPart> letter = reorderedLetter(field, line, offset);
    Rect box{toLayoutUnits(letter ? letter->left : getCharX(field, line, offset)),
             toLayoutUnits(letter ? letter->right : getCharX(field, line, offset + 1)), top,
             toLayoutUnits(std::round(top + metrics.ascent + metrics.descent))};
    if (box.xmin == box.xmax) return {};
    box.offset(-scrolledBesides(field, line), 0);
    if (!field.hasFlag(TextField::kUseOutlines)) field.inverseDeviceMatrix.transformRect(box, &box);
    // The gutter is in twips, so it is added after the box has been turned into twips.
    if (field.movieVersion() >= 9 && field.movie() && field.displayObject->character->tagCode)
        box.offset(TextField::kGutter, TextField::kGutter);
    return box;
}
