/*
 * Finds characters, lines and paragraphs in the text and copies pieces of it. Breaks are cells
 * like others and count in every index. Where a line starts is found by adding up cell counts, so
 * `textLength_` must equal their sum, or the searches run past the lines. Paragraph questions are
 * answered by walking over whole lines from the one that holds the index; copies of text and the
 * format runs are built on `copyCells`.
 */
#include <algorithm>

#include "text/classic/text_content.h"

// --- Indexes and lines

// From the nearer end: most text is added at the back.
TextPosition TextContent::findLineOfChar(int32_t index) const {
    if (lineCount() == 0) return {};
    const int32_t last = lineCount() - 1;
    if (index >= textLength_) {
        return line(last).endsWithBreak() ? TextPosition{last + 1, 0}
                                          : TextPosition{last, line(last).cellCount()};
    }
    if (index < textLength_ / 2 || index < 0) {
        int32_t i = 0;
        while (index >= line(i).cellCount()) index -= line(i++).cellCount();
        return {i, index};
    }
    int32_t i = last + 1, start = textLength_;
    while (start > index) start -= line(--i).cellCount();
    return {i, index - start};
}

const TextCell* TextContent::cellAt(int32_t index) const {
    if (index < 0 || index >= textLength_) return nullptr;
    const TextPosition at = findLineOfChar(index);
    return &line(at.line).cells[at.offset];
}

int32_t TextContent::lineOfChar(int32_t index) const {
    return index < 0 || index >= textLength_ ? -1 : findLineOfChar(index).line;
}

int32_t TextContent::lineStart(int32_t index) const {
    if (index < 0 || index >= lineCount()) return -1;
    int32_t start = 0;
    if (index < lineCount() / 2) {
        for (int32_t i = 0; i < index; ++i) start += line(i).cellCount();
    } else {
        start = textLength_;
        for (int32_t i = index; i < lineCount(); ++i) start -= line(i).cellCount();
    }
    return start;
}

int32_t TextContent::lineLength(int32_t index) const {
    return index < 0 || index >= lineCount() ? 0 : line(index).cellCount();
}

int32_t TextContent::charIndexAt(int32_t index, int32_t column) const {
    if (index < 0) return 0;
    if (index >= lineCount()) return textLength_ + column;
    const std::vector<TextCell>& cells = line(index).cells;
    // Behind the blank at which a line wraps, the index would already be that of the next line.
    // The column therefore stops before it: at 5 when 6 cells are shown.
    const bool wrapsAtBlank = index + 1 < lineCount() && !cells.empty() && cells.back().code == u' ';
    return lineStart(index) + std::min(column, line(index).shownCount() - wrapsAtBlank);
}

// --- Copies

std::u16string TextContent::lineText(int32_t index) const {
    std::u16string text;
    if (index < 0 || index >= lineCount()) return text;
    for (const TextCell& cell : line(index).cells) text += cell.code;
    // A line that is one break only comes back as it is; behind other text, all closing breaks
    // become a single \r.
    if (text.size() < 2 || !isHardBreak(text.back())) return text;
    while (text.size() > 1 && isHardBreak(text.back())) text.pop_back();
    return text + u'\r';
}

std::vector<TextCell> TextContent::copyCells(int32_t begin, int32_t end) const {
    std::vector<TextCell> cells;
    begin = std::max(begin, 0);
    end = std::min(end, textLength_);
    if (begin >= end) return cells;
    cells.reserve(end - begin);
    for (TextPosition at = findLineOfChar(begin); begin < end; at = {at.line + 1, 0}) {
        const int32_t count = std::min(line(at.line).cellCount() - at.offset, end - begin);
        const TextCells part = line(at.line).range(at.offset, at.offset + count);
        cells.insert(cells.end(), part.begin(), part.end());
        begin += count;
    }
    return cells;
}

std::u16string TextContent::textOfRange(int32_t begin, int32_t end, char16_t lineFeed) const {
    const std::vector<TextCell> cells = copyCells(begin, end);
    std::u16string text(cells.size(), 0);
    size_t length = 0;
    for (const TextCell& cell : cells) {
        text[length] = cell.code == u'\n' ? lineFeed : cell.code;
        // A \r is written but not counted, so the next cell overwrites it. The cell's own code
        // decides, hence a `lineFeed` of \r stays: a, \r, \n, b gives a, \r, b.
        length += cell.code != u'\r';
    }
    text.resize(length);
    return text;
}

std::vector<TextRange> TextContent::formatRuns(int32_t begin, int32_t end) const {
    std::vector<TextRange> runs;
    int32_t index = std::max(begin, 0);
    TextCell previous;
    for (const TextCell& cell : copyCells(begin, end)) {
        // `previous` means nothing before the first cell, so the empty list is tested first.
        // Formats 1, 1, 2 from index 4 on give the runs 4 to 6 and 6 to 7, ends excluded.
        if (runs.empty() || cell.format != previous.format ||
            cell.paragraphFormat != previous.paragraphFormat)
            runs.push_back({index, index});
        runs.back().end = ++index;
        previous = cell;
    }
    return runs;
}

// --- Paragraphs

bool TextContent::startsParagraph(int32_t index) const {
    return index == 0 || line(index - 1).cells.empty() || line(index - 1).endsWithBreak();
}

const ParagraphFormat& TextContent::paragraphFormatOfLine(int32_t index) const {
    const std::vector<TextCell>& cells = line(index).cells;
    return cells.empty() ? defaultParagraphFormat : paragraphFormats[cells[0].paragraphFormat];
}

int32_t TextContent::getFirstCharInParagraph(int32_t index) const {
    if (index < 0 || index > textLength_) return -1;
    int32_t first = findLineOfChar(index).line;
    if (first >= lineCount()) return -1;
    while (!startsParagraph(first)) --first;
    return lineStart(first);
}

int32_t TextContent::getParagraphLength(int32_t index) const {
    const int32_t start = getFirstCharInParagraph(index);
    if (start < 0) return -1;
    int32_t next = findLineOfChar(index).line + 1;
    while (next < lineCount() && !startsParagraph(next)) ++next;
    // The closing break counts: in "ab", break, "cd" the first paragraph has length 3.
    return (next < lineCount() ? lineStart(next) : textLength_) - start;
}

int32_t TextContent::getParagraphEnd(int32_t index, int movieVersion) const {
    if (index < 0 || index > textLength_) return -1;
    int32_t last = findLineOfChar(index).line;
    if (last >= lineCount()) return -1;
    while (last < lineCount() && !line(last).cells.empty() && !line(last).endsWithBreak()) ++last;
    if (last == lineCount()) return textLength_;
    const int32_t start = lineStart(last), offset = line(last).cellCount() - 1;
    // With one paragraph in lines of 4 and 3 cells, the last of them a break, version 10 gets 4 +
    // 2 = 6 and older ones get 2.
    if (movieVersion >= 10) return start + std::max(offset, 0);
    return start > 0 || offset > 0 ? offset : 0;  // older movies get the place in the line
}
