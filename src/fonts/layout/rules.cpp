/*
 * Sorts atoms into classes and looks up the room that justification may give them, once for text
 * with spaces between words and once for East Asian text. An atom is first classified from its
 * characters; its class then yields the spacing of its own width, and its class with a neighbour's
 * the room between them. Class numbers from 5 up overlap between the two sets of rules, so a class
 * must go back to the rules that gave it. The spacings are handed out as pointers to constants, or
 * to a member of the space rules that lives only as long as they do.
 */
#include "fonts/layout/rules.h"

namespace fonts {
namespace {

constexpr int32_t kHalf = kFix11One / 2;
constexpr Spacing kNoWidth = {0, 0, 0, 0}, kOwnWidth = {0, kFix11One, kFix11One, kFix11One};

namespace spaces {

enum Class : uint8_t { kWordSpace = 5, kOtherSpace, kFrenchFull, kFrenchThin };

// A word space may shrink to half its natural width and stretch to one and a half times that. A
// thin space, with all three factors equal, does neither.
constexpr Spacing kWordSpacing = {0, kHalf, kFix11One, kFix11One + kHalf},
                  kThinSpacing = {0, kHalf, kHalf, kHalf};
// Above the 0 of word spaces, which therefore give way before letters do.
constexpr int kLetterPriority = 2;

// French sets a space inside guillemets and before tall punctuation.
Class frenchClass(char32_t before, char32_t after) {
    if (before == U'«' || after == U'»' || after == ':') return kFrenchFull;
    return after == ';' || after == '!' || after == '?' ? kFrenchThin : kWordSpace;
}

}  // namespace spaces

namespace east_asian {

// 5-7 opening brackets, 8-10 closing ones, 11-12 commas, 13-14 full stops, 15 middle dots, 16 colons, 17 !
// and ?, 18 dashes, 19 currency, 20 units, 23 hiragana, 24 katakana, 26 wide digits, 27 digits.
constexpr uint8_t kFirstOpening = 5, kLastOpening = 7, kDash = 18, kIdeographicSpace = 21, kSmallKana = 22,
                  kIdeograph = 25, kWestern = 28, kSpace = 29;

enum Orientation : uint8_t {
    kBoth,
    kHorizontal,
    kVertical
};  // in the other one the character is an ideograph
using enum PunctuationWidth;

// A range runs up to the first character of the next, so the table must be sorted.
struct ClassRange {
    char32_t first;
    uint8_t value;
    Orientation validIn = kBoth;
};
struct Punctuation {
    char32_t code;
    PunctuationWidth horizontal, vertical;
};

#include "fonts/layout/east_asian_tables.inc"

// Folds the 30 classes into the rows and columns of kPairs. Hiragana, katakana and ideographs (23
// to 25), for instance, share group 2 with kGroupClass.
constexpr uint8_t kGroupOfClass[] = {0, 1, 0, 0,  2,  3,  3,  3,  4, 4, 4, 5,  5, 6, 6,
                                     7, 8, 9, 10, 11, 12, 13, 14, 2, 2, 2, 15, 1, 1, 0};

// The nibbles of kPairs count from 1.
constexpr Spacing kSpacings[] = {{0, 0, 0, 2048},   {0, 0, 0, 1024},    {0, 256, 512, 1024},
                                 {1, 0, 512, 512},  {0, 0, 1024, 1024}, {2, 0, 1024, 1024},
                                 {3, 0, 1024, 1024}};

}  // namespace east_asian
}  // namespace

SpaceRules::SpaceRules(const Locale& locale) : french_(locale.language == "fr") {
    if (french_) style = JustificationStyle::kPushOutOnly;
    // Thai and Lao put no spaces between words, so there the letters themselves may move apart.
    // Elsewhere all three factors are 0, and pairSpacing() gives null.
    setLetterSpacing(0, 0, locale.language == "th" || locale.language == "lo" ? kFix11One : 0);
}

void SpaceRules::setLetterSpacing(int32_t minimum, int32_t natural, int32_t maximum) {
    letterSpacing_ = {spaces::kLetterPriority, minimum, natural, maximum};
}

// Must run while the records still hold characters, since mapping puts glyph numbers into `code`.
uint8_t SpaceRules::classify(GlyphRun& run, int start, int end, bool) const {
    using namespace spaces;
    const char32_t c = run[start].code;
    if (Unicode::isLineSeparator(c)) return kLineEndClass;
    if (c == '\t') return kTabClass;
    if (end - start > 1 || !Unicode::isWhiteSpace(c)) return kNoClass;
    if (c != ' ') return kOtherSpace;
    if (!french_) return kWordSpace;
    const auto character = [&](int i) {
        // The 0 for a missing neighbour, or one that is no character, matches no punctuation.
        return i >= 0 && i < run.count() && run[i].isCharacter() ? run[i].code : 0;
    };
    const Class space = frenchClass(character(start - 1), character(end));
    BreakOpportunity& after = run.boundary(end).breakOpportunity;
    // Keeps a line from ending between « and its word, or from beginning with a question mark.
    // Only an undecided boundary is changed.
    if (space != kWordSpace && after == BreakOpportunity::kAuto) after = BreakOpportunity::kNone;
    return space;
}

const Spacing* SpaceRules::classSpacing(uint8_t own) const {
    using namespace spaces;
    switch (own) {
        case kLineEndClass:
            return &kNoWidth;
        case kWordSpace:
            return &kWordSpacing;
        case kOtherSpace:
        case kFrenchFull:
            return &kOwnWidth;
        case kFrenchThin:
            return &kThinSpacing;
        default:
            return nullptr;
    }
}

const Spacing* SpaceRules::pairSpacing(uint8_t, uint8_t neighbour, bool) const {
    const bool isNothing = !letterSpacing_.minimum && !letterSpacing_.natural && !letterSpacing_.maximum;
    // No letter spacing goes next to the end of a line or paragraph, where it would keep the last
    // letter off the margin.
    return isNothing || neighbour == kLineEndClass || neighbour == kParagraphEndClass ? nullptr
                                                                                      : &letterSpacing_;
}

PunctuationWidth EastAsianRules::punctuationWidth(char32_t c, bool vertical) const {
    using namespace east_asian;
    const auto found = std::ranges::lower_bound(kPunctuation, c, {}, &Punctuation::code);
    if (found == std::end(kPunctuation) || found->code != c) return PunctuationWidth::kFull;
    return vertical ? found->vertical : found->horizontal;
}

uint8_t EastAsianRules::classify(GlyphRun& run, int start, int end, bool vertical) const {
    using namespace east_asian;
    // Finds the first range that starts after the character and steps back by one: with ranges
    // from 0, 10 and 20, 15 belongs to that from 10. The table has to start at 0, or the step
    // could lead out in front of it.
    const ClassRange& range =
        std::ranges::upper_bound(kClassRanges, char32_t(run[start].code), {}, &ClassRange::first)[-1];
    if (range.validIn == (vertical ? east_asian::kHorizontal : east_asian::kVertical)) return kIdeograph;
    return range.value == kSpace && end - start > 1 ? kWestern : range.value;
}

const Spacing* EastAsianRules::classSpacing(uint8_t own) const {
    if (own == kLineEndClass) return &kNoWidth;
    return own == east_asian::kIdeographicSpace || own == east_asian::kSpace ? &kOwnWidth : nullptr;
}

const Spacing* EastAsianRules::pairSpacing(uint8_t own, uint8_t neighbour, bool neighbourIsLeft) const {
    using namespace east_asian;
    // Classes without a group, such as kTabClass, would index beyond the table.
    if (std::max(own, neighbour) >= std::size(kGroupOfClass)) return nullptr;
    const uint8_t mine = kGroupOfClass[own], other = kGroupOfClass[neighbour];
    // Rows are for the left atom and columns for the right one. The high nibble is the left atom's
    // room, the low one the right atom's: 0x30 gives the left one kSpacings[2] and the right one
    // nothing.
    const int number = neighbourIsLeft ? kPairs[other][mine] & 0xF : kPairs[mine][other] >> 4;
    return number ? &kSpacings[number - 1] : nullptr;
}

bool wantsPushIn(uint8_t next, uint8_t last) {
    using namespace east_asian;
    // The classes of SpaceRules, 5 to 8, lie within the range for `last`, so a line that ends with
    // a space passes too; renumbering either set would change that.
    return (next >= kFirstOpening && next <= kLastOpening) || (last >= kFirstOpening && last <= kDash) ||
           last == kSmallKana;
}

}  // namespace fonts
