/*
 * Decides where a line may be wrapped and where a word ends for the caret. The choice depends on
 * the movie version, the font's language and the two characters at the gap: simple tests for
 * blanks and hyphens, tables of characters that cling to a neighbour, or the system's word finder
 * for scripts written without blanks. LineBreakTest answers for one line at a time and remembers
 * the words it found there, so begin has to be called before any question and again when the line
 * has changed.
 */
#include "text/classic/lines/line_breaks.h"

#include <algorithm>
#include <span>
#include <string>

#include "foundation/strings/utf.h"
#include "platform/host/font.h"
#include "text/classic/field_definition.h"
#include "text/classic/lines/text_units.h"
#include "text/classic/text_field.h"

namespace {

// A range of codes, both ends included. A single code converts to one by itself, so the tables can
// mix both forms.
struct Codes {
    constexpr Codes(char16_t only) : first(only), last(only) {}
    constexpr Codes(char16_t first, char16_t last) : first(first), last(last) {}

    char16_t first, last;
};
using CodeSet = std::span<const Codes>;  // ascending

bool isIn(CodeSet set, char16_t code) {
    // Finds the first range that does not end before the code; that one holds it or none does.
    // Among the closers, 0x17D8 and 0x17D5 both lead to 0x17D6 to 0x17DA, but 0x17D5 lies below
    // its start. This needs ranges that ascend and do not overlap.
    const auto found = std::ranges::lower_bound(set, code, {}, &Codes::last);
    return found != set.end() && found->first <= code;
}

// What clings to its neighbour.
struct BreakRules {
    // No break comes behind an opener or before a closer.
    CodeSet openers, closers;
    // These cling to digits alone: a prefix to the digit behind it, a suffix to the digit before
    // it.
    CodeSet prefixes, suffixes;  // of numbers
};

// clang-format off
constexpr Codes kOpeners[] = {
    0x0028, 0x005B, 0x007B, 0x00A0, 0x0F0C, 0x0F3A, 0x0F3C, 0x169B, 0x2007, 0x2011, 0x201A, 0x201E, 0x202F,
    0x2045, 0x207D, 0x208D, 0x2329, 0x3008, 0x300A, 0x300C, 0x300E, 0x3010, 0x3014, 0x3016, 0x3018, 0x301A,
    0x301D, 0xFD3E, 0xFE35, 0xFE37, 0xFE39, 0xFE3B, 0xFE3D, 0xFE3F, 0xFE41, 0xFE43, 0xFE59, 0xFE5B, 0xFE5D,
    0xFEFF, 0xFF08, 0xFF3B, 0xFF5B, 0xFF62};
// Codes such as 0x00A0, 0x2011 and 0xFEFF are openers as well, which forbids a break on both sides
// of them. The small kana are here because they may not begin a line.
constexpr Codes kClosers[] = {
    0x0021, 0x0029, 0x002C, 0x002E, 0x003A, 0x003B, 0x003F, 0x005D, 0x007D, 0x00A0, 0x0589, 0x0E5A, 0x0E5B,
    0x0F0C, 0x0F3B, 0x0F3D, 0x169C, 0x17D4, {0x17D6, 0x17DA}, 0x2007, 0x2011, 0x202F, 0x203C, 0x2044, 0x2046,
    0x207E, 0x208E, 0x232A, 0x3001, 0x3002, 0x3005, 0x3009, 0x300B, 0x300D, 0x300F, 0x3011, 0x3015, 0x3017,
    0x3019, 0x301B, 0x301C, 0x301E, 0x301F, 0x3041, 0x3043, 0x3045, 0x3047, 0x3049, 0x3063, 0x3083, 0x3085,
    0x3087, 0x308E, {0x309B, 0x309E}, 0x30A1, 0x30A3, 0x30A5, 0x30A7, 0x30A9, 0x30C3, 0x30E3, 0x30E5, 0x30E7,
    0x30EE, 0x30F5, 0x30F6, 0x30FB, 0x30FD, 0xFD3F, 0xFE36, 0xFE38, 0xFE3A, 0xFE3C, 0xFE3E, 0xFE40, 0xFE42,
    0xFE44, 0xFE50, 0xFE52, {0xFE54, 0xFE57}, 0xFE5A, 0xFE5C, 0xFE5E, 0xFEFF, 0xFF01, 0xFF09, 0xFF0C, 0xFF0E,
    0xFF1A, 0xFF1B, 0xFF1F, 0xFF3D, 0xFF5D, 0xFF61, {0xFF63, 0xFF65}, {0xFF67, 0xFF70}, 0xFF9E, 0xFF9F};
constexpr Codes kPrefixes[] = {
    0x0024, 0x002B, 0x002D, 0x005C, 0x00A3, 0x00A4, 0x00A5, 0x00B1, 0x09F2, 0x09F3, 0x0E3F, 0x17DB,
    {0x20A0, 0x20A6}, {0x20A8, 0x20AF}, 0x2116, 0x2212, 0x2213, 0xFE69, 0xFF04, 0xFFE1, 0xFFE5, 0xFFE6};
constexpr Codes kSuffixes[] = {
    0x0025, 0x00A2, 0x00B0, {0x2030, 0x2037}, 0x20A7, 0x2103, 0x2109, 0x2126, 0xFE6A, 0xFF05, 0xFFE0};

// Those that all scripts use.
constexpr Codes kOpeningQuotes[] = {0x00AB, 0x2018, 0x201C, 0x2039};
// The quotes are not part of the rule tables: wrapping tests them separately, while isBreakAfter
// lets a word end beside them.
constexpr Codes kClosingQuotes[] = {0x00BB, 0x2019, 0x201D, 0x203A};

// Shift-JIS, the lead byte high.
constexpr Codes kLegacyOpeners[] = {
    0x0024, 0x0028, 0x005B, 0x005C, 0x007B, 0x00A2, 0x8165, 0x8167, 0x8169, 0x816B, 0x816D, 0x816F, 0x8171,
    0x8173, 0x8175, 0x8177, 0x8179, 0x818F, 0x8190, 0x8192};
constexpr Codes kLegacyClosers[] = {
    0x0021, 0x0025, 0x0029, 0x002C, 0x002E, 0x003F, 0x005D, 0x007D, 0x00A1, {0x00A3, 0x00B0}, 0x00DE, 0x00DF,
    {0x8141, 0x814B}, {0x8152, 0x8155}, 0x8158, 0x815B, 0x8166, 0x8168, 0x816A, 0x816C, 0x816E, 0x8170, 0x8172,
    0x8174, 0x8176, 0x8178, 0x817A, {0x818B, 0x818E}, 0x8191, 0x8193, 0x81F1, 0x829F, 0x82A1, 0x82A3, 0x82A5,
    0x82A7, 0x82C1, 0x82E1, 0x82E3, 0x82E5, 0x82EC, 0x8340, 0x8342, 0x8344, 0x8346, 0x8348, 0x8362, 0x8383,
    0x8385, 0x8387, 0x838E, 0x8395, 0x8396};
constexpr Codes kLegacyPrefixes[] = {0x8160, {0x818F, 0x8192}, 0x8197, {0x81E5, 0x81E8}};
constexpr Codes kLegacySuffixes[] = {{0x818B, 0x818E}, 0x8193, {0x879F, 0x87B5}, {0x87BD, 0x87C1}};
// clang-format on

constexpr BreakRules kUnicodeRules{kOpeners, kClosers, kPrefixes, kSuffixes};
constexpr BreakRules kLegacyRules{kLegacyOpeners, kLegacyClosers, kLegacyPrefixes, kLegacySuffixes};

// For example, `$` and `5` stay together, as do `5` and `%`, but by the Unicode rules a break may
// come between `$` and an ideograph.
bool allows(const BreakRules& rules, char16_t before, char16_t after) {
    auto isDigit = [](char16_t code) { return code >= u'0' && code <= u'9'; };
    return !isIn(rules.openers, before) && !isIn(rules.closers, after) &&
           !(isDigit(after) && isIn(rules.prefixes, before)) &&
           !(isDigit(before) && isIn(rules.suffixes, after));
}

// Of the scripts that put blanks between words: from Latin to Sinhala, Georgian, Amharic, Cherokee,
// Mongolian, Berber and others, and the forms of Hebrew and Arabic letters.
bool isNarrow(char16_t code) {
    // The range up to 0x22FF includes general punctuation, so curly quotes are narrow. The last
    // range stops short of 0xFEFF, which therefore goes by the tables.
    constexpr Codes kNarrow[] = {{0, 0x0DFF},      {0x10A0, 0x10FF}, {0x1200, 0x177F}, {0x1800, 0x18FF},
                                 {0x1C80, 0x22FF}, {0x2C00, 0x2DFF}, {0xA4D0, 0xA82F}, {0xAB00, 0xABBF},
                                 {0xFB1D, 0xFDFF}, {0xFE70, 0xFEFE}};
    return isIn(kNarrow, code);
}

// Letters of Thai, Lao, Tibetan, Burmese, Khmer and their relatives. Where their words begin the system
// knows.
bool joinsWords(char16_t code) {
    constexpr Codes kJoined[] = {{0x0E00, 0x109F}, {0x1780, 0x17FF}, {0x1950, 0x19FF},
                                 {0x1A20, 0x1AAF}, {0xA9E0, 0xA9FF}, {0xAA60, 0xAADF}};
    return code >= kJoined[0].first && isIn(kJoined, code);  // most texts have none
}

// All between blanks, such as a quotation mark or a name in Latin letters beside a Thai word.
bool standsBesideWords(char16_t code) {
    return joinsWords(code) || (code > u' ' && isNarrow(code));
}

bool separates(char16_t code) {
    return code == u' ' || code == u'-';
}

bool isShiftJis(const TextField& field, const TextCell& cell) {
    return field.formats[cell.format].styleFlags & TextFormatRecord::kShiftJis;
}

}  // namespace

bool isBreakOpportunity(char16_t before, char16_t after) {
    // Between two narrow characters a blank or hyphen on either side is enough. One wide character
    // is enough to bring in the tables, so a break may come between a Latin letter and an
    // ideograph.
    if (isNarrow(before) && isNarrow(after)) return separates(before) || separates(after);
    return allows(kUnicodeRules, before, after);
}

bool isBreakOpportunityMbcs(char16_t before, char16_t after, bool useTables) {
    // Two ASCII characters skip the tables even when these are asked for.
    if (!useTables || (before < 0x80 && after < 0x80) || !isDoubleByteSystem()) return separates(before);
    return allows(kLegacyRules, before, after);
}

LineBreakTest::LineBreakTest(const TextField& field) : field_(field), hasLanguage_(fontLanguageCode(field)) {}

// Must come before the other calls, as line_ is null until then. Emptying the starts forces a new
// search, since the old answers may belong to other text.
void LineBreakTest::begin(int32_t line) {
    index_ = line;
    line_ = &field_.line(line);
    words_.starts.clear();
}

// The character at `offset` has to be one that stands beside words; otherwise the gathered text
// may not reach it. Answers are kept for a whole stretch, so asking cell by cell seldom calls the
// system.
bool LineBreakTest::beginsJoinedWord(int32_t offset) const {
    constexpr int32_t kMostAtOnce = 256;  // few sentences are so long, and each line asks anew
    auto& [begin, starts] = words_;
    if (offset < begin || offset - begin >= std::ssize(starts)) {
        begin = offset;
        while (begin > 0 && standsBesideWords(line_->cells[begin - 1].code)) --begin;
        // Long stretches are cut into blocks counted from their beginning. In one that begins at
        // 0, offset 300 gives 300 - 44 = 256, so the block covers 256 to 511 and `offset` is
        // within it.
        begin = offset - (offset - begin) % kMostAtOnce;
        // The last word may go on in the next line, as lines were broken before.
        std::u16string text;
        int32_t at = begin;
        // Lines after the first are read from their beginning, hence `at = 0` in the step.
        for (int32_t index = index_; index < field_.lineCount(); ++index, at = 0) {
            const std::vector<TextCell>& cells = field_.line(index).cells;
            while (at < std::ssize(cells) && standsBesideWords(cells[at].code) &&
                   std::ssize(text) < kMostAtOnce)
                text += cells[at++].code;
            // Stopping inside a line means that the stretch has ended or the block is full; only a
            // line used up to its end leads on to the next.
            if (at < std::ssize(cells)) break;
        }
        starts = host::findLineBreaks(text.data(), int(text.size()));
    }
    return starts[offset - begin];
}

// The rules are tried from the most specific to the most general, and the first that applies
// decides. `offset` must be an existing cell; at the end of the line `after` is 0, which counts as
// narrow.
bool LineBreakTest::operator()(int32_t offset) const {
    const TextLine& line = *line_;
    const TextCell& cell = line.cells[offset];
    const char16_t before = cell.code,
                   after = offset + 1 < line.cellCount() ? line.cells[offset + 1].code : 0;
    // Cells that form one unit must stay on one line, whatever the later rules would allow.
    if (!beginsUnit(field_, line.cells, offset + 1)) return false;
    const int version = field_.movieVersion();
    if (version < 6) return isBreakOpportunityMbcs(before, after, isShiftJis(field_, cell));
    // One letter of a joined script is enough here, so a quotation mark beside a Thai word also
    // goes by the system's answer.
    if ((joinsWords(before) || joinsWords(after)) && standsBesideWords(before) && standsBesideWords(after))
        return beginsJoinedWord(offset + 1);
    if (!hasLanguage_) return separates(before);
    if (isNarrow(before) && isNarrow(after)) {
        const bool endsQuote = isIn(kClosingQuotes, before) && isIn(kOpeningQuotes, after);
        // With an ideograph before it, a closing quote may be parted from an opening one that
        // follows; with a Latin letter before it, it may not. At offset 0 there is no earlier cell
        // to look at.
        if (endsQuote && offset && !isNarrow(line.cells[offset - 1].code)) return true;
        // Version 8 no longer breaks before a hyphen: in `a-b`, version 7 may break on both sides
        // of it, version 8 only behind it.
        return separates(before) || (version >= 8 ? after == u' ' : separates(after));
    }
    // A word ends beside its quotation marks, a line does not.
    return !isIn(kOpeningQuotes, before) && !isIn(kClosingQuotes, after) && isBreakOpportunity(before, after);
}

// An index outside the text gives false. From version 6 on, so does the last character, as nothing
// follows it.
bool isBreakAfter(const TextField& field, int32_t index) {
    const TextCell* cell = field.cellAt(index);
    if (!cell) return false;
    const TextCell* next = field.cellAt(index + 1);
    const int version = field.movieVersion();
    if (version < 6) {
        // Either neighbour being Shift-JIS is enough for the tables, whereas wrapping asks about
        // the first alone.
        return isBreakOpportunityMbcs(cell->code, next ? next->code : 0,
                                      next && (isShiftJis(field, *cell) || isShiftJis(field, *next)));
    }
    if (!next || !beginsUnit(field, index + 1)) return false;
    // Both characters must be of joined scripts here; with one Latin neighbour the general rules
    // below decide.
    if (joinsWords(cell->code) && joinsWords(next->code)) {
        const TextPosition at = field.findLineOfChar(index);
        LineBreakTest words(field);
        words.begin(at.line);
        return words.beginsJoinedWord(at.offset + 1);
    }
    if (!fontLanguageCode(field)) return separates(cell->code);
    // From version 10 on the following character is ignored, a plain letter standing in for it. An
    // ideograph before the full stop 0x3002 thus ends a word in version 10 but not in version 9,
    // and a letter before a blank does so in version 9 but not in version 10.
    return isBreakOpportunity(cell->code, version < 10 ? next->code : u'a');
}
