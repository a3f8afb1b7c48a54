#pragma once

#include <cstdint>

// Numbers as texts and back, by the rules of the first script machine.
//
// New texts belong to the caller (operator delete[]). Leading spaces, tabs and line ends are skipped by all
// parsers but parseDecimalInt.

int32_t parseDecimalInt(const char* s);  // 0 without digits; an overlong number wraps

// False without a digit or for a radix outside 2 to 36. Unless strict, another character ends the number.
bool parseIntRadix(const char* s, int32_t* out, int radix, bool strict);
bool parseIntRadixUtf16(const char16_t* s, int32_t* out, int radix, bool strict);

bool parseNumberString(const char* s, double* out, bool strict);
bool parseBoolString(const char* s);  // "true", "yes" and every number but 0

char* intToStringRadix(int32_t value, int radix);  // null for a radix outside 2 to 36

constexpr int numberTextRoom = 32;  // for the longest text of a number, NUL included

// Writes the text of a number with at most `digits` significant digits (1 to 17); returns its length.
int formatNumber(double value, char* out, int digits = 15);
int formatNumberUtf16(double value, char16_t* out, int digits = 15);
char* numberToString(double value);
