#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

// UTF-8 and UTF-16 as the second machine converts them. Scripts see what becomes of malformed input, and it
// is not what foundation/strings/utf.h makes of it: a byte that starts no sequence is taken as ISO 8859-1,
// and encoded surrogates pass. A lone surrogate is written as U+FFFD.
//
// Callers count first, then convert into room of that size.

namespace ork2::UnicodeUtils {

constexpr bool isSurrogate(uint32_t unit) {
    return (unit & ~0x7FFu) == 0xD800;
}
constexpr bool isHighSurrogate(uint32_t unit) {
    return (unit & ~0x3FFu) == 0xD800;
}
constexpr bool isLowSurrogate(uint32_t unit) {
    return (unit & ~0x3FFu) == 0xDC00;
}
constexpr bool isPairAt(std::u16string_view text, size_t at) {
    return at + 1 < text.size() && isHighSurrogate(text[at]) && isLowSurrogate(text[at + 1]);
}
constexpr uint32_t codeOfPair(char16_t high, char16_t low) {
    return 0x10000 + ((high & 0x3FF) << 10) + (low & 0x3FF);
}
constexpr char16_t highSurrogateOf(uint32_t code) {
    return char16_t(0xD800 + ((code - 0x10000) >> 10 & 0x3FF));
}
constexpr char16_t lowSurrogateOf(uint32_t code) {
    return char16_t(0xDC00 + (code & 0x3FF));
}

size_t utf8Length(std::string_view bytes);  // in UTF-16 units
void utf8ToUtf16(std::string_view bytes, char16_t* out);

size_t utf16Length(std::u16string_view units);  // in UTF-8 bytes
void utf16ToUtf8(std::u16string_view units, char* out);

constexpr int kMaxUtf8Bytes = 4;

// The length of the sequence that `bytes` starts with; 0 when it is cut short, overlong or no sequence at
// all.
int decodeUtf8Char(std::string_view bytes, uint32_t& code);
// The bytes written, for a code below 0x200000.
int encodeUtf8Char(uint32_t code, char out[kMaxUtf8Bytes]);

}  // namespace ork2::UnicodeUtils
