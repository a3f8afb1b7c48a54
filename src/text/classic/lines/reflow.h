#pragma once

#include <cstdint>

struct Rect;
class TextField;

// Keeps the lines of a field right when its size or its text changes.

void validateLayout(TextField& field);  // before every use of the lines; cheap when nothing has changed
bool setTextRect(TextField& field, const Rect& rect);  // true: the lines were broken anew

// Breaks the text anew where those lines have changed, and as far as that may be felt: up to the end of the
// last one's paragraph. Unless all inline images end above, it is all of the text, and the images are placed.
void relayoutLines(TextField& field, int32_t first, int32_t last);
void relayoutText(TextField& field);
void deleteText(TextField& field, int32_t start, int32_t end);
