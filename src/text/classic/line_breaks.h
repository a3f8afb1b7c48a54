#pragma once

#include <cstdint>

class TextField;

// Where a line may end.

bool isNarrow(char16_t code);  // of the scripts that put blanks between words
bool isBreakOpportunity(char16_t before, char16_t after);
// For double-byte text, a character in each code. Without the tables: behind a blank or a hyphen.
bool isBreakOpportunityMbcs(char16_t before, char16_t after, bool useTables);

// Whether a word ends with that character of the field: for the caret and for double clicks.
bool isBreakAfter(const TextField& field, int32_t index);
