#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

// Routines on NUL-terminated byte texts. "No case" folds only the letters A to Z.
//
// New texts are null when there is no memory. Null arguments give null, false or 0.

using OwnedText = std::unique_ptr<char[]>;

OwnedText copyString(const char* s);
OwnedText copyStringN(const char* s, size_t n);  // exactly n bytes
OwnedText allocString(size_t n);                 // n + 1 zero bytes
OwnedText concatStrings(const char* a, const char* b);

const char* findChar(const char* s, char c);

const char* matchPrefixNoCase(const char* s, const char* prefix);  // the position behind it, or null

bool equalsNoCase(const char* a, const char* b);
bool stringsEqual(const char* a, const char* b, bool caseSensitive);
int compareNoCase(const char* a, const char* b);  // difference of the first folded bytes that differ

inline char lowerAscii(char c) {
    return c >= 'A' && c <= 'Z' ? char(c + 32) : c;
}

inline bool isAsciiLetter(char c) {
    return lowerAscii(c) >= 'a' && lowerAscii(c) <= 'z';
}
void lowercaseAscii(char* s);

inline char hexDigit(int v) {
    return "0123456789ABCDEF"[v & 15];
}
int hexDigitValue(int c);  // -1 for any other character
