#pragma once

#include <cstdint>
#include <optional>

struct Matrix;
struct Rect;
class TextField;

// Keeps the lines of a field right when its place, its size or its text changes.

// Before every use of the lines. Cheap when nothing has moved.
void validateLayout(TextField& field);
// The same for a `deviceMatrix` that is not that of its place on the stage, until the next validateLayout().
void validateLayoutAt(TextField& field, const Matrix& toDevice);
bool setTextRect(TextField& field, const Rect& rect);  // true: the lines were broken anew

// Breaks the paragraphs anew from that line on, but for the last `keepTail` lines. With inline images all
// of them, and the images are placed.
void relayoutFrom(TextField& field, int32_t first, int32_t keepTail = 0);
// Breaks the text from that line on as the end of one that has been set as a whole. `averageWidth` is that of
// its characters, or none if the line is the first. Answers it.
int32_t breakSetText(TextField& field, int32_t first, std::optional<int32_t> averageWidth);
void rewrapLine(TextField& field, int32_t line);  // and its paragraph; for movies before version 7

void deleteText(TextField& field, int32_t start, int32_t end);
