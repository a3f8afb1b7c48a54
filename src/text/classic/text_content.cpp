/*
 * Changes the lines and cells of a text while keeping its length in step. The lines lie in two
 * stacks that meet at the last change, so edits close to each other move few pointers. Splitting
 * and joining are built from the simpler edits, and formats are interned in tables that can ask
 * which entries the cells still use.
 */
#include "text/classic/text_content.h"

#include <algorithm>

namespace {

constexpr size_t kSpareCells = 64;

// Wrapping cuts every line off the front of its whole paragraph, and must not keep that room.
void trim(std::vector<TextCell>& cells) {
    // With 10 cells in room for 200, 74 is below 100 and the room is given back; with 40 cells it
    // is kept.
    if (cells.size() + kSpareCells < cells.capacity() / 2) cells.shrink_to_fit();
}

}  // namespace

void TextContent::moveGapTo(size_t index) {
    // The end of back_ is the line that follows the gap. Only pointers move, so references to
    // lines stay good. The index must not exceed lineCount().
    for (; front_.size() > index; front_.pop_back()) back_.push_back(std::move(front_.back()));
    for (; front_.size() < index; back_.pop_back()) front_.push_back(std::move(back_.back()));
}

void TextContent::insertLine(int32_t index) {
    moveGapTo(std::clamp(index, 0, lineCount()));
    front_.push_back(std::make_unique<TextLine>());
}

void TextContent::removeLines(int32_t first, int32_t last) {
    if (last < first) return;
    ++editCount_;
    // The lengths must be taken while the lines still exist.
    for (int32_t i = first; i <= last; ++i) textLength_ -= line(i).cellCount();
    // With the gap behind them, the lines to remove end front_: for 2 to 4 it moves to 5, and
    // front_ is cut to 2.
    moveGapTo(last + 1);
    front_.resize(first);
}

void TextContent::insertCells(TextPosition at, TextCells cells, bool overwrite) {
    if (cells.empty()) return;
    ++editCount_;
    TextLine& into = line(at.line);
    const int32_t before = into.cellCount(), offset = std::clamp(at.offset, 0, before);
    // The line's hard break is never overwritten: two paragraphs would become one.
    const size_t replaced =
        overwrite ? std::min<size_t>(cells.size(), std::max(into.shownCount() - offset, 0)) : 0;
    // Five cells written over a line with three shown ones left replace those three and insert the
    // other two.
    std::copy_n(cells.begin(), replaced, into.cells.begin() + offset);
    into.cells.insert(into.cells.begin() + offset + replaced, cells.begin() + replaced, cells.end());
    textLength_ += into.cellCount() - before;
    into.invalidate();
}

void TextContent::removeCells(TextPosition at, int32_t count) {
    TextLine& from = line(at.line);
    // Unlike in insertCells(), an offset outside the line is not clamped: nothing happens.
    if (at.offset < 0 || at.offset >= from.cellCount() || count < 1) return;
    ++editCount_;
    count = std::min(count, from.cellCount() - at.offset);
    from.cells.erase(from.cells.begin() + at.offset, from.cells.begin() + at.offset + count);
    trim(from.cells);
    textLength_ -= count;
    from.invalidate();
}

void TextContent::splitLine(TextPosition at) {
    // Cells only change their line here, so textLength_ and editCount_ stay as they are.
    insertLine(at.line + 1);
    TextLine& head = line(at.line);
    const auto cut = head.cells.begin() + std::clamp(at.offset, 0, head.cellCount());
    line(at.line + 1).cells.assign(cut, head.cells.end());
    head.cells.erase(cut, head.cells.end());
    trim(head.cells);
    head.invalidate();
}

void TextContent::joinLines(int32_t index) {
    // The copied cells are counted twice until removeLines() takes their old line away.
    insertCells({index, line(index).cellCount()}, line(index + 1).cells);
    removeLines(index + 1, index + 1);
}

// --- Formats

void TextContent::markUsed(uint16_t TextCell::*index, std::vector<bool>& used) const {
    for (int32_t i = 0; i < lineCount(); ++i) {
        for (const TextCell& cell : line(i).cells) used[cell.*index] = true;
    }
    // These cells are in no line, but their format indices must stay valid until they are put
    // back.
    for (const TextCell& cell : linkStyleSavedCells) used[cell.*index] = true;
}

int32_t TextContent::internFormat(const TextFormatRecord& format) {
    TextFormatRecord unmeasured = format;  // it may be a changed copy of a measured one
    unmeasured.clearExtras();
    return formats.intern(unmeasured, [this](std::vector<bool>& used) { markUsed(&TextCell::format, used); });
}

int32_t TextContent::internParagraphFormat(const ParagraphFormat& format) {
    return paragraphFormats.intern(
        format, [this](std::vector<bool>& used) { markUsed(&TextCell::paragraphFormat, used); });
}

void TextContent::setTextColor(uint32_t color) {
    defaultFormat.color = color;
    for (TextFormatRecord& format : formats) format.color = color;
}
