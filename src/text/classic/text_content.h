#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "text/classic/format_table.h"
#include "text/classic/paragraph_format.h"
#include "text/classic/text_format.h"
#include "text/classic/text_line.h"

struct TextPosition {
    int32_t line = 0, offset = 0;

    bool operator==(const TextPosition&) const = default;
};

struct TextRange {
    int32_t begin = 0, end = 0;

    bool operator==(const TextRange&) const = default;
};

// The characters of a text field, already broken into lines, and their formats. It knows nothing of fonts or
// of the stage: where lines break is decided in reflow.h.
//
// A character's index counts cells from the start of the first line, hard breaks included. A line stays where
// it is in memory until it is removed.
class TextContent {
  public:
    TextContent() { insertLine(0); }

    int32_t textLength() const { return textLength_; }
    uint32_t editCount() const { return editCount_; }  // a copy of the text holds until it changes
    int32_t lineCount() const { return static_cast<int32_t>(front_.size() + back_.size()); }
    TextLine& line(int32_t index) { return lineAt(index); }
    const TextLine& line(int32_t index) const { return lineAt(index); }

    // --- text_content.cpp: changes. Offsets are clamped; lines must exist
    void insertLine(int32_t index);  // an empty one; the index is clamped
    void removeLines(int32_t first, int32_t last);
    // `overwrite`: in place of the cells from there on, unless the first is a hard break.
    void insertCells(TextPosition at, TextCells cells, bool overwrite = false);
    void removeCells(TextPosition at, int32_t count);
    void splitLine(TextPosition at);  // the cells from there on become a new line
    void joinLines(int32_t index);    // the next line goes to the end of this one

    int32_t internFormat(const TextFormatRecord& format);  // see FormatTable; -1: it is full
    int32_t internParagraphFormat(const ParagraphFormat& format);
    void setTextColor(uint32_t color);  // of all text, and of new text

    // --- text_access.cpp: questions
    // Past the text: the end of the last line or, behind a hard break, the start of a line that is not there.
    TextPosition findLineOfChar(int32_t index) const;
    const TextCell* cellAt(int32_t index) const;  // null: there is none
    int32_t lineOfChar(int32_t index) const;      // -1: there is no such character
    int32_t lineStart(int32_t line) const;        // -1: there is no such line
    int32_t lineLength(int32_t line) const;
    // Never behind the hard break of the line, or behind the blank that it wraps at.
    int32_t charIndexAt(int32_t line, int32_t column) const;
    std::u16string lineText(int32_t line) const;  // a final break reads as one CR
    std::vector<TextCell> copyCells(int32_t begin, int32_t end) const;
    std::u16string textOfRange(int32_t begin, int32_t end, char16_t lineFeed = u'\n') const;  // without CRs
    std::vector<TextRange> formatRuns(int32_t begin, int32_t end) const;

    bool startsParagraph(int32_t line) const;
    const ParagraphFormat& paragraphFormatOfLine(int32_t line) const;  // the default one for an empty line
    // These three: -1 for an index outside the text.
    int32_t getFirstCharInParagraph(int32_t index) const;
    int32_t getParagraphLength(int32_t index) const;  // with its hard break
    int32_t getParagraphEnd(int32_t index, int movieVersion) const;

    FormatTable<TextFormatRecord> formats;
    FormatTable<ParagraphFormat> paragraphFormats;
    TextFormatRecord defaultFormat;  // of new text
    ParagraphFormat defaultParagraphFormat;
    // The cells of the link under the mouse as they were before its style was applied. Their formats stay.
    std::vector<TextCell> linkStyleSavedCells;

  private:
    void markUsed(uint16_t TextCell::*index, std::vector<bool>& used) const;

    TextLine& lineAt(size_t index) const {
        return index < front_.size() ? *front_[index] : *back_[lineCount() - 1 - index];
    }
    void moveGapTo(size_t index);

    // The lines before the place of the last change, and those behind it in reverse: a layout splits and
    // joins line after line, and must not move all that follow each time.
    std::vector<std::unique_ptr<TextLine>> front_, back_;
    int32_t textLength_ = 0;
    uint32_t editCount_ = 0;
};
