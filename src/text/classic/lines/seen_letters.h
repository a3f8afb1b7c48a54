#pragma once

#include <cstdint>
#include <optional>
#include <vector>

class TextField;

// Where the user sees the letters of a line. In the fonts of the device some are read from right to left:
// these stand in another order than in the text, within each run that is drawn at once. getCharX() knows
// nothing of that; lines are laid out by it. The caret, the selection and the mouse go by what is seen.

struct SeenLetter {
    int32_t begin, end;  // offsets in the line
    double left, right;
    bool runsLeft;

    int32_t nearerEnd(double x) const { return (x < (left + right) / 2) == runsLeft ? end : begin; }
};

// Where the run that is drawn at once from `from` on ends.
int32_t endOfSeenRun(const TextField& field, int32_t line, int32_t from);
// The letters of one, from left to right. Empty: they stand in the order of the text.
std::vector<SeenLetter> reorderedLetters(TextField& field, int32_t line, int32_t from, int32_t to);

// In a run with another order than the text: the letter of a cell, and what is seen at x in the cell's run.
std::optional<SeenLetter> reorderedLetter(TextField& field, int32_t line, int32_t offset);
std::optional<SeenLetter> reorderedLetterAt(TextField& field, int32_t line, int32_t offset, double x);

double getCaretX(TextField& field, int32_t line, int32_t offset);
