#pragma once

#include <cstdint>
#include <optional>
#include <vector>

class TextField;

// Where the user sees the letters of a line. In the fonts of the device some are read from right to left: a
// line with such letters, or of a paragraph that begins with one, is seen in another order than its text has.
// getCharX() knows nothing of that; lines are laid out by it. Drawing, the caret, the selection and the mouse
// go by what is seen.

// Letters do not grow evenly: where a text is shown in another size than it is laid out in, its words would
// be wider or narrower. So the letters of each word are moved together or apart there, and stand beside their
// places in the layout. Scripts and scrolling go by the layout.
enum class LetterSize { kAsLaidOut, kOther };

// A letter, or a run of them that is drawn at once.
struct SeenPart {
    int32_t begin, end;  // offsets in the line
    double left, right;
    bool runsLeft;

    int32_t nearerEnd(double x) const { return (x < (left + right) / 2) == runsLeft ? end : begin; }
};

// Whether a line is read from its right end, because its paragraph begins with such a letter.
bool beginsAtRight(const TextField& field, int32_t line);
// Whether its bullet stands at the right. In lists along an edge all do or none, one below the other: along
// the right one as soon as any letter of the field runs left.
bool hasBulletAtRight(const TextField& field, int32_t line);
bool isSetByWords(const TextField& field, int32_t line);  // since it is justified
// Of what is spaced as one, in a line that is seen as its text stands: no colour parts a word.
int32_t endOfShownRun(const TextField& field, int32_t line, int32_t from);

// All runs of a line, from left to right. Empty: it is seen as its text stands.
std::vector<SeenPart> reorderedRuns(TextField& field, int32_t line);
std::vector<SeenPart> lettersOf(TextField& field, int32_t line, const SeenPart& run, LetterSize size);

// In a reordered line: the letter of a cell, what is nearest to x, and where a click there sets the caret.
std::optional<SeenPart> reorderedLetter(TextField& field, int32_t line, int32_t offset,
                                        LetterSize size = LetterSize::kAsLaidOut);
std::optional<SeenPart> reorderedLetterAt(TextField& field, int32_t line, double x,
                                          LetterSize size = LetterSize::kAsLaidOut);
std::optional<int32_t> reorderedCaretAt(TextField& field, int32_t line, double x, LetterSize size);

// In a line that is seen as its text stands: the x before the letter of a cell.
double getSeenX(TextField& field, int32_t line, int32_t offset, LetterSize size);

double getCaretX(TextField& field, int32_t line, int32_t offset, LetterSize size = LetterSize::kAsLaidOut);
