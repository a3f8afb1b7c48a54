#pragma once

#include <cstdint>

#include "text/classic/lines/line_breaks.h"

class TextField;

// How much of a line fits between its margins: as many words as there is room for, else as much of a word as
// there is. The blanks behind them need none, though in movies before version 8 only one stays on the line.
//
// The answer depends on nothing but the text up to the end of the first word that does not fit, on whether
// the paragraph ends there, and in Thai on the few words behind it. So an edit wraps a text as if it had been
// set afresh.
class WordWrap {
  public:
    // `averageWidth`, of a character, or 0, only says where to begin looking.
    WordWrap(TextField& field, int32_t averageWidth);

    // The line has cells, and no hard break but as its last. Counts the cells that stay, at least one.
    int32_t fit(int32_t line);

  private:
    void begin(int32_t line);
    bool needsNoRoom(char16_t code) const;
    bool isMadeToMeasure(int32_t rest) const;
    bool endsParagraph() const;
    int32_t guessEnd() const;
    int32_t lastFittingBreak(int32_t guess);  // -1: there is none
    int32_t lastFittingUnit(int32_t guess);
    int32_t withoutBlanks(int32_t end);
    bool fits(int32_t last);  // the line up to that cell
    double drawnNearer(int32_t last) const;

    int32_t breakAtOrBefore(int32_t offset) const;  // -1: there is none
    int32_t breakAfter(int32_t offset) const;
    int32_t endOfUnit(int32_t offset) const;
    double reach(int32_t last) const;                 // the x behind that cell
    double width(int32_t first, int32_t last) const;  // both included
    char16_t codeAt(int32_t offset) const;            // 0 behind the line

    TextField& field_;
    LineBreakTest mayBreak_;
    const int32_t averageWidth_;
    const bool isModern_;

    int32_t index_ = 0, last_ = 0;  // of the line, of its last cell
    int32_t left_ = 0, right_ = 0;
    int32_t firstForeign_ = 0;
    int32_t measured_ = -1;  // the cell that was asked for last, and the x behind it
    double x_ = 0;
    bool isRough_ = false;  // that x
    struct {
        int32_t first = 0, end = -1;
    } blanks_;  // that were passed over last, with the letter before them: there may be thousands
};
