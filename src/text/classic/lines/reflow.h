#pragma once

#include <cstdint>

struct Matrix;
struct Rect;
class TextField;

// Keeps the lines of a field right when its place, its size or its text changes.

// Before every use of the lines. Cheap when nothing has moved.
void validateLayout(TextField& field);
// For a use away from its place on the stage, such as a picture of it; holds until the next validateLayout().
void validateLayoutAt(TextField& field, const Matrix& toDevice);
// Device fonts are set upright, however their field is turned, mirrored or skewed.
Matrix uprightPart(const Matrix& toDevice);
bool setTextRect(TextField& field, const Rect& rect);  // true: the lines were broken anew

// Breaks the text anew where those lines have changed, and as far as that may be felt: up to the end of the
// last one's paragraph. With inline images it is all of the text, and the images are placed.
void relayoutLines(TextField& field, int32_t first, int32_t last);
void relayoutText(TextField& field);
void deleteText(TextField& field, int32_t start, int32_t end);
