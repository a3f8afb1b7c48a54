#pragma once

#include "fonts/layout/glyph_run.h"

// Justification rules sort atoms into classes (GlyphRecord::eastAsianClass) and say how much room goes with a
// class and between two classes, and how far it may shrink and stretch.
namespace fonts {

// The classes that mean the same under all rules. The second and the fourth only ever stand for a neighbour.
constexpr uint8_t kNoClass = 0, kOtherLevelClass = 1, kLineEndClass = 2, kParagraphEndClass = 3,
                  kGroupClass = 4, kTabClass = 99;

// Factors in fix11, of the font size or of the atom's own width. Lower priorities give way first.
struct Spacing {
    static constexpr int kPriorities = 10;
    int priority;
    int32_t minimum, natural, maximum;
};

enum class LineJustification : uint8_t { kUnjustified, kAllButLast, kAll };

// What to do when one more piece would fit a compressed line.
enum class JustificationStyle : uint8_t { kPushInKinsoku, kPushOutOnly, kLeastAdjustment };

class JustificationRules {
  public:
    virtual ~JustificationRules() = default;

    virtual PunctuationWidth punctuationWidth(char32_t, bool /*vertical*/) const {
        return PunctuationWidth::kFull;
    }
    // For the atom of characters from `start` to `end`.
    virtual uint8_t classify(GlyphRun& run, int start, int end, bool vertical) const = 0;
    // Null for an atom of fixed width. All others are spaces, which may hang beyond the end of a line.
    virtual const Spacing* classSpacing(uint8_t own) const = 0;
    // The room that goes with an atom, on the side of this neighbour; null for none.
    virtual const Spacing* pairSpacing(uint8_t own, uint8_t neighbour, bool neighbourIsLeft) const = 0;

    LineJustification lineJustification = LineJustification::kAllButLast;
    JustificationStyle style = JustificationStyle::kPushInKinsoku;
};

// For languages that put spaces between words.
class SpaceRules final : public JustificationRules {
  public:
    explicit SpaceRules(const Locale& locale);
    void setLetterSpacing(int32_t minimum, int32_t natural, int32_t maximum);

    uint8_t classify(GlyphRun& run, int start, int end, bool vertical) const override;
    const Spacing* classSpacing(uint8_t own) const override;
    const Spacing* pairSpacing(uint8_t own, uint8_t neighbour, bool neighbourIsLeft) const override;

  private:
    bool french_;
    Spacing letterSpacing_;
};

class EastAsianRules final : public JustificationRules {
  public:
    PunctuationWidth punctuationWidth(char32_t c, bool vertical) const override;
    uint8_t classify(GlyphRun& run, int start, int end, bool vertical) const override;
    const Spacing* classSpacing(uint8_t own) const override;
    const Spacing* pairSpacing(uint8_t own, uint8_t neighbour, bool neighbourIsLeft) const override;
};

// JustificationStyle::kPushInKinsoku: whether a line that would end before the class `next` should rather be
// compressed, to end with the class `last`. Under space rules every space asks for that.
bool wantsPushIn(uint8_t next, uint8_t last);

}  // namespace fonts
