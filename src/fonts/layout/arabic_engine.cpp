// Arabic: each letter takes the form that its neighbours ask for.
#include "fonts/layout/script_engine.h"

namespace fonts {
namespace {

using namespace Shaping;

enum Form : uint8_t { kIsolated, kInitial, kMedial, kFinal, kNoForm };  // in engineScratch

// A test for a range of glyphs. It keeps a feature to the letters whose form was set in
// analyseArabic.
template <Form form>
constexpr auto hasForm = everyGlyphHas<&GlyphRecord::engineScratch, uint8_t(form)>;

// Goes through once and corrects the letter before when the next one joins it. Three letters that
// join both ways become isolated; then initial, final; then initial, medial, final.
int analyseArabic(GlyphRun& run, int start, int end) {
    GlyphRecord* open = nullptr;  // the last letter, if it can join the next
    for (int i = start; i < end; ++i) {
        const JoiningType type = Unicode::joiningType(run[i].code);
        // Marks leave the open letter as it is, so letters join across them.
        if (type == JoiningType::kTransparent) {
            run[i].engineScratch = kNoForm;
            continue;
        }
        const bool bothWays = type == JoiningType::kCausing || type == JoiningType::kDual;
        const bool joins = open && (bothWays || type == JoiningType::kRight);
        // An open letter is so far either isolated or final. Joined on its other side as well, it
        // becomes initial or medial.
        if (joins) open->engineScratch = open->engineScratch == kFinal ? kMedial : kInitial;
        run[i].engineScratch = joins ? kFinal : type == JoiningType::kNone ? kNoForm : kIsolated;
        open = bothWays || type == JoiningType::kLeft ? &run[i] : nullptr;
    }
    // Comes last because it removes invisible characters, among them the joiners that have a say
    // in the forms. It may also move records, which would make the pointer to the open letter
    // stale.
    return defaultAnalyse(run, start, end, LigatureLevel::kNone);
}

int shapeArabic(GlyphRun& run, int start, int end) {
    static constexpr Feature kLetters[] = {{tag("ccmp")}, {tag("locl")}, kVertical};
    static constexpr Feature kPositionings[] = {{tag("curs")}, {tag("mark")}, {tag("mkmk")}, kKerning};
    const Tag script = scriptTag(run[start].script);
    // A call of its own, so that these substitutions are finished before the features for the
    // forms see the glyphs. The number of glyphs may change, and what follows must use the new
    // end.
    end = applyLayoutFeatures(run, start, end, LayoutTable::kSubstitution, script, kLetters);
    std::vector<Feature> substitutions = {{tag("init"), hasForm<kInitial>},
                                          {tag("medi"), hasForm<kMedial>},
                                          {tag("fina"), hasForm<kFinal>},
                                          {tag("isol"), hasForm<kIsolated>},
                                          {tag("calt")},
                                          {tag("cswh")},
                                          {tag("mset")}};
    addDigitFeatures(substitutions, run, start, end);
    addLigatureFeatures(substitutions);
    return applyFeatures(run, start, end, script, substitutions, kPositionings);
}

}  // namespace

const ScriptEngine kArabicEngine = {analyseArabic, shapeArabic};

}  // namespace fonts
