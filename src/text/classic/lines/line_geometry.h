#pragma once

#include <cstdint>
#include <optional>

#include "foundation/geometry/rect.h"
#include "text/classic/text_line.h"

struct ParagraphFormat;
class TextField;

// Where the text of a field lies, in its layout units (see TextField), without scrolling. Lines must exist.
// Measuring is dear, so each line keeps its metrics and the widths of its runs until it changes.

// Positions and sizes stay so far inside 32 bits that a few of them can be added.
int32_t toLayoutUnits(double x);  // toward zero

int32_t unitsPerPixel(const TextField& field);
int32_t scaleToDevice(const TextField& field, int32_t twips);  // to layout units
double toPixels(const TextField& field, double length);        // from them, without the sign

const LineMetrics& computeLineMetrics(TextField& field, int32_t line);
int32_t heightOfLines(TextField& field, int32_t count);  // of the first ones, as far as there are any
bool isInView(const TextField& field, double bottom);    // so far below the upper edge of the text's area

LetterReach reachOfLetters(TextField& field);

// What is kept free on both sides of a line.
struct LineLayout {
    const ParagraphFormat& paragraphFormat;
    int32_t indentWidth, leftMarginWidth, rightMarginWidth;
    int32_t startX;  // where it begins unless it is aligned
};
LineLayout getLineLayout(const TextField& field, int32_t line);

// The x behind the cells before `offset`, aligned. `lineEnd`, or null, gets that behind the last cell; from
// version 8 on, in an aligned line, behind the last that is no blank.
double getCharX(TextField& field, int32_t line, int32_t offset, int32_t* lineEnd = nullptr);

// For breaking lines, without alignment and without what the line keeps: the x that the cells from `from` up
// to `to` reach from `start`, else if the line begins with them, and their width alone.
double measureLine(TextField& field, int32_t line, int32_t from, int32_t to,
                   std::optional<double> start = {});
double measureCells(TextField& field, int32_t line, int32_t from, int32_t to);

int32_t getTextWidth(TextField& field);
int32_t getTextHeight(TextField& field);       // in the field's twips
int32_t countedLines(const TextField& field);  // an empty last one only where the caret may stand in it

struct PixelLineMetrics {
    double x, width, ascent, descent, height, leading;
};
std::optional<PixelLineMetrics> getLineMetrics(TextField& field, int32_t line);  // none: no such line
// In the field's twips. None: the character is not there, has no width or is scrolled out of view.
std::optional<Rect> getCharBoundaries(TextField& field, int32_t index);
