/*
 * Prepares a run of characters for shaping, in passes that write into its records and boundaries.
 * Case mapping comes first, as it can change the number of records, then analyse(), and then
 * resolveRotation(), which reads the atoms. Direction levels are resolved once over the text of
 * the run and its nested groups together, while the other passes of the analysis treat each group
 * as a run of its own. Atoms are marked before anything else in a run, because words, levels and
 * scripts are settled atom by atom, and kerning in turn needs the scripts.
 */
#include "fonts/layout/text_analysis.h"

#include "fonts/unicode/atoms.h"
#include "fonts/unicode/bidi.h"
#include "foundation/patience.h"

namespace fonts::TextAnalysis {
namespace {

// Flattens nested groups into one list in the order of the records, so that the bidi rules see a
// single text. The pointers hold only while no record is added or removed. A group's own record
// takes the paragraph level.
void listLeaves(GlyphRun& run, uint8_t groupLevel, std::vector<GlyphRecord*>& leaves) {
    for (int i = 0; i < run.count(); ++i) {
        patience::keep();
        if (GlyphRun* group = run[i].group()) {
            run[i].embeddingLevel = run[i].lineLevel = groupLevel;
            listLeaves(*group, groupLevel, leaves);
        } else {
            leaves.push_back(&run[i]);
        }
    }
}

void assignLevels(GlyphRun& run, uint8_t paragraphLevel) {
    std::vector<GlyphRecord*> leaves;
    listLeaves(run, paragraphLevel, leaves);
    std::vector<BidiClass> classes;
    std::vector<char32_t> text;
    for (const GlyphRecord* leaf : leaves) {
        // What is not a character counts as white space, which is neutral and takes its direction
        // from its surroundings.
        classes.push_back(leaf->isCharacter() ? Unicode::bidiClass(leaf->code) : BidiClass::kWS);
        text.push_back(leaf->isCharacter() ? leaf->code : 0);
    }
    const std::vector<uint8_t> levels = resolveBidiLevels(std::move(classes), paragraphLevel, text);
    for (size_t i = 0; i < leaves.size(); ++i) leaves[i]->embeddingLevel = leaves[i]->lineLevel = levels[i];
}

void markAtoms(GlyphRun& run) {
    AtomFinder atoms;
    for (int i = 0; i < run.count(); ++i) {
        patience::keep();
        // The finder is asked about every record, even where the index test alone would decide,
        // since it is given one character at a time and must know those before.
        const bool begins =
            atoms.beginsWith(run[i].isCharacter() ? std::optional(run[i].code) : std::nullopt);
        // The letters that one has become in capitals stay together.
        run.boundary(i).atom = begins && (i == 0 || run.boundary(i).index != run.boundary(i - 1).index);
    }
    // Gives the last atom an end.
    run.boundary(run.count()).atom = true;
}

// Tells whether two neighbours stay in one word. Letters, digits and connectors hold together, a
// letter and a katakana do not, and a line feed stays with the carriage return before it.
bool continuesWord(WordBreakClass before, WordBreakClass after) {
    using enum WordBreakClass;
    const bool alphanumeric = after == kALetter || after == kNumeric;
    switch (before) {
        case kExtendNumLet:
            return after == kExtendNumLet || after == kKatakana || alphanumeric;
        case kKatakana:
            return after == kExtendNumLet || after == kKatakana;
        case kALetter:
        case kNumeric:
            return after == kExtendNumLet || alphanumeric;
        default:
            return before == kCR && after == kLF;
    }
}

// The apostrophe of "don't", the point of "3.5".
bool joinsAround(WordBreakClass before, WordBreakClass middle, WordBreakClass after) {
    using enum WordBreakClass;
    if (before != after) return false;
    if (before == kALetter) return middle == kMidLetter || middle == kMidNumLet;
    return before == kNumeric && (middle == kMidNum || middle == kMidNumLet);
}

void markWords(GlyphRun& run) {
    using enum WordBreakClass;
    WordBreakClass beforeLast = kOther, last = kOther;
    int lastIndex = 0;
    bool afterCharacter = false;
    for (int i = 0; i < run.count(); i = run.nextAtom(i, run.count())) {
        patience::keep();
        const WordBreakClass current = run[i].isCharacter() ? Unicode::wordBreakClass(run[i].code) : kOther;
        // A format or combining character behind another character leaves the remembered classes
        // alone, so the rules look through it to what follows.
        if (afterCharacter && (current == kFormat || current == kExtend)) continue;
        const bool joined = joinsAround(beforeLast, last, current);
        // Whether a middle character joins is known one atom later. In "3.5" the boundary before
        // the point was set when the point was met; the 5 clears it and gets none itself.
        if (joined) run.boundary(lastIndex).word = false;
        run.boundary(i).word = !joined && !continuesWord(last, current);
        beforeLast = last;
        last = current;
        lastIndex = i;
        afterCharacter = run[i].isCharacter();
    }
    run.boundary(run.count()).word = true;
}

std::optional<Script> firstScript(const GlyphRun& run, int start, int end) {
    for (int i = start; i < end; ++i) {
        const Script script = run[i].isCharacter() ? Unicode::script(run[i].code) : Script::kCommon;
        if (script != Script::kCommon) return script;
    }
    return {};
}

// An atom moves as a whole, even where a mark follows a character of the other direction.
void joinLevels(GlyphRun& run) {
    // Runs forward, so that the level of an atom's first record passes on through the whole atom.
    for (int i = 1; i < run.count(); ++i)
        if (!run.boundary(i).atom) run[i].embeddingLevel = run[i - 1].embeddingLevel;
}

// The full stops of these scripts count as common to all.
bool isDanda(const GlyphRecord& record) {
    return record.isCharacter() && (record.code == 0x964 || record.code == 0x965);
}
bool endsWithDanda(Script script) {
    using enum Script;
    constexpr Script kAll[] = {kDevanagari, kBengali, kGurmukhi,  kGujarati, kOriya,
                               kTamil,      kTelugu,  kMalayalam, kKannada,  kSinhala};
    return std::ranges::find(kAll, script) != std::end(kAll);
}

// Common characters take the script of what stands before them. Those at the start take the first
// script found in the run, or Latin if there is none, so digits before a Greek word become Greek.
void assignScripts(GlyphRun& run) {
    Script script = firstScript(run, 0, run.count()).value_or(Script::kLatin);
    std::optional<Script> withDanda;  // the last one before, else the first one behind
    const auto scriptOfDanda = [&](int i) {
        // Searches at most once in a run: the script found, or Devanagari for want of one, is kept
        // until a letter of such a script replaces it.
        for (; !withDanda && i < run.count(); ++i)
            if (run[i].isCharacter() && endsWithDanda(Unicode::script(run[i].code)))
                withDanda = Unicode::script(run[i].code);
        return withDanda ? *withDanda : *(withDanda = Script::kDevanagari);
    };
    for (int i = 0; i < run.count();) {
        patience::keep();
        const int end = run.nextAtom(i, run.count());
        script = firstScript(run, i, end).value_or(script);
        if (endsWithDanda(script)) withDanda = script;
        // A danda behind a Latin word in Bengali text becomes Bengali, yet `script` stays Latin
        // for the common characters after it.
        const Script own = isDanda(run[i]) ? scriptOfDanda(end) : script;
        for (; i < end; ++i) run[i].script = own;
    }
}

// Settles only boundaries on kAuto. Kerning comes on between two characters outside Han and kana;
// boundary 0, with nothing before it, gets kOff.
void resolveKerning(GlyphRun& run) {
    const auto kerns = [](const GlyphRecord& record) {
        using enum Script;
        return record.isCharacter() && record.script != kHan && record.script != kHiragana &&
               record.script != kKatakana;
    };
    for (int i = 0; i < run.count(); ++i) {
        Kerning& kerning = run.boundary(i).kerning;
        if (kerning == Kerning::kAuto)
            kerning = i > 0 && kerns(run[i - 1]) && kerns(run[i]) ? Kerning::kOn : Kerning::kOff;
    }
}

void segment(GlyphRun& run) {
    markAtoms(run);
    markWords(run);
    joinLevels(run);
    assignScripts(run);
    resolveKerning(run);
    for (int i = 0; i < run.count(); ++i)
        if (GlyphRun* group = run[i].group()) segment(*group);
}

}  // namespace

void analyse(GlyphRun& run, uint8_t paragraphLevel) {
    // Levels come first, because segment() then evens them out within each atom.
    assignLevels(run, paragraphLevel);
    segment(run);
    run.buildBoundaryTable();
}

int applyCase(GlyphRun& run, int start, int end, CaseMapping mapping) {
    // The records behind the range stay as many as they were, so `run.count() - rest` remains its
    // end while mapping lengthens it. With 5 records and the range 1 to 3, one letter that becomes
    // two gives 6 - 2 = 4.
    const int rest = run.count() - end;
    for (int i = start; i < run.count() - rest; ++i) {
        GlyphRecord& record = run[i];
        if (!record.isCharacter()) continue;
        const auto map = mapping == CaseMapping::kLower ? Unicode::toLower : Unicode::toUpper;
        const std::u32string mapped = map(record.code, *record.locale);
        const bool changed = mapped.size() > 1 || mapped[0] != record.code;
        // Only a character that the mapping changed counts as a small capital: in "Ab" the A gets
        // kNone and the b kSmallCaps.
        record.caseClass = mapping == CaseMapping::kUpper                  ? CaseClass::kCaps
                           : mapping == CaseMapping::kSmallCaps && changed ? CaseClass::kSmallCaps
                                                                           : CaseClass::kNone;
        run.expandRecord(i, mapped);
        // Steps over the new records, which must not be mapped again.
        i += int(mapped.size()) - 1;
    }
    return run.count() - rest;
}

void resolveRotation(GlyphRun& run, Rotation upright, Rotation other) {
    Rotation ofAtom = other;
    for (int i = 0; i < run.count(); ++i) {
        GlyphRecord& record = run[i];
        // Characters on kAuto inside a group get kNone, whatever holds outside it.
        if (GlyphRun* group = record.group()) resolveRotation(*group, Rotation::kNone, Rotation::kNone);
        if (!record.isCharacter()) continue;
        // The first character decides for the atom, so a mark turns with its base even if its own
        // width differs.
        if (run.boundary(i).atom) {
            const EastAsianWidth width = Unicode::eastAsianWidth(record.code);
            ofAtom = width == EastAsianWidth::kFull || width == EastAsianWidth::kWide ? upright : other;
        }
        if (record.rotation == Rotation::kAuto) record.rotation = ofAtom;
    }
}

}  // namespace fonts::TextAnalysis
