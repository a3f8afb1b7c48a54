#pragma once

#include <cstdint>

class TextField;

// A field scrolls by whole lines, counted from 0, and sideways by its layout units. Setters clamp, and set
// the field's `changed` when it moves.

int32_t getMaxScroll(TextField& field);
void setScroll(TextField& field, int32_t line);
void scrollBy(TextField& field, int32_t delta);
int32_t getVisibleLineCount(TextField& field);  // at least 1

int32_t hscrollStep(const TextField& field);  // by which it follows the caret
int32_t getMaxHScroll(TextField& field);
void setHScroll(TextField& field, int32_t x);  // 0 in a field that may not scroll sideways
// How far to the left that moves a line. Every line goes from its beginning to its end, and one that is read
// from the right begins there.
int32_t scrolledBy(TextField& field, int32_t line);

void scrollToCaret(TextField& field);

// After a change that is not the user's: back within the limits, and to the left edge when the text has room.
void keepTextInView(TextField& field);

// Tells scripts when a position or a limit is not what they were last told. True: it was not.
bool checkScrollChanged(TextField& field);
