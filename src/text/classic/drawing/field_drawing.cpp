/*
 * Puts the picture of a text field together, from the box up to the caret, and hands the pieces to
 * a painter for outlines or for device fonts. drawTextField brings the layout up to date before
 * anything is measured, then LineDrawing walks down from the scroll position and cuts the lines
 * into pieces. Its helpers read the current line from members, so they are right only while
 * drawVisibleLines runs. For a frame around the selection, the same walk goes through GroundFinder
 * first, which collects areas instead of drawing.
 */
#include "text/classic/drawing/field_drawing.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "display/display_list.h"
#include "player/core/input.h"
#include "player/core/player.h"
#include "text/classic/drawing/field_painter.h"
#include "text/classic/drawing/letter_shift.h"
#include "text/classic/editing/selection.h"
#include "text/classic/lines/auto_size.h"
#include "text/classic/lines/line_geometry.h"
#include "text/classic/lines/scrolling.h"
#include "text/classic/lines/seen_letters.h"
#include "text/classic/lines/text_units.h"
#include "text/classic/text_field.h"
#include "text/classic/text_measuring.h"

namespace {

constexpr uint32_t kBlack = 0xFF000000, kGrey = 0xFF555555, kWhite = 0xFFFFFFFF;
constexpr int32_t kBulletDistance = 360;  // twips before the text

double brightnessOf(uint32_t color) {  // up to 255
    return 0.299 * (color >> 16 & 0xFF) + 0.587 * (color >> 8 & 0xFF) + 0.114 * (color & 0xFF);
}

struct SelectionColors {
    uint32_t ground = kBlack, letters = kWhite;
};

// They change places where the ground would look like what lies below it. Without a background of the field's
// own that can be anything but white where most of the letters are.
SelectionColors selectionColors(const TextField& field, bool focused, TextRange selected) {
    // With focus the ground is black, so a background of brightness below 40 swaps the colours.
    // Without focus the grey ground has 85, and backgrounds between 45 and 125 swap them.
    constexpr double kAlike = 40, kNearlyWhite = 240;
    const SelectionColors usual{focused ? kBlack : kGrey, kWhite};
    const SelectionColors swapped{usual.letters, usual.ground};
    if (field.hasFlag(TextField::kBackground)) {
        const double distance = brightnessOf(field.backgroundColor) - brightnessOf(usual.ground);
        return std::abs(distance) < kAlike ? swapped : usual;
    }
    constexpr int32_t kEnough = 1000;  // all of a long text would be read for each picture
    const std::vector<TextCell> letters =
        field.copyCells(selected.begin, std::min(selected.end, selected.begin + kEnough));
    const auto isWhite = [&field](const TextCell& letter) {
        return brightnessOf(field.formats[letter.format].color) >= kNearlyWhite;
    };
    const int64_t white = std::ranges::count_if(letters, isWhite);
    // Half of the letters are enough: 5 white ones of 10 swap the colours. An empty range would
    // pass the second test with 0 of 0, hence the first.
    return white > 0 && 2 * white >= std::ssize(letters) ? swapped : usual;
}

// The lines of a field, one after the other, through a painter.
class LineDrawing {
  public:
    LineDrawing(TextField& field, FieldPainter& painter)
        : field_(field), painter_(painter), focused_(field.player.input.focus.object == field.displayObject) {
        // Leaving here keeps the caret's line at -1, which no drawn line has as its index, so
        // drawCaret is not called.
        if (field.player.displayList.printTarget) return;  // neither shows on paper
        selection_ = {std::min(field.selectionStart, field.selectionEnd),
                      std::max(field.selectionStart, field.selectionEnd)};
        const bool caretShown = focused_ && field.caretOn && !field.hasFlag(TextField::kNoSelect);
        if (!caretShown || selection_.begin != selection_.end) return;
        // Nothing is selected here, so both ends are the caret's position. Overwriting moves the
        // begin back by a character, which is then drawn like selected text instead of a caret.
        if (field.overwriteMode) {
            selection_.begin = previousCharacter(field, selection_.end);
        } else if (field.isEditable()) {
            caret_ = caretPosition(field);
        }
    }

    bool hasSelection() const { return selection_.begin != selection_.end; }
    SelectionColors colors() const { return selectionColors(field_, focused_, selection_); }

    void drawVisibleLines() {
        colors_ = colors();
        // The offset in the field of the line's first cell. It goes on even past lines that are
        // not drawn, since tests against the selection add it to offsets within the line.
        start_ = field_.lineStart(field_.scroll);
        double above = 0;
        for (index_ = field_.scroll; index_ < field_.lineCount(); ++index_) {
            const LineMetrics& metrics = computeLineMetrics(field_, index_);
            const double baseline = above + metrics.ascent;
            // The first line is let through even if it is too tall for the view, or nothing would
            // show.
            if (!isInView(field_, baseline + metrics.descent) && index_ > field_.scroll) break;
            top_ = fromTop(above);
            baseline_ = fromTop(baseline);
            bottom_ = fromTop(baseline + metrics.descent);
            above += metrics.height;
            next_ = fromTop(above);
            if (painter_.shows(top_, bottom_)) drawLine();
            start_ += line().cellCount();
        }
    }

  private:
    const TextLine& line() const { return field_.line(index_); }
    TextFormatRecord& formatAt(int32_t offset) const { return field_.formats[line().cells[offset].format]; }
    int32_t fromTop(double distance) const {
        return toLayoutUnits(std::round(field_.textRect.ymin + distance));
    }

    // Only lines that do not wrap are sure to be cut off. A glyph may reach a little beyond its place.
    bool isBeyondView(double x) const {
        return !field_.hasFlag(TextField::kWordWrap) &&
               x - scrolled_ > field_.textRect.xmax + (baseline_ - top_);
    }
    bool isBeforeView(double x) const {
        return !field_.hasFlag(TextField::kWordWrap) &&
               x - scrolled_ < field_.textRect.xmin - (baseline_ - top_);
    }

    void drawLine() {
        scrolled_ = scrolledBy(field_, index_);
        if (const std::vector<SeenPart> runs = reorderedRuns(field_, index_); !runs.empty()) {
            for (const SeenPart& run : runs) {
                if (isBeyondView(run.left)) break;
                drawRun(run, run.begin, run.end);
            }
            if (hasBullet()) drawBullet(endOfRunFrom(0));
        } else {
            drawInTextOrder();
        }
        if (index_ == caret_.line) drawCaret();
    }

    // A piece ends with its run, where endOfRun says, or at an edge of the selection, whichever
    // comes first. With a run of 0 to 10 and 3 to 6 selected, the pieces are 0 to 3, 3 to 6 and 6
    // to 10, all cut from the same run.
    void drawInTextOrder() {
        const int32_t count = line().shownCount();
        SeenPart part{0, 0, 0, count > 0 ? getCharX(field_, index_, 0) : 0, false};
        int32_t runBegin = 0, runEnd = 0;
        // The first piece is taken even if it starts beyond the view, because the bullet is drawn
        // along with it.
        while (part.end < count && (part.end == 0 || !isBeyondView(part.right))) {
            part.begin = part.end;
            part.left = part.right;
            if (part.begin == runEnd) {
                runBegin = runEnd;
                runEnd = endOfRunFrom(runBegin);
            }
            part.end = selectionEdgeWithin(part.begin, endOfRun(field_, line(), part.begin, runEnd));
            part.right = getCharX(field_, index_, part.end);
            drawRun(part, runBegin, runEnd);
            if (part.begin == 0 && hasBullet()) drawBullet(part.end);
        }
    }

    bool hasBullet() const {
        return field_.paragraphFormatOfLine(index_).bullet && field_.startsParagraph(index_);
    }
    int32_t endOfRunFrom(int32_t from) const { return endOfShownRun(field_, index_, from); }

    // `to`: there is none. Scripts may select half of a letter, which is not drawn by itself.
    int32_t selectionEdgeWithin(int32_t from, int32_t to) const {
        if (!hasSelection()) return to;
        // An edge that is taken narrows the piece for the next test. In a line that starts at 20,
        // a selection of 25 to 28 has the edges 5 and 8: from 0 the piece ends at 5, from 5 at 8.
        for (int32_t edge : {selection_.begin - start_, selection_.end - start_}) {
            if (edge <= from || edge >= to) continue;
            if (!isSetByNeighbours(field_) || takesCaret(field_, line().cells, edge)) to = edge;
        }
        return to;
    }
    bool isSelected(const SeenPart& part) const {
        return start_ + part.begin >= selection_.begin && start_ + part.end <= selection_.end;
    }
    bool isPartlySelected(const SeenPart& part) const {
        // Ranges that merely touch do not overlap: with 3 to 6 selected, a part of 6 to 9 gives 6
        // < 6, which is false.
        return std::max(start_ + part.begin, selection_.begin) < std::min(start_ + part.end, selection_.end);
    }

    using Area = FieldPainter::Area;

    // Behind selected text; what could be seen of it.
    std::optional<Area> drawGround(double left, double right) {
        // A selection that ends with the line's last cell stops at bottom_. One cell more, and the
        // ground reaches down to the next line, leaving no stripe between them.
        const bool goesOn = selection_.end > start_ + line().cellCount();
        const Rect& text = field_.textRect;
        const Rect whole{toLayoutUnits(left), toLayoutUnits(std::ceil(right)), top_,
                         goesOn ? next_ : bottom_};
        if (!whole.intersects(text)) return {};
        const Area ground{std::max<double>(left, text.xmin), std::min<double>(right, text.xmax),
                          std::max(whole.ymin, text.ymin), std::min(whole.ymax, text.ymax)};
        painter_.fillArea(ground, colors_.ground);
        return ground;
    }

    // Letters that are as large as they are laid out stand on whole units.
    double onPage(double x) const {
        return painter_.letterSize() == LetterSize::kAsLaidOut ? toLayoutUnits(x) : x;
    }
    double seenX(const ShownRun& run, double x, size_t offset) const {
        return onPage(x) + letterShift(field_, run, int32_t(offset), painter_.letterSize());
    }

    // Of the run between those offsets.
    void drawRun(const SeenPart& part, int32_t runBegin, int32_t runEnd) {
        if (isBeforeView(part.right)) return;
        ShownRun run(field_, line(), runBegin, runEnd,
                     part.runsLeft ? std::optional(kLeftwardMark) : std::nullopt);
        // The run is built whole and cut afterwards, because letterShift adds up the shifts from
        // the run's first cell, which may lie in front of this piece.
        if (part.begin != runBegin || part.end != runEnd) run.cut(part.begin - runBegin, part.end - runBegin);
        const double x = part.left - scrolled_;
        const size_t begin = run.before().size();
        const double left = seenX(run, x, begin),
                     right = seenX(run, part.right - scrolled_, begin + run.cells.size());
        const bool selected = isSelected(part);
        if (selected) drawGround(left, right);
        const std::optional<uint32_t> color = selected ? std::optional(colors_.letters) : std::nullopt;
        if (!isTab(field_, line().cells[part.begin])) painter_.drawText(run, x, baseline_, color);
        const double end = right - (selected ? 1 : 0);
        // A single line will do under a piece of one format. Otherwise letters are measured one by
        // one, but only if some are underlined.
        if (run.isOfOneFormat()) {
            drawUnderline(formatAt(part.begin), left, end, color);
        } else if (std::ranges::any_of(run.cells, [this](auto& cell) { return isUnderlined(cell); })) {
            drawUnderlines(lettersOf(field_, index_, part, painter_.letterSize()), left, end, color);
        }
        // drawInTextOrder cuts its pieces at the selection, so this is for reordered runs and for
        // edges where no caret can stand.
        if (!selected && isPartlySelected(part)) drawSelectedLetters(run, part);
    }

    bool isUnderlined(const TextCell& cell) const {
        return field_.formats[cell.format].styleFlags & TextFormatRecord::kUnderline;
    }

    // With both ends, so that of selected letters stops short of where their ground does.
    void drawUnderline(const TextFormatRecord& format, double left, double right,
                       std::optional<uint32_t> color) {
        if (!(format.styleFlags & TextFormatRecord::kUnderline)) return;
        // Halfway from the baseline to the bottom: 200 and 240 give 220.
        const int32_t y = baseline_ + (bottom_ - baseline_) / 2;
        right = std::min<double>(right, field_.textRect.xmax);
        if (left <= right) painter_.drawLine({left, right, y, y}, color.value_or(format.color));
    }
    void drawUnderlines(std::span<const SeenPart> letters, double left, double right,
                        std::optional<uint32_t> color) {
        // The search stops at a letter's last cell without testing it. drawUnderline tests the
        // flag again, so a letter without any underlined cell gets no line.
        for (const SeenPart& letter : letters) {
            int32_t at = letter.begin;  // marks may have a line that their letter has not
            while (at < letter.end - 1 && !isUnderlined(line().cells[at])) ++at;
            // For a letter outside the limits the left end comes to lie beyond the right one, and
            // drawUnderline drops such a line.
            drawUnderline(formatAt(at), std::max(left, onPage(letter.left - scrolled_)),
                          std::min(right, onPage(letter.right - scrolled_)), color);
        }
    }

    // In their places among the others.
    void drawSelectedLetters(const ShownRun& run, const SeenPart& part) {
        const std::vector<SeenPart> letters = lettersOf(field_, index_, part, painter_.letterSize());
        const auto isSelectedLetter = [this](const SeenPart& each) { return isSelected(each); };
        // Selected letters need not stand side by side in a reordered run, so neighbours are
        // gathered into groups. If the second, third and fifth of five letters are selected, two
        // grounds are drawn.
        for (auto first = letters.begin(), end = first;; first = end) {
            first = std::find_if(first, letters.end(), isSelectedLetter);
            if (first == letters.end()) return;
            end = std::find_if_not(first, letters.end(), isSelectedLetter);
            const std::optional<Area> ground =
                drawGround(onPage(first->left - scrolled_), onPage(end[-1].right - scrolled_));
            if (!ground) continue;
            painter_.drawPart(run, part.left - scrolled_, baseline_, colors_.letters, *ground);
            drawUnderlines({first, end}, ground->left, ground->right - 1, colors_.letters);
        }
    }

    void drawBullet(int32_t firstRunEnd) {
        const int version = field_.movieVersion();
        const TextCell bullet{version < 6 ? u'\x95' : u'\u2022', line().cells[0].format,
                              line().cells[0].paragraphFormat};
        // Finds the first cell whose format differs from that of cell 0, or else the one behind
        // the first run. With cells 0 to 3 in one format and cell 4 in another, next is 4. If no
        // shown cell is there, cell 0 gives the colour.
        int32_t next = 1;  // whose colour it has
        while (next < firstRunEnd && line().cells[next].format == line().cells[0].format) ++next;
        const uint32_t color = version < 8 ? kBlack : formatAt(next < line().shownCount() ? next : 0).color;
        const ShownRun run(formatAt(0), {&bullet, 1});
        const int32_t distance = scaleToDevice(field_, kBulletDistance);
        int32_t lineEnd;
        getCharX(field_, index_, line().shownCount(), &lineEnd);
        // On the right the bullet's own width is taken off: with a distance of 360 and a width of
        // 100 it begins 260 behind the line's end and ends at 360.
        const double x = hasBulletAtRight(field_, index_) ? lineEnd + distance - measureText(field_, run)
                                                          : getCharX(field_, index_, 0) - distance;
        painter_.drawText(run, x - scrolled_, baseline_, color);
    }

    void drawCaret() {
        const int32_t count = line().shownCount();
        // Before version 9 the caret has the colour of the line's last shown letter, wherever it
        // stands. An empty line falls back on the default format.
        const bool byText = field_.movieVersion() < 9 && count > 0;
        const Rect& area = field_.textRect;
        // Blanks hang over the edge, and the caret waits there.
        const double edge = area.xmax - painter_.lineWidth();
        const double wanted =
            onPage(getCaretX(field_, index_, caret_.offset, painter_.letterSize()) - scrolled_);
        // The left limit is applied last and wins in a very narrow field: with an area from 40 to
        // 50 and a line width of 20, the edge is 30, but the caret stands at 40.
        const double x = std::max(std::min(wanted, edge), double(area.xmin));
        painter_.drawLine({x, x, top_, bottom_}, (byText ? formatAt(count - 1) : field_.defaultFormat).color);
    }

    TextField& field_;
    FieldPainter& painter_;
    const bool focused_;
    TextRange selection_;
    SelectionColors colors_;
    TextPosition caret_{-1, 0};  // in no line: it is not shown

    // Of the line that is being drawn
    int32_t index_ = 0, start_ = 0, scrolled_ = 0;
    int32_t top_ = 0, baseline_ = 0, bottom_ = 0, next_ = 0;  // `next_`: where the next one begins
};

// Draws nothing, and finds out where the grounds behind selected text will be.
class GroundFinder final : public FieldPainter {
  public:
    // Questions are passed on to the real painter, which must outlive this one, so that the trial
    // walk takes the same path and finds the grounds that are drawn later.
    explicit GroundFinder(const FieldPainter& painter) : painter_(painter) {}

    void drawBox() override {}
    void clip(const Rect&) override {}
    bool shows(int32_t top, int32_t bottom) const override { return painter_.shows(top, bottom); }
    void fillArea(const Area& area, uint32_t) override { grounds.push_back(area); }
    void drawLine(const Area&, uint32_t) override {}
    double lineWidth() const override { return painter_.lineWidth(); }
    LetterSize letterSize() const override { return painter_.letterSize(); }
    void drawText(const ShownRun&, double, int32_t, std::optional<uint32_t>) override {}
    bool finish() override { return true; }

    std::vector<Area> grounds;

  private:
    const FieldPainter& painter_;
};

// Below a field without a background may be anything. A frame in the colour of the letters, below all text,
// shows the ground where that is not seen.
void frameSelection(TextField& field, FieldPainter& painter) {
    GroundFinder finder(painter);
    LineDrawing lines(field, finder);
    if (field.hasFlag(TextField::kBackground) || !lines.hasSelection()) return;
    lines.drawVisibleLines();
    // Grounds grow by a pixel on all sides: at 20 units to a pixel, 100 to 200 becomes 80 to 220.
    // The real ground later covers the middle, and the rim remains.
    const int32_t pixel = unitsPerPixel(field);
    for (const auto& [left, right, top, bottom] : finder.grounds)
        painter.fillArea({left - pixel, right + pixel, top - pixel, bottom + pixel}, lines.colors().letters);
}

}  // namespace

static void findCuts(TextField& field) {
    auto& cuts = field.cachedCuts;
    if (cuts.scroll == field.scroll && cuts.hscroll == field.hscroll) return;
    // Stored before the test for wrapping, so that a field that wraps also has its answer kept for
    // these scroll positions, with neither side cut.
    cuts = {field.scroll, field.hscroll};
    if (field.hasFlag(TextField::kWordWrap)) return;  // no line does, and measuring many is dear
    const Rect& text = field.textRect;
    const int32_t gutter = scaleToDevice(field, TextField::kGutter);
    const int32_t lastSeen = std::min(field.scroll + getVisibleLineCount(field), field.lineCount()) - 1;
    for (int32_t index = field.scroll; index <= lastSeen; ++index) {
        const TextLine& line = field.line(index);
        int32_t count = line.shownCount();
        while (count > 0 && line.cells[count - 1].code == u' ') --count;
        if (count == 0) continue;
        const int32_t scrolled = scrolledBy(field, index);
        const int32_t end = toLayoutUnits(getCharX(field, index, count) - scrolled);
        cuts.onLeft |= getCharX(field, index, 0) - scrolled < text.xmin;
        // The right side allows for the gutter: with an edge at 1000 and a gutter of 40, an end at
        // 1040 is not cut, but 1041 is.
        cuts.onRight |= end > text.xmax + gutter;
    }
}

// Where letters are seen: around the text's area, but not on a side where a line goes on beyond it.
static Rect areaOfLetters(TextField& field) {
    const Rect& text = field.textRect;
    Rect area = reachOfLetters(field).around(text);
    if (field.hasFlag(TextField::kUseOutlines) && getMaxHScroll(field) == 0)
        area.unionWith(field.bounds, &area);
    findCuts(field);
    if (field.cachedCuts.onLeft) area.xmin = text.xmin;
    if (field.cachedCuts.onRight) area.xmax = text.xmax;
    return area;
}

bool drawTextField(TextField& field, const DrawContext& context, bool asMask) {
    validateSizeAndLayout(field);
    const bool outlines = field.hasFlag(TextField::kUseOutlines);
    const std::unique_ptr<FieldPainter> painter =
        (outlines ? newOutlinePainter : newDevicePainter)(field, context, asMask);
    // No painter means nothing to draw, which is no failure: false is kept for damaged fonts. The
    // field stays marked as changed if it was.
    if (!painter) return true;
    setScroll(field, field.scroll);
    setHScroll(field, field.hscroll);
    field.changed = false;
    painter->drawBox();
    // Set after the box, which may reach beyond the letters' area, and before the frames and
    // lines, which must stay within it.
    painter->clip(areaOfLetters(field));
    frameSelection(field, *painter);
    LineDrawing(field, *painter).drawVisibleLines();
    return painter->finish();
}
