#include <numeric>
#include <utility>

#include "fonts/layout/indic.h"

namespace fonts {
namespace indic {
namespace {

using namespace Shaping;

// Fonts of the first convention have other script tags, and expect a consonant before its virama in all
// forms.
constexpr std::pair<Tag, Tag> kEarlierTags[] = {
    {tag("dev2"), tag("deva")}, {tag("bng2"), tag("beng")}, {tag("gjr2"), tag("gujr")},
    {tag("gur2"), tag("guru")}, {tag("knd2"), tag("knda")}, {tag("mlm2"), tag("mlym")},
    {tag("ory2"), tag("orya")}, {tag("tel2"), tag("telu")}, {tag("tml2"), tag("taml")}};

constexpr Decomposition kKhmerSplitVowels[] = {{0x17BE, U"\u17C1\u17BE"},
                                               {0x17BF, U"\u17C1\u17BF"},
                                               {0x17C0, U"\u17C1\u17C0"},
                                               {0x17C4, U"\u17C1\u17C4"},
                                               {0x17C5, U"\u17C1\u17C5"}};

bool isReph(const GlyphRecord& record) {
    return Category::of(record).isRa();
}
bool isPreBase(const GlyphRecord& record) {
    return Category::of(record).form() == Form::kPreBase;
}
bool isAboveBase(const GlyphRecord& record) {
    return Category::of(record).is(Type::kMatra, Side::kAbove);
}

// Fonts do not agree on where a consonant hangs, so each feature may form those of the others.
bool hangs(const GlyphRecord& record) {
    return Category::of(record).form() != Form::kNone && !isReph(record);
}

bool isBelowBase(const GlyphRecord& record) {
    return hangs(record) || Category::of(record).is(Type::kNukta, Side::kBelow);
}

bool isPostBase(const GlyphRecord& record) {
    return hangs(record) || Category::of(record).is(Type::kMatra, Side::kRight);
}

bool isVisibleVirama(const GlyphRecord& record) {
    return Category::of(record).type() == Type::kVirama && !record.isLigature;
}

constexpr auto isNotParted = joinsAtLeast<kAfterJoiner>;

bool isPlain(const GlyphRun& run, int first, int last) {
    for (int i = first + 1; i <= last; ++i)
        if (run.boundary(i).ligatureLevel != kPlain) return false;
    return isOneAtom(run, first, last);
}

bool isCluster(const GlyphRun& run, int first, int last) {
    return isNotParted(run, first, last) && isOneAtom(run, first, last);
}

// What keeps a virama visible does not part it from its consonant.
bool isOneShape(const GlyphRun& run, int first, int last) {
    for (int i = first + 1; i <= last; ++i)
        if (run.boundary(i).ligatureLevel == kAfterNonJoiner && !isVisibleVirama(run[i])) return false;
    return isOneAtom(run, first, last);
}

bool startsWords(const GlyphRun& run, int first, int last) {
    for (int i = first; i <= last; ++i)
        if (!run.boundary(i).word) return false;
    return true;
}

bool isNearMatra(Category sign) {
    return sign.type() == Type::kMatra && sign.isNearBase();
}

// Puts a syllable's glyphs in written order: each goes to the end of its zone.
class Reordering {
  public:
    Reordering(GlyphRun& run, int start, int end) : run_(run), start_(start), end_(end) {}

    void reorder() {
        int i = start_;
        for (; i < end_ && isReph(run_[i]); ++i) ++sizes_[kReph];
        for (; i < end_ && belongsToBase(category(i)); ++i) addToBase(i);
        for (; i < end_ && isNearMatra(category(i)); ++i) placeSign(i);
        while (i < end_ && category(i).form() != Form::kNone) {
            place(i, zoneOfForm(category(i).form()));
            for (++i; i < end_ && category(i).type() == Type::kNukta; ++i) ++sizes_[kBelowForms];
        }
        for (; i < end_; ++i) placeSign(i);
        if (const int reph = sizes_[kReph]) run_.moveRecords(start_, start_ + reph, endOf(rephZone()));
    }

  private:
    // clang-format off
    enum Zone {
        kReph, kPreMatras, kPreForms, kBase, kNearAbove, kNearBelow, kNearPost, kBelowForms, kBelowMatras,
        kBelowSigns, kAboveMatras, kPostForms, kPostMatras, kAboveSigns, kPostSigns, kZoneCount,
    };
    // clang-format on

    Zone rephZone() const {
        if (run_[start_].script == Script::kSinhala) return kBase;
        return category(start_ + sizes_[kReph] - 1).bits & Category::kLateReph ? kPostMatras : kAboveMatras;
    }

    static bool belongsToBase(Category c) {
        return c.bits == Category::of(Type::kConsonant).bits || c.type() == Type::kOther ||
               c.type() == Type::kVirama || c.type() == Type::kNukta;
    }

    static Zone zoneOfForm(Form form) {
        return form == Form::kPreBase ? kPreForms : form == Form::kBelowBase ? kBelowForms : kPostForms;
    }

    static std::optional<Zone> zoneOfSign(Category c) {
        // By Side.
        static constexpr Zone kMatras[] = {kPreMatras, kPostMatras, kAboveMatras, kBelowMatras};
        static constexpr Zone kNearMatras[] = {kPreMatras, kNearPost, kNearAbove, kNearBelow};
        static constexpr std::optional<Zone> kSigns[] = {{}, kPostSigns, kAboveSigns, kBelowSigns};
        if (c.type() == Type::kMatra) return (c.isNearBase() ? kNearMatras : kMatras)[int(c.side())];
        return c.type() == Type::kSign ? kSigns[int(c.side())] : std::nullopt;
    }

    Category category(int i) const { return Category::of(run_[i]); }
    int endOf(Zone zone) const { return std::accumulate(sizes_, sizes_ + zone + 1, start_); }

    // What Malayalam writes for a consonant with a virama and a joiner.
    bool isChillu(int i) const {
        return run_[i].isLigature && run_[i].script == Script::kMalayalam && run_.boundary(i + 1).joiner;
    }

    // A virama that is still visible divides the syllable: nothing moves across it. The reph stops there, or
    // stays in front as a letter if the font has no sign for it.
    void addToBase(int i) {
        // Where there are no half letters, the one before has its virama, perhaps as a single glyph.
        const bool hasHalfLetters = run_[i].script != Script::kMalayalam && run_[i].script != Script::kTamil;
        if (!hasHalfLetters && sizes_[kBase] && category(i).type() == Type::kConsonant) afterVirama_ = i;
        ++sizes_[kBase];
        if (!isVisibleVirama(run_[i]) && !isChillu(i)) return;
        afterVirama_ = i + 1;
        if (sizes_[kReph] == 1) run_.moveRecords(start_, start_ + 1, afterVirama_);
        sizes_[kBase] += std::exchange(sizes_[kReph], 0);
    }

    void placeSign(int i) {
        if (const auto zone = zoneOfSign(category(i))) place(i, *zone);
    }

    void place(int i, Zone zone) {
        // Khmer is typed as fonts expect it, but for what stands before the base.
        if (zone > kBase && run_[i].script == Script::kKhmer) return;
        if (zone > kBase || !afterVirama_) {
            run_.moveRecords(i, i + 1, endOf(zone));
            ++sizes_[zone];
            return;
        }
        run_.moveRecords(i, i + 1, zone == kPreMatras ? afterVirama_ - formsInBase_ : afterVirama_);
        formsInBase_ += zone == kPreForms;
        ++afterVirama_;
        ++sizes_[kBase];
    }

    GlyphRun& run_;
    const int start_, end_;
    int sizes_[kZoneCount] = {};
    int afterVirama_ = 0;  // 0: there is none
    int formsInBase_ = 0;  // the last ones before that
};

int substituteEach(GlyphRun& run, int start, int end, Tag script, std::span<const Feature> features) {
    for (const Feature& feature : features)
        end = applyLayoutFeatures(run, start, end, LayoutTable::kSubstitution, script, {&feature, 1});
    return end;
}

constexpr Feature kForms[] = {{tag("rphf"), everyGlyph<isReph>},      {tag("rkrf"), isPlain},
                              {tag("pref"), everyGlyph<isPreBase>},   {tag("blwf"), everyGlyph<isBelowBase>},
                              {tag("abvf"), everyGlyph<isAboveBase>}, {tag("pstf"), everyGlyph<isPostBase>}};

// A virama and its consonant, which the font may show as one form before, below or behind the base.
bool isFormPair(const GlyphRun& run, int i) {
    return hangs(run[i]) && hangs(run[i + 1]);
}

void putIntoBase(GlyphRun& run, int pair) {
    run[pair].engineScratch = Category::of(Type::kVirama).bits;
    run[pair + 1].engineScratch = Category::of(Type::kConsonant).bits;
}

// Some fonts of the first convention have all their forms there.
constexpr Feature kRaForms[] = {{tag("vatu")}};

// For fonts of the first convention. What the font has no form for is the syllable's base, with all before
// it.
void swapFormPairs(GlyphRun& run, int start, int end, Tag script) {
    const auto hasForm = [&](int pair) {
        GlyphRun alone = run.copy(pair, pair + 2);
        std::swap(alone[0].code, alone[1].code);
        const int end = substituteEach(alone, 0, 2, script, kForms);
        return substituteEach(alone, 0, end, script, kRaForms) == 1;
    };
    for (int next; start < end; start = next) {
        next = run.nextAtom(start, end);
        bool hangs = true;
        for (int i = next - 2; i >= start; --i) {
            if (!isFormPair(run, i)) continue;
            hangs = hangs && hasForm(i);
            if (hangs) {
                std::swap(run[i].code, run[i + 1].code);
            } else {
                putIntoBase(run, i);
            }
            --i;
        }
    }
}

// A virama with a non-joiner divides a syllable into parts that are written one behind the other.
int nextPart(const GlyphRun& run, int i, int end) {
    const int atom = run.nextAtom(i, end);
    do ++i;
    while (i < atom && !isParted(run, i));
    return i;
}

// Fonts join a base and the vowel signs next to it, also where consonants hang below, which are typed between
// them. Kannada fonts of the first convention do so with a final virama, too.
void gatherNearSigns(GlyphRun& run, int start, int end, bool earlier) {
    const bool joinsVirama = earlier && run[start].script == Script::kKannada;
    for (int next; start < end; start = next) {
        next = nextPart(run, start, end);
        const bool gathersVirama = joinsVirama && next == run.nextAtom(start, end);
        const auto isNear = [&](Category sign) {
            return sign.type() == Type::kVirama ? gathersVirama : isNearMatra(sign);
        };
        int hanging = start;
        while (hanging < next && !hangs(run[hanging])) ++hanging;
        for (int i = hanging; i < next; ++i)
            if (isNear(Category::of(run[i]))) run.moveRecords(i, i + 1, hanging++);
    }
}

// Only a font's own form stands before the base, and in Malayalam below it. Where the font has none, the
// letters stay as they are.
void keepUnformedPairs(GlyphRun& run, int start, int end) {
    for (int i = start; i + 1 < end; ++i) {
        const bool needsForm = run[i].script == Script::kMalayalam || isPreBase(run[i]);
        if (needsForm && isFormPair(run, i) && !run[i].isLigature && !run[i + 1].isLigature)
            putIntoBase(run, i);
    }
}

int substitute(GlyphRun& run, int start, int end, Tag script, bool earlier) {
    static constexpr Feature kLetters[] = {{tag("ccmp")}, {tag("locl")}, kVertical, {tag("nukt")}};
    static constexpr Feature kClusters[] = {{tag("akhn"), isCluster}};
    const Feature conjuncts[] = {{tag("half"), isNotParted}, {tag("vatu")}, {tag("cjct"), isPlain}};
    std::vector<Feature> presentation = {{tag("init"), startsWords},
                                         {tag("pres"), isPlain},
                                         {tag("clig"), isPlain},
                                         {tag("rlig"), isPlain},
                                         {tag("calt"), joinsAtLeast<kPlain>},
                                         {tag("rclt"), joinsAtLeast<kPlain>},
                                         {tag("abvs"), isOneShape},
                                         {tag("blws"), isOneShape},
                                         {tag("psts"), isOneShape},
                                         {tag("haln")}};
    addDigitFeatures(presentation, run, start, end);

    end = substituteEach(run, start, end, script, kLetters);
    if (earlier) swapFormPairs(run, start, end, script);
    // In Odia the letters are joined first: the vowel then stands above all of them.
    if (run[start].script != Script::kOriya) gatherNearSigns(run, start, end, earlier);
    end = substituteEach(run, start, end, script, kClusters);
    end = substituteEach(run, start, end, script, kForms);
    keepUnformedPairs(run, start, end);
    end = substituteEach(run, start, end, script, conjuncts);
    for (int i = start, next; i < end; i = next) {
        next = nextPart(run, i, end);
        Reordering(run, i, next).reorder();
    }
    // Together, as each may need what another has made.
    return applyLayoutFeatures(run, start, end, LayoutTable::kSubstitution, script, presentation);
}

int shape(GlyphRun& run, int start, int end) {
    static constexpr Feature kPositionings[] = {
        {tag("abvm")}, {tag("blwm")}, {tag("mark")}, kKerning, {tag("dist")}};
    const SfntFont& font = *run[start].font;
    Tag script = scriptTag(run[start].script);
    const bool earlier = !font.hasScript(run.error, LayoutTable::kSubstitution, script);
    for (const auto& [current, old] : kEarlierTags)
        if (earlier && current == script) script = old;
    if (font.tables().gsub) end = substitute(run, start, end, script, earlier);
    loadMetrics(run, start, end);
    // Fonts list one lookup for several of these, and it must not move anything twice.
    return applyLayoutFeatures(run, start, end, LayoutTable::kPositioning, script, kPositionings);
}

int analyseKhmer(GlyphRun& run, int start, int end) {
    return analyse(run, start, decompose(run, start, end, kKhmerSplitVowels));
}

}  // namespace
}  // namespace indic

const ScriptEngine kIndicEngine = {indic::analyse, indic::shape},
                   kKhmerEngine = {indic::analyseKhmer, indic::shape};

}  // namespace fonts
