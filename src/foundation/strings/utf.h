#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "foundation/strings/byte_text.h"

// UTF-8 and UTF-16, and the way from other encodings to UTF-8.
//
// Malformed input becomes U+FFFD and never more bytes than are there are read. New texts are null when there
// is no memory.

uint32_t utf16Length(const char16_t* s);                 // 0 for null
int utf16Compare(const char16_t* a, const char16_t* b);  // difference of the first units that differ
int utf16CompareN(const char16_t* a, const char16_t* b, uint32_t n);

// One character. `next` is the unit after it (0 at the end); a result of 4 means that both were used. 0 when
// it does not fit before `end`.
int utf16CharToUtf8(char16_t unit, char16_t next, char* out, const char* end);

// Returns the bytes used, 0 when none are available. *second is 0 but for a surrogate pair.
int utf8CharToUtf16(const char* bytes, size_t available, char16_t* first, char16_t* second);

int utf8SequenceLength(uint8_t lead);  // 1 to 4; 1 for a byte that starts no sequence

// Whole texts into a caller's buffer; they return what was written, which ends before the first character
// that does not fit. No NUL is added.
size_t utf8ToUtf16(const char* in, size_t count, char16_t* out, size_t room);
size_t utf16ToUtf8(const char16_t* in, size_t count, char* out, size_t room);

std::unique_ptr<char16_t[]> utf8ToUtf16Alloc(const char* s);
OwnedText utf16ToUtf8Alloc(const char16_t* s);

enum TextEncoding {
    kEncodingUtf8 = 0,
    kEncodingUtf16Big = 1,
    kEncodingUtf16Little = 2,
    kEncodingWindows1252 = 3,
    kEncodingShiftJis = 4,
    kEncodingKeyboardScript = 5,
    kEncodingSystemScript = 6,
    // above: a Windows code page
};

// A new text, or null when the encoding is unknown. The input ends at a NUL, a 16-bit one for UTF-16, or
// after `length` bytes. UTF-16 from outside needs the length: its number of bytes may be odd.
OwnedText convertToUtf8(const char* text, int encoding, size_t length = SIZE_MAX);
OwnedText convertFromUtf8(const char* text, int encoding);  // 8-bit encodings; "?" for what they do not have

// What needs the platform's tables: encodings from 4 on. The shell sets both; without them the scripts of the
// keyboard and the system are Windows-1252.
extern OwnedText (*platformConvertToUtf8)(const char* text, int encoding);
extern OwnedText (*platformConvertFromUtf8)(const char* text, int encoding);

// The bytes that begin a character of two bytes in the system's script: none, unless the shell says so.
extern bool systemLeadBytes[256];
inline bool isDoubleByteLead(char byte) {
    return systemLeadBytes[static_cast<uint8_t>(byte)];
}
inline bool isDoubleByteSystem() {
    return isDoubleByteLead('\xE0');  // all such scripts have it
}

// The Windows code page of a character set's name (65001 for UTF-8), without case; -1 for an unknown name.
int codePageOfCharset(const char* name);
