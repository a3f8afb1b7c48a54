/*
 * Turns characters into cells that carry the field's formats for new text and puts them into its
 * lines. Insertion at the selection first deletes what is selected, then filters, inserts line by
 * line, moves the images' anchors, lays out and sets the caret. Replacing all text compares the
 * new characters with the present cells first, so that only what follows the last equal paragraph
 * is made anew. Both ways go through makeCells() and insertLines(). `isAsSet` links them: a
 * replacement sets it, an insertion clears it, and without it nothing is kept.
 */
#include "text/classic/text_insertion.h"

#include <algorithm>
#include <optional>
#include <string>
#include <vector>

#include "foundation/strings/letter_case.h"
#include "text/classic/drawing/embedded_font.h"
#include "text/classic/editing/restrict_set.h"
#include "text/classic/editing/selection.h"
#include "text/classic/lines/reflow.h"
#include "text/classic/lines/scrolling.h"
#include "text/classic/text_bytes.h"
#include "text/classic/text_field.h"
#include "text/classic/text_measuring.h"

namespace {

// Any other character than a letter with two cases gives itself.
char16_t otherCaseOf(char16_t letter) {
    const char16_t upper = upperCaseOf(letter);
    return upper != letter ? upper : lowerCaseOf(letter);
}

char16_t otherCaseIn(int movieVersion, char16_t code) {
    // From kFirstWithUnicode on a code is changed directly. In older movies it goes by way of
    // their bytes to Unicode, changes case there and goes back. Comparing the result with what was
    // wanted finds letters whose other case the old encoding lacks; these stay as they are.
    if (movieVersion >= kFirstWithUnicode) return otherCaseOf(code);
    const std::string given = bytesToUtf8(codesToBytes({&code, 1}, movieVersion), movieVersion);
    std::u16string letter = bytesToCodes(given, kFirstWithUnicode);
    // Anything that does not decode to exactly one unit has no other case here.
    if (letter.size() != 1) return code;
    letter[0] = otherCaseOf(letter[0]);
    const std::string wanted = codesToBytes(letter, kFirstWithUnicode),
                      bytes = utf8ToBytes(wanted, movieVersion);
    const bool exists = bytesToUtf8(bytes, movieVersion) == wanted;  // in the system's old encoding
    return exists ? bytesToCodes(bytes, movieVersion)[0] : code;
}

// Lets a character through as it is, as a letter of the other case, or not at all.
class InputFilter {
  public:
    // Glyphs are asked for only in fields with outlines, and there for typed text or in movies
    // before version 6. `restrict` concerns typed text alone.
    InputFilter(const TextField& field, TextSource source)
        : version_(field.movieVersion()),
          typed_(source == TextSource::kUser),
          needsGlyph_(field.hasFlag(TextField::kUseOutlines) && (typed_ || field.movieVersion() < 6)) {
        if (needsGlyph_) font_ = findEmbeddedFont(field, field.defaultFormat);
        // Older movies with device fonts take an empty set for none.
        if (typed_ && field.restrict &&
            (!field.restrict->empty() || needsGlyph_ || field.movieVersion() >= 9))
            restrict_.emplace(bytesToCodes(*field.restrict, field.movieVersion()));
    }

    // Lets makeCells() skip the test of single characters, and tells textToKeep() that the filter
    // would change nothing.
    bool passesAll() const { return !needsGlyph_ && !restrict_; }
    std::optional<char16_t> pass(char16_t code) const {
        // choose() may put the other case into `code`, so the test against `restrict_` that
        // follows sees the letter that would really go in.
        bool allowed = !needsGlyph_ || choose(&code, [this](char16_t c) { return hasGlyph(c); });
        if (restrict_) allowed = choose(&code, [this](char16_t c) { return restrict_->allows(c); });
        // Line breaks pass whatever the tests said.
        return allowed || isHardBreak(code) ? std::optional(code) : std::nullopt;
    }

  private:
    bool hasGlyph(char16_t code) const {
        return font_ && font_->glyphIndexOfChar(code) != EmbeddedFont::kNoGlyph;
    }

    // Writes to `code` only if the other case passes where the given one does not. With a set that
    // allows just A to Z, a typed `a` becomes `A`; text from a script is not changed in this way.
    template <class Test>
    bool choose(char16_t* code, Test passes) const {
        if (passes(*code)) return true;
        if (!typed_) return false;
        const char16_t otherCase = otherCaseIn(version_, *code);
        if (!passes(otherCase)) return false;
        *code = otherCase;
        return true;
    }

    const int version_;
    const bool typed_, needsGlyph_;
    std::optional<EmbeddedFont> font_;
    std::optional<RestrictSet> restrict_;
};

// The result may be shorter than `codes`. It is empty if either format gets no index; the check
// comes before the casts, since a negative index would turn into a large unsigned one.
std::vector<TextCell> makeCells(TextField& field, std::u16string_view codes, TextSource source) {
    std::vector<TextCell> cells;
    const int32_t format = field.internFormat(field.defaultFormat);
    const int32_t paragraph = field.internParagraphFormat(field.defaultParagraphFormat);
    if (format < 0 || paragraph < 0) return cells;
    const InputFilter filter(field, source);
    cells.reserve(codes.size());
    if (filter.passesAll()) {
        for (const char16_t code : codes)
            cells.push_back({code, static_cast<uint16_t>(format), static_cast<uint16_t>(paragraph)});
        return cells;
    }
    for (const char16_t given : codes) {
        if (const auto code = filter.pass(given))
            cells.push_back({*code, static_cast<uint16_t>(format), static_cast<uint16_t>(paragraph)});
    }
    return cells;
}

// As much of a line's worth of cells as `maxChars` leaves room for.
TextCells cutToFit(const TextField& field, TextCells cells, int32_t overwritable) {
    // With maxChars 10, 8 characters in the field and 5 cells to come, room is 2 and two cells go
    // in. Cells that will be overwritten add to the room. A maxChars of 0 means no limit.
    const int64_t room = std::max<int64_t>(int64_t{field.maxChars} - field.textLength() + overwritable, 0);
    if (field.maxChars == 0 || room >= std::ssize(cells)) return cells;
    // If the first cell left out is the second half of a pair, its first half is left out too: a
    // room of 2 then gives one cell.
    const bool splitsPair = room > 0 && isSecondOfPair(field, cells[room].code);
    return cells.first(room - splitsPair);
}

// Moves `at` behind the cells. Answers how many of them have found room.
int32_t insertLines(TextField& field, TextPosition* at, TextCells cells, TextSource source) {
    const bool typed = source == TextSource::kUser;
    int32_t count = 0;
    while (!cells.empty()) {
        const auto lineEnd = std::ranges::find_if(cells, isHardBreak, &TextCell::code);
        // Only a last piece without a break overwrites; pieces that end a line push the old text
        // along.
        const bool overwrites = typed && field.overwriteMode && lineEnd == cells.end();
        const TextCells whole(cells.begin(), lineEnd + (lineEnd != cells.end()));
        const int32_t overwritable = overwrites ? field.line(at->line).shownCount() - at->offset : 0;
        const TextCells part = typed ? cutToFit(field, whole, overwritable) : whole;
        if (part.empty()) break;

        // A whole line goes in before the one that is there, which then need not be copied.
        const bool endsLine = isHardBreak(part.back().code), isWholeLine = endsLine && at->offset == 0;
        if (isWholeLine) {
            field.line(at->line).invalidate();
            field.insertLine(at->line);
        }
        const int32_t end = at->offset + static_cast<int32_t>(part.size());
        // Overwriting must not end inside what endOfTyped() treats as one unit, so the rest of
        // that unit goes as well. This happens before the insertion, while `end` still counts in
        // the old line.
        if (overwrites && end < field.line(at->line).shownCount()) {
            const int32_t index = field.charIndexAt(at->line, end);
            field.removeCells({at->line, end}, endOfTyped(field, index) - index);
        }
        field.insertCells(*at, part, overwrites);
        count += static_cast<int32_t>(part.size());
        at->offset += static_cast<int32_t>(part.size());
        cells = cells.subspan(part.size());
        // Without a break at its end the part is the last one, or maxChars has cut it short. In
        // both cases nothing may follow.
        if (!endsLine) break;
        if (!isWholeLine) field.splitLine(*at);
        *at = {at->line + 1, 0};
    }
    return count;
}

// `lines` and `length` cover the same text, once in lines of the field and once in codes of the
// new string.
struct KeptText {
    int32_t lines = 0;
    size_t length = 0;
    bool isAll = false;
};

// Whether an embedded font has come since the field was measured without it.
bool getsFont(TextField& field, TextFormatRecord& format) {
    // Measuring fills in the metrics, so once this has answered true for a format, it answers
    // false as long as they stay.
    if (!field.hasFlag(TextField::kUseOutlines) || format.metrics) return false;
    ensureMetrics(field, format);
    return format.metrics.has_value();
}

// The whole paragraphs that setting the text would make anew just as they are.
KeptText textToKeep(TextField& field, std::u16string_view codes) {
    KeptText kept;
    // Kept cells must equal those that makeCells() would produce, which is certain only if the
    // filter lets everything through.
    if (!field.isAsSet || !InputFilter(field, TextSource::kScript).passesAll()) return kept;
    const int32_t format = field.internFormat(field.defaultFormat);
    const int32_t paragraph = field.internParagraphFormat(field.defaultParagraphFormat);
    if (format < 0 || getsFont(field, field.formats[uint16_t(format)])) return kept;
    size_t at = 0;
    for (int32_t i = 0; i < field.lineCount(); ++i) {
        const TextLine& line = field.line(i);
        // The length is checked first, so that `at` cannot run past the end of `codes` in the
        // comparison.
        if (line.cells.empty() || line.cells.size() > codes.size() - at) break;
        const bool same = std::ranges::all_of(line.cells, [&](const TextCell& cell) {
            return cell.code == codes[at++] && cell.format == format && cell.paragraphFormat == paragraph;
        });
        if (!same) break;
        // Only a line with a hard break completes a paragraph. If the field holds "ab", a break
        // and "cd", and the new text goes on to "cdef", one line and 3 codes are kept and "cdef"
        // is laid out anew.
        if (line.endsWithBreak()) kept = {i + 1, at};
        kept.isAll = at == codes.size() && i + 1 == field.lineCount();
    }
    return kept;
}

void shiftImages(TextField& field, int32_t from, int32_t by) {
    for (TextImage* image = field.images; image; image = image->next)
        if (image->anchor >= from) image->anchor += by;
}

// Without its style sheet a field goes its own way; a later sheet must not bring the old text back.
void forgetStaleSource(TextField& field) {
    if (!field.styleSheet) field.styledSourceText.reset();
}

}  // namespace

bool insertText(TextField& field, std::u16string_view codes, TextSource source) {
    // From version 8 on, inserting nothing still deletes the selection.
    if (codes.empty() && field.movieVersion() < 8) return false;
    // Deleting also collapses the selection to the start of the gap, which is where `start` is
    // read from below.
    const bool deleted = deleteRange(field, field.selectionStart, field.selectionEnd);
    if (deleted) scrollToCaret(field);

    field.isAsSet = false;
    const int32_t start = std::min(field.selectionEnd, field.textLength()), lengthBefore = field.textLength();
    TextPosition at = field.findLineOfChar(start);
    if (at.line == field.lineCount()) field.insertLine(at.line);
    const int32_t firstLine = at.line;
    const int32_t count = insertLines(field, &at, makeCells(field, codes, source), source);
    // Nothing was let in or had room, so only the deletion counts as a change.
    if (count == 0) return deleted;

    forgetStaleSource(field);
    field.invalidateExtent(firstLine);
    field.changed = true;
    const int32_t caret = start + count;
    // Inside the HTML reader only the caret moves on; images and layout are left alone here.
    if (field.insideHtmlReader) {
        field.selectionStart = field.selectionEnd = field.savedSelectionStart = field.savedSelectionEnd =
            caret;
        return true;
    }
    // The change in length is used, not `count`: one character typed over another moves no anchor.
    shiftImages(field, start, field.textLength() - lengthBefore);
    if (field.hasFlag(TextField::kWordWrap) || field.images) {
        if (field.images) field.boundsChanged |= field.autoSize != TextField::kFixedSize;
        relayoutLines(field, firstLine, at.line);
    }
    setSelection(field, caret, caret, kNoScroll);
    return true;
}

bool replaceAllText(TextField& field, std::u16string_view codes) {
    const KeptText kept = textToKeep(field, codes);
    if (field.textLength() > 0) field.savedSelectionStart = field.savedSelectionEnd = 0;
    // Empty text over an empty field needs its own test, because textToKeep() stops at a line
    // without cells and so never reports it as all kept.
    if (kept.isAll || (codes.empty() && field.isAsSet && field.textLength() == 0)) return false;
    const std::vector<TextCell> cells = makeCells(field, codes.substr(kept.length), TextSource::kScript);
    if (field.textLength() > 0) field.selectionStart = field.selectionEnd = 0;

    field.removeLines(kept.lines, field.lineCount() - 1);
    // A fresh line goes in even when no cells are left to insert.
    field.insertLine(kept.lines);
    TextPosition at{kept.lines, 0};
    insertLines(field, &at, cells, TextSource::kScript);
    relayoutLines(field, kept.lines, at.line);
    field.isAsSet = true;
    field.changed = true;
    return true;
}

bool insertBytes(TextField& field, std::string_view bytes, TextSource source) {
    return insertText(field, bytesToCodes(bytes, field.movieVersion()), source);
}

bool deleteRange(TextField& field, int32_t from, int32_t to) {
    // Ends in either order are sorted and clamped: 7 and 3 in a text of 5 characters delete 3 to
    // 5. An empty range leaves the selection untouched.
    const int32_t first = std::max(std::min(from, to), 0),
                  end = std::min(std::max(from, to), field.textLength());
    if (first >= end) return false;
    deleteText(field, first, end);
    forgetStaleSource(field);
    setSelection(field, first, first, kNoScroll);
    return true;
}
