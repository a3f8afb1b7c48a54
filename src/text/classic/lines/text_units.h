#pragma once

#include <cstdint>

#include "text/classic/text_line.h"

class TextField;

// What no line and no word may be cut within: a letter with its marks, a syllable, an emoji with all that it
// is joined from. Most are one cell. In movies that know no Unicode all are.

bool beginsUnit(const TextField& field, TextCells cells, int32_t offset);  // does the cell at `offset`?
bool beginsUnit(const TextField& field, int32_t index);  // does that character of the field?

// Whether the caret may stand before it: at each unit, and between the letters of Thai and Lao, which are
// typed and mended one by one.
bool takesCaret(const TextField& field, TextCells cells, int32_t offset);
bool takesCaret(const TextField& field, int32_t index);
