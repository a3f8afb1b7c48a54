// Burmese and its sisters. A syllable is one atom. Fonts of the later convention ("mym2") expect its parts in
// the order in which they are written; earlier ones put them there themselves.
#include "fonts/layout/script_engine.h"

namespace fonts {
namespace {

using namespace Shaping;

// The order of the values is the order of the signs after reorderMyanmar has sorted by them, so a
// new place must be put where its glyphs are to stand.
enum Place : uint8_t {  // in engineScratch
    kVowelBefore,
    kMedialBefore,
    kBase,
    kAfterBase,
    kAboveThoseBelow,
    kBelow,
    kAfterThoseBelow,
};

constexpr Tag kCurrent = tag("mym2"), kEarlier = tag("mymr");
constexpr char32_t kDotBelow = 0x1037, kVirama = 0x1039, kAsat = 0x103A, kMedialRa = 0x103C;

bool isOneOf(char32_t c, std::u32string_view list) {
    return list.find(c) != list.npos;
}
bool isVowelBefore(char32_t c) {
    return c == 0x1031 || c == 0x1084;
}
bool isVowelBelow(char32_t c) {
    return isOneOf(c, U"\u102F\u1030\u1058\u1059");
}
bool isAnusvara(char32_t c) {
    return c == 0x1032 || c == 0x1036;
}

// A first consonant with both is the kinzi, which stands above the next one.
int endOfKinzi(const GlyphRun& run, int start, int end) {
    // More than three records are required so that a base remains behind the kinzi; findPlaces
    // writes to run[base] without testing it. For U+1004 U+103A U+1039 U+1000 the result is start
    // + 3, the last of the four.
    const bool isKinzi = end - start > 3 && isOneOf(run[start].code, U"\u1004\u101B\u105A") &&
                         run[start + 1].code == kAsat && run[start + 2].code == kVirama;
    return isKinzi ? start + 3 : start;
}

// Gives each record of one syllable its place. U+1000 U+103C U+1031 U+102F U+1036 gets base,
// medial before, vowel before, below and above those below, which sorts to U+1031 U+103C U+1000
// U+1036 U+102F.
void findPlaces(GlyphRun& run, int start, int end) {
    const int base = endOfKinzi(run, start, end);
    // The kinzi is typed before its base but sorts behind it, and ahead of the other signs there,
    // because the sort is stable.
    for (int i = start; i < base; ++i) run[i].engineScratch = kAfterBase;
    run[base].engineScratch = kBase;
    // This only moves forward: the first vowel below opens kBelow, and the first other sign behind
    // it, except those handled by the branches above, closes it for the rest of the syllable.
    Place place = kAfterBase;
    for (int i = base + 1; i < end; ++i) {
        const char32_t c = run[i].code;
        if (isVowelBelow(c) && place == kAfterBase) place = kBelow;
        // A selector must stay next to the character it modifies, so it goes where that one goes.
        // There is always a record before it, as the loop begins behind the base.
        if (Unicode::isVariationSelector(c)) {
            run[i].engineScratch = run[i - 1].engineScratch;
        } else if (isVowelBefore(c) || c == kMedialRa) {
            run[i].engineScratch = c == kMedialRa ? kMedialBefore : kVowelBefore;
        } else if (place == kBelow && isAnusvara(c)) {
            run[i].engineScratch = kAboveThoseBelow;
        } else {
            if (place == kBelow && !isVowelBelow(c)) place = kAfterThoseBelow;
            run[i].engineScratch = place;
        }
    }
}

// Only the codes change places; the other fields stay with their records.
int analyseMyanmar(GlyphRun& run, int start, int end) {
    // Both orders are typed; fonts know this one.
    for (int i = start; i + 1 < end; ++i)
        if (run[i].code == kAsat && run[i + 1].code == kDotBelow) std::swap(run[i].code, run[i + 1].code);
    for (int i = start; i < end; i = run.nextAtom(i, end)) findPlaces(run, i, run.nextAtom(i, end));
    return defaultAnalyse(run, start, end, LigatureLevel::kCommon);
}

// Permutes the records of one syllable without changing their number, so the caller's indices stay
// valid. Equal places keep their typed order.
void reorderMyanmar(GlyphRun& run, int start, int end) {
    std::vector<GlyphRecord> syllable;
    for (int i = start; i < end; ++i) syllable.push_back(run[i]);
    std::ranges::stable_sort(syllable, {}, &GlyphRecord::engineScratch);
    for (int i = start; i < end; ++i) run[i] = std::move(syllable[i - start]);
}

int shapeMyanmar(GlyphRun& run, int start, int end) {
    static constexpr Feature kLetters[] = {{tag("ccmp")}, {tag("locl")}, kVertical};
    static constexpr Feature kForms[] = {{tag("rphf"), isOneAtom},
                                         {tag("pref"), isOneAtom},
                                         {tag("blwf"), isOneAtom},
                                         {tag("pstf"), isOneAtom}};
    static constexpr Feature kPositionings[] = {{tag("abvm")}, {tag("blwm")}, {tag("mark")},
                                                {tag("mkmk")}, kKerning,      {tag("dist")}};
    const bool isCurrent = run[start].font->hasScript(run.error, LayoutTable::kSubstitution, kCurrent);
    const Tag script = isCurrent ? kCurrent : kEarlier;
    const auto substitute = [&](std::span<const Feature> features) {
        // Substitutions change the number of records, so each call must begin with the end that
        // the last one gave.
        end = applyLayoutFeatures(run, start, end, LayoutTable::kSubstitution, script, features);
    };
    substitute(kLetters);
    std::vector<Feature> presentation = {{tag("calt")}, {tag("rclt")}};
    if (isCurrent) {
        for (int i = start; i < end; i = run.nextAtom(i, end)) reorderMyanmar(run, i, run.nextAtom(i, end));
        // One call for each feature, so that the lookups of one have gone over the whole range
        // before those of the next begin.
        for (const Feature& form : kForms) substitute({&form, 1});
        presentation.insert(presentation.end(), {{tag("pres")}, {tag("abvs")}, {tag("blws")}, {tag("psts")}});
    }
    addDigitFeatures(presentation, run, start, end);
    addLigatureFeatures(presentation);
    // Without "mym2" nothing is reordered here and the four forms are not asked for.
    if (!isCurrent) return applyFeatures(run, start, end, script, presentation, kPositionings);
    substitute(presentation);
    return positionSigns(run, start, end, script, kPositionings);
}

}  // namespace

const ScriptEngine kMyanmarEngine = {analyseMyanmar, shapeMyanmar};

}  // namespace fonts
