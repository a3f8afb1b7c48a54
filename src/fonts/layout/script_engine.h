#pragma once

#include "fonts/layout/opentype.h"

// What shaping does differently from script to script, and the pieces that the engines are made of.
namespace fonts {

// Both steps give the range's new end.
struct ScriptEngine {
    int (*analyse)(GlyphRun& run, int start, int end);  // characters of one script and level
    int (*shape)(GlyphRun& run, int start, int end);    // glyphs of one font, size and language; never none
};

extern const ScriptEngine kDefaultEngine, kArabicEngine, kThaiEngine, kTibetanEngine, kIndicEngine,
    kKhmerEngine, kMyanmarEngine;

// The end of a range whose records are being added and removed.
class MovingEnd {
  public:
    MovingEnd(const GlyphRun& run, int end) : run_(run), recordsAfter_(run.count() - end) {}
    operator int() const { return run_.count() - recordsAfter_; }

  private:
    const GlyphRun& run_;
    int recordsAfter_;
};

struct Decomposition {
    char32_t whole;
    const char32_t* parts;
};

namespace Shaping {

inline bool isShownAsSpace(char32_t c) {
    return c == '\t' || Unicode::isLineSeparator(c);
}
inline bool isInvisible(char32_t c) {
    return c < ' ' || Unicode::isDefaultIgnorable(c);
}

Tag scriptTag(Script script);
int decompose(GlyphRun& run, int start, int end, std::span<const Decomposition> table);
// Removes what is invisible and mirrors what runs backward. A non-joiner forbids all ligatures at its place.
int defaultAnalyse(GlyphRun& run, int start, int end, LigatureLevel joinerLevel);
void loadMetrics(GlyphRun& run, int start, int end);
int applyFeatures(GlyphRun& run, int start, int end, Tag script, std::span<const Feature> substitutions,
                  std::span<const Feature> positionings);
// For scripts whose fonts give each sign the room that it takes, whatever width it is listed with.
int positionSigns(GlyphRun& run, int start, int end, Tag script, std::span<const Feature> positionings);

// Filters.
template <auto test>
bool everyGlyph(const GlyphRun& run, int first, int last) {
    for (int i = first; i <= last; ++i)
        if (!test(run[i])) return false;
    return true;
}

template <auto field, auto... values>
bool everyGlyphHas(const GlyphRun& run, int first, int last) {
    for (int i = first; i <= last; ++i)
        if (((run[i].*field != values) && ...)) return false;
    return true;
}

template <LigatureLevel least>
bool joinsAtLeast(const GlyphRun& run, int first, int last) {
    for (int i = first + 1; i <= last; ++i)
        if (run.boundary(i).ligatureLevel < least) return false;
    return true;
}

bool isKerned(const GlyphRun& run, int first, int last);

// For syllables: a lookup that passes over letters could reach into another one.
inline bool isOneAtom(const GlyphRun& run, int first, int last) {
    return run.nextAtom(first, last + 1) > last;
}

constexpr Feature kVertical = {tag("vert"), everyGlyphHas<&GlyphRecord::rotation, Rotation::kQuarter>};
constexpr Feature kKerning = {tag("kern"), isKerned};

// Each adds to a list of substitutions; those for digits only when a record asks for them.
void addDigitFeatures(std::vector<Feature>& list, const GlyphRun& run, int start, int end);
void addLigatureFeatures(std::vector<Feature>& list);

}  // namespace Shaping
}  // namespace fonts
