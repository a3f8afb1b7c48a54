/*
 * Looks up single characters by binary search in sorted tables, and composes sequences. The class
 * and flag functions go through property(), which has Latin-1 in an array and searches the ranges
 * for the rest; mirror and the case functions use mapped(), which returns a character without an
 * entry unchanged. compose() tries its table, then the same sequence taken apart and reordered by
 * decomposeFirst, and at last the arithmetic of Hangul.
 */
#include "fonts/unicode/unicode.h"

#include <algorithm>
#include <array>
#include <span>
#include <string>
#include <vector>

namespace fonts::Unicode {
namespace {

struct CodePair {
    char32_t from, to;
};
struct Composition {
    // Shorter sequences are filled up with zeros on the right: e and a circumflex are
    // 0x0065030200000000.
    uint64_t sequence;  // up to four characters of 16 bits, the first one highest
    char32_t composite;
};
struct SpecialCase {
    char32_t from;
    const char32_t* to;
};

// An entry of a range table is its first code point << 8 | its value.
#include "fonts/unicode/tables.inc"

constexpr SpecialCase kSpecialUpperCase[] = {
#include "fonts/unicode/special_casing.inc"
};

constexpr char32_t kLastCodePoint = 0x10FFFF, kDottedCapitalI = 0x130, kDotlessI = 0x131;
constexpr uint8_t kIgnorable = 1, kSelector = 2;  // the values of kInvisibles

// kNoTrail lies one before the first trailing consonant, so index 0 of the 28 stands for none.
constexpr char32_t kFirstSyllable = 0xAC00, kFirstLead = 0x1100, kFirstVowel = 0x1161, kNoTrail = 0x11A7;
constexpr char32_t kLeads = 19, kVowels = 21, kTrails = 28;

constexpr uint8_t findPropertyRange(std::span<const uint32_t> ranges, char32_t c) {
    // The low byte 0xFF puts the key behind an entry that starts at `c` itself, so the entry
    // before the upper bound is the one that covers `c`. A table has to begin at code point 0, or
    // [-1] could fall outside it.
    return uint8_t(std::upper_bound(ranges.begin(), ranges.end(), c << 8 | 0xFF)[-1]);
}

template <const auto& ranges>
uint8_t property(char32_t c) {
    static constexpr auto kLatin1 = [] {
        std::array<uint8_t, 256> values{};
        for (char32_t i = 0; i < values.size(); ++i) values[i] = findPropertyRange(ranges, i);
        return values;
    }();
    if (c < kLatin1.size()) return kLatin1[c];
    // The limit is checked before the search, because the shift by 8 would push the high bits out
    // of a larger number and find a wrong entry.
    return c > kLastCodePoint ? 0 : findPropertyRange(ranges, c);
}

char32_t mapped(std::span<const CodePair> pairs, char32_t c) {
    const auto found = std::ranges::lower_bound(pairs, c, {}, &CodePair::from);
    return found != pairs.end() && found->from == c ? found->to : c;
}

std::optional<char32_t> composeHangul(std::u32string_view jamo) {
    if (jamo.size() < 2) return {};
    char32_t syllable = jamo[0];
    jamo.remove_prefix(1);
    // The differences are unsigned, so characters below a range wrap round and fail too. U+1100
    // U+1161 U+11A8 gives 0xAC00 here, and the trail adds 1: U+AC01.
    if (syllable - kFirstLead < kLeads && jamo[0] - kFirstVowel < kVowels) {
        syllable = kFirstSyllable + ((syllable - kFirstLead) * kVowels + jamo[0] - kFirstVowel) * kTrails;
        jamo.remove_prefix(1);
    }
    if (graphemeClass(syllable) != GraphemeClass::kLV) return {};
    if (jamo.empty()) return syllable;
    if (jamo.size() == 1 && jamo[0] - kNoTrail < kTrails) return syllable + jamo[0] - kNoTrail;
    return {};
}

// "ê" and a grave are e, circumflex and grave. A dot below comes before what stands above.
std::optional<std::u32string> decomposeFirst(std::u32string_view sequence) {
    static const auto byComposite = [] {
        std::vector<Composition> sorted(std::begin(kCompositions), std::end(kCompositions));
        std::ranges::sort(sorted, {}, &Composition::composite);
        return sorted;
    }();
    constexpr char32_t kDotBelow = 0x323;
    if (sequence.size() < 2) return {};
    std::u32string parts;
    const auto first = std::ranges::lower_bound(byComposite, sequence[0], {}, &Composition::composite);
    if (first != byComposite.end() && first->composite == sequence[0]) {
        for (uint64_t rest = first->sequence; rest; rest <<= 16) parts += char32_t(rest >> 48);
    } else {
        parts += sequence[0];
    }
    parts += sequence.substr(1);
    // "ê" and a dot below are by now e, circumflex, dot, and become e, dot, circumflex. The other
    // marks keep their order.
    std::stable_partition(parts.begin() + 1, parts.end(), [](char32_t c) { return c == kDotBelow; });
    // Nothing when no change was made, or compose would call itself without end.
    return parts == sequence ? std::nullopt : std::optional(parts);
}

}  // namespace

Script script(char32_t c) {
    return Script(property<kScripts>(c));
}

GraphemeClass graphemeClass(char32_t c) {
    const auto value = GraphemeClass(property<kGraphemeClasses>(c));
    // U+AC01 leaves 1, so it has a trail; U+AC1C leaves 0 and stays kLV.
    return value == GraphemeClass::kLV && (c - kFirstSyllable) % kTrails ? GraphemeClass::kLVT : value;
}

LineBreakClass lineBreakClass(char32_t c) {
    return LineBreakClass(property<kLineBreakClasses>(c));
}

WordBreakClass wordBreakClass(char32_t c) {
    return WordBreakClass(property<kWordBreakClasses>(c));
}

BidiClass bidiClass(char32_t c) {
    return BidiClass(property<kBidiClasses>(c));
}

EastAsianWidth eastAsianWidth(char32_t c) {
    return EastAsianWidth(property<kEastAsianWidths>(c));
}

JoiningType joiningType(char32_t c) {
    return JoiningType(property<kJoiningTypes>(c));
}

bool isWhiteSpace(char32_t c) {
    return property<kWhiteSpace>(c);
}

bool isThaiLetter(char32_t c) {
    if (c < 0xE00 || c > 0xEFF) return false;
    const char32_t place = c % 0x80;  // Lao lies as Thai does
    return place != 0x31 && (place < 0x33 || place > 0x3C) && (place < 0x47 || place > 0x4E);
}

bool isMark(char32_t c) {
    const GraphemeClass value = graphemeClass(c);
    // Thai and Lao letters do not count as marks, whatever their class.
    return (value == GraphemeClass::kExtend || value == GraphemeClass::kVirama) && !isThaiLetter(c);
}

bool isDefaultIgnorable(char32_t c) {
    return property<kInvisibles>(c) == kIgnorable;
}

bool isVariationSelector(char32_t c) {
    return property<kInvisibles>(c) == kSelector;
}

bool isEmoji(char32_t c) {
    return property<kEmoji>(c);
}

char32_t mirror(char32_t c) {
    return mapped(kMirrors, c);
}

std::u32string toLower(char32_t c, const Locale& locale) {
    // Outside Turkic languages the dot stays as a mark of its own, so the result has two
    // characters.
    if (c == kDottedCapitalI) return locale.usesTurkicCasing() ? U"i" : U"i\u0307";
    return {c == 'I' && locale.usesTurkicCasing() ? kDotlessI : mapped(kLowerCase, c)};
}

std::u32string toUpper(char32_t c, const Locale& locale) {
    const auto special = std::ranges::lower_bound(kSpecialUpperCase, c, {}, &SpecialCase::from);
    // These go before the plain mapping, which can give only one character.
    if (special != std::end(kSpecialUpperCase) && special->from == c) return special->to;
    return {c == 'i' && locale.usesTurkicCasing() ? kDottedCapitalI : mapped(kUpperCase, c)};
}

std::optional<char32_t> compose(std::u32string_view sequence) {
    uint64_t key = 0;
    int shift = 64;
    for (const char32_t c : sequence) {
        // Refuses a fifth character, a zero, which would look like padding, and what does not fit
        // in 16 bits.
        if (shift == 0 || c == 0 || c > 0xFFFF) return {};
        key |= uint64_t(c) << (shift -= 16);
    }
    const auto found = std::ranges::lower_bound(kCompositions, key, {}, &Composition::sequence);
    if (found != std::end(kCompositions) && found->sequence == key) return found->composite;
    if (const auto inOrder = decomposeFirst(sequence)) return compose(*inOrder);
    return composeHangul(sequence);
}

std::optional<char32_t> nextCodePoint(std::u16string_view text, size_t& index) {
    const auto lowFollows = [&] { return index < text.size() && (text[index] & 0xFC00) == 0xDC00; };
    const char32_t unit = text[index++];
    if ((unit & 0xF800) != 0xD800) return unit;
    // D83D DE00 gives 0x10000 + (0x3D << 10 | 0x200) = U+1F600.
    if (unit < 0xDC00 && lowFollows()) return 0x10000 + ((unit & 0x3FF) << 10 | (text[index++] & 0x3FF));
    while (lowFollows()) ++index;
    // A stray low surrogate has taken those right after it along, so a row of them gives nothing
    // just once.
    return {};
}

}  // namespace fonts::Unicode
