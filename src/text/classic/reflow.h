#pragma once

#include <cstdint>

class TextField;

// Keeps the lines of a field right when its place, its size or its text changes.

// Before every use of the lines. Cheap when nothing has moved.
void validateLayout(TextField& field);

// Breaks the paragraphs anew from that line on, but for the last `keepTail` lines.
void relayoutFrom(TextField& field, int32_t first, int32_t keepTail = 0);
void rewrapLine(TextField& field, int32_t line);  // and its paragraph; for movies before version 7

void deleteText(TextField& field, int32_t start, int32_t end);
