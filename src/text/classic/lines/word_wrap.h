#pragma once

#include <cstdint>

#include "text/classic/lines/line_breaks.h"

class TextField;

// How much of a line fits between its margins. Each generation of movies has been laid out by rules of its
// own, and counts on its lines breaking where they did.
//
// The line has cells, and no hard break but as its last. The answers count the cells that stay, at least one.
class WordWrap {
  public:
    // `averageWidth`, of a character, or 0, only says where to begin looking.
    WordWrap(TextField& field, int32_t averageWidth);

    int32_t fitV8(int32_t line);
    int32_t fitV7(int32_t line, bool* full);  // and before; `full`: nothing of the next line could follow
    int32_t fitAfterEdit(int32_t line);       // in movies before version 7

  private:
    void begin(int32_t line);
    int32_t guessEnd() const;
    int32_t breakAtOrBefore(int32_t offset) const;  // -1: there is none
    int32_t breakAfter(int32_t offset) const;
    double reach(int32_t last) const;                            // the x behind that cell
    double width(int32_t first, int32_t last) const;             // both included
    double behind(int32_t first, int32_t last, double x) const;  // those cells, when they begin at x
    double before(int32_t first, int32_t last, double x) const;  // when they end there
    double inPlace(int32_t last, double x) const;
    char16_t codeAt(int32_t offset) const;  // 0 behind the line

    int32_t shrinkV8(int32_t end, double x, bool atBreak) const;
    int32_t growV8(int32_t end, double x, bool atBreak) const;
    int32_t shrinkV7(int32_t end, double x, bool atBreak) const;
    int32_t growV7(int32_t end, double x) const;

    TextField& field_;
    const LineBreakTest mayBreak_;
    const int32_t averageWidth_;
    int32_t index_ = 0, last_ = 0;  // of the line, of its last cell
    int32_t left_ = 0, right_ = 0;
    bool hasForeignLetters_ = false;
};
