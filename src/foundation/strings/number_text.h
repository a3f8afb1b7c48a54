#pragma once

#include <cstdint>

#include "foundation/strings/byte_text.h"

// Numbers as texts and back, by the rules of the first script machine.
//
// Leading spaces, tabs and line ends are skipped by all parsers but parseDecimalInt. The results of failed
// parsers stay as they were.

int32_t parseDecimalInt(const char* s);  // 0 without digits; an overlong number wraps

// False without a digit or for a radix outside 2 to 36. Unless strict, another character ends the number.
bool parseIntRadix(const char* s, int32_t* out, int radix, bool strict);
bool parseIntRadixUtf16(const char16_t* s, int32_t* out, int radix, bool strict);

bool parseNumberString(const char* s, double* out, bool strict);  // decimal only
bool parseBoolString(const char* s);                              // "true", "yes" and every number but 0

OwnedText intToStringRadix(int32_t value, int radix);  // null for a radix outside 2 to 36

// A number with up to 15 significant digits. formatNumber writes it into a caller's buffer and returns its
// length without the NUL.
constexpr int kNumberTextRoom = 32;
int formatNumber(double value, char out[kNumberTextRoom]);
OwnedText numberToString(double value);
