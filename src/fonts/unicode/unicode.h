#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "fonts/unicode/locale.h"

// The properties of characters, as Unicode 5.1 has them: movies were laid out with these, and later versions
// changed old characters. The numbers of the classes are those of tools/fonts/make_unicode_tables.mjs.
namespace fonts {

// clang-format off
// Only the scripts that the engine treats apart are named.
enum class Script : uint8_t {
    kArabic = 1, kArmenian = 2, kBengali = 4, kBopomofo = 5, kBraille = 6, kCanadianAboriginal = 9, kCherokee = 10,
    kCyrillic = 13, kDevanagari = 14, kEthiopic = 16, kGeorgian = 17, kGreek = 20, kGujarati = 21, kGurmukhi = 22,
    kHangul = 23, kHan = 24, kHebrew = 26, kHiragana = 27, kKatakana = 30, kKhmer = 32, kKannada = 33, kLao = 34,
    kLatin = 35, kMalayalam = 38, kMongolian = 39, kMyanmar = 40, kOgham = 42, kOriya = 43, kRunic = 47,
    kSinhala = 49, kSyriac = 51, kTamil = 55, kTelugu = 56, kThaana = 59, kThai = 60, kTibetan = 61, kLycian = 71,
    kCommon = 126, kUnresolved = 127,
};
enum class GraphemeClass : uint8_t {
    kOther, kCR, kLF, kControl, kExtend, kL, kV, kT, kLV, kLVT, kVirama, kConsonant, kPrepend,
};
enum class LineBreakClass : uint8_t {
    kOP, kCL, kQU, kGL, kNS, kEX, kSY, kIS, kPR, kPO, kNU, kAL, kID, kIN, kHY, kBA, kBB, kB2, kZW, kCM, kWJ, kH2,
    kH3, kJL, kJV, kJT, kAI, kBK, kCB, kCR, kLF, kNL, kSA, kSG, kSP, kXX,
};
enum class WordBreakClass : uint8_t {
    kExtendNumLet, kFormat, kKatakana, kALetter, kMidLetter, kMidNum, kNumeric, kOther, kCR, kLF, kExtend,
    kMidNumLet, kNewline,
};
enum class BidiClass : uint8_t {
    kAL, kAN, kB, kBN, kCS, kEN, kES, kET, kL, kLRE, kLRO, kNSM, kON, kPDF, kR, kRLE, kRLO, kS, kWS,
};
// clang-format on
enum class EastAsianWidth : uint8_t { kAmbiguous, kFull, kHalf, kNeutral, kNarrow, kWide };
enum class JoiningType : uint8_t { kNone, kCausing, kTransparent, kDual, kLeft, kRight };

constexpr char32_t kSoftHyphen = 0xAD, kNonJoiner = 0x200C, kJoiner = 0x200D;
constexpr char32_t kTextSelector = 0xFE0E, kEmojiSelector = 0xFE0F;

namespace Unicode {

// Beyond U+10FFFF each gives the value 0.
Script script(char32_t c);
GraphemeClass graphemeClass(char32_t c);
LineBreakClass lineBreakClass(char32_t c);
WordBreakClass wordBreakClass(char32_t c);
BidiClass bidiClass(char32_t c);
EastAsianWidth eastAsianWidth(char32_t c);
JoiningType joiningType(char32_t c);
bool isWhiteSpace(char32_t c);
bool isThaiLetter(char32_t c);        // or a Lao one: all but the signs above and below, and the vowel am
bool isMark(char32_t c);              // belongs to the letter before it
bool isDefaultIgnorable(char32_t c);  // but for the variation selectors
bool isVariationSelector(char32_t c);
bool isEmoji(char32_t c);  // of today: shown in colour unless a selector asks for a plain sign

constexpr bool isLineSeparator(char32_t c) {
    return c == '\n' || c == '\r' || c == 0x85 || c == 0x2028 || c == 0x2029;
}

char32_t mirror(char32_t c);

// One to three characters.
std::u32string toLower(char32_t c, const Locale& locale);
std::u32string toUpper(char32_t c, const Locale& locale);

// The one character whose full canonical decomposition is `sequence`.
std::optional<char32_t> compose(std::u32string_view sequence);

// Advances `index`, which is inside the text, by at least one. Nothing for surrogates that are no pair.
std::optional<char32_t> nextCodePoint(std::u16string_view text, size_t& index);

}  // namespace Unicode
}  // namespace fonts
