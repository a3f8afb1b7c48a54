// Thai and Lao. Thai fonts without 'GSUB' keep the shifted forms of their marks at customary private codes.
#include "fonts/layout/script_engine.h"

namespace fonts {
namespace {

constexpr char32_t kThaiBlock = 0xE00,
                   kBlockSize = 0x80;  // Lao follows, with the same letters at the same places
constexpr char32_t kSaraAa = 0x32, kSaraAm = 0x33, kFirstTone = 0x48, kLastTone = 0x4B, kNikhahit = 0x4D;

// Letters by their place in the block, which is kept in engineScratch.
constexpr std::string_view kAscenders = "\x1B\x1D\x1F\x2C", kFixedDescenders = "\x0E\x0F\x24\x26";

// These letters have forms at consecutive codes from `first`.
struct Forms {
    std::string_view letters;
    char32_t first;
};
constexpr std::string_view kBelowVowels = "\x38\x39\x3A", kAboveVowels = "\x31\x34\x35\x36\x37\x47\x4D";
constexpr std::string_view kRemovableDescenders = "\x0D\x10", kTones = "\x48\x49\x4A\x4B\x4C",
                           kYamakkan = "\x4E";
constexpr Forms kWithoutDescender[] = {{"\x0D", 0xF70F}, {"\x10", 0xF700}};
constexpr Forms kLowered[] = {{kBelowVowels, 0xF718}, {kTones, 0xF70A}};
constexpr Forms kShiftedLeft[] = {{"\x31\x4D\x47", 0xF710}, {"\x34\x35\x36\x37", 0xF701}, {kTones, 0xF713}};
constexpr Forms kShiftedLeftAndLowered[] = {{kTones, 0xF705}};

// `record` may be null, as the base is before the first letter. A scratch of 0 matches nothing,
// since none of the tables holds a zero byte.
bool isAmong(const GlyphRecord* record, std::string_view letters) {
    return record && letters.find(char(record->engineScratch)) != letters.npos;
}

// The code becomes a glyph here, so letters are recognised by engineScratch instead. Their order
// in the table counts: place 0x35 stands second in its group, so its shifted form is 0xF701 + 1 =
// 0xF702.
void replace(FontError& error, GlyphRecord& record, std::span<const Forms> table) {
    for (const Forms& forms : table)
        if (const size_t at = forms.letters.find(char(record.engineScratch)); at != forms.letters.npos)
            record.code = record.font->glyphFor(error, forms.first + char32_t(at));
}

// Remembers the last base and whether a mark already stands above it. A tone mark moves left over
// a tall base, and down where nothing stands below it, so tone 0x48 becomes 0xF713, 0xF705 or
// 0xF70A; above a vowel on an ordinary base it stays as it is.
void usePositionalForms(GlyphRun& run, int start, int end) {
    GlyphRecord* base = nullptr;
    bool aboveSeen = false;
    for (int i = start; i < end; ++i) {
        GlyphRecord& record = run[i];
        const bool tall = isAmong(base, kAscenders);
        if (isAmong(&record, kBelowVowels)) {
            // A removable descender gives way to the vowel; where the letter keeps its descender,
            // the vowel moves down instead.
            if (isAmong(base, kRemovableDescenders)) replace(run.error, *base, kWithoutDescender);
            if (isAmong(base, kFixedDescenders)) replace(run.error, record, kLowered);
        } else if (isAmong(&record, kTones) || isAmong(&record, kYamakkan)) {
            // Yamakkan is in none of the form tables and never changes; it is tested with the
            // tones so that it does not become the base.
            if (tall && aboveSeen) replace(run.error, record, kShiftedLeft);
            if (tall && !aboveSeen) replace(run.error, record, kShiftedLeftAndLowered);
            if (!tall && !aboveSeen) replace(run.error, record, kLowered);
        } else if (isAmong(&record, kAboveVowels)) {
            aboveSeen = true;
            if (tall) replace(run.error, record, kShiftedLeft);
        } else {
            base = &record;
            aboveSeen = false;
        }
    }
}

// SARA AM is a ring, which goes below the tone marks, and SARA AA.
void splitSaraAm(GlyphRun& run, int start, int i) {
    // Gives 0xE00 for Thai and 0xE80 for Lao, so the same places serve both.
    const char32_t block = run[i].code - kSaraAm;
    run.expandRecord(i, std::u32string{block + kNikhahit, block + kSaraAa});
    // The codes 0xE19 0xE49 0xE33 have become 0xE19 0xE49 0xE4D 0xE32; moving the ring before the
    // tone gives 0xE19 0xE4D 0xE49 0xE32. The search does not go back beyond `start`.
    int place = i;
    while (place > start && run[place - 1].code >= block + kFirstTone &&
           run[place - 1].code <= block + kLastTone)
        --place;
    run.moveRecords(i, i + 1, place);
}

int analyseThai(GlyphRun& run, int start, int rangeEnd) {
    // Each split adds a record, so the end has to move with the run.
    const MovingEnd end(run, rangeEnd);
    for (int i = start; i < end; ++i)
        if (run[i].code == kThaiBlock + kSaraAm || run[i].code == kThaiBlock + kBlockSize + kSaraAm)
            splitSaraAm(run, start, i);
    // Done after splitting, so that new records get their places too. Codes below the block wrap
    // round to large numbers and get 0, as Lao does, so usePositionalForms() leaves both alone.
    for (int i = start; i < end; ++i)
        run[i].engineScratch = run[i].code - kThaiBlock < kBlockSize ? uint8_t(run[i].code - kThaiBlock) : 0;
    return kDefaultEngine.analyse(run, start, end);
}

int shapeThai(GlyphRun& run, int start, int end) {
    // The font of the first record decides for the whole range, which must not be empty. Forms are
    // exchanged one for one, so `end` still holds.
    if (!run[start].font->tables().gsub) usePositionalForms(run, start, end);
    return kDefaultEngine.shape(run, start, end);
}

}  // namespace

const ScriptEngine kThaiEngine = {analyseThai, shapeThai};

}  // namespace fonts
