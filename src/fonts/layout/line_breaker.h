#pragma once

#include "fonts/layout/rules.h"

// Cuts a shaped paragraph into lines, one at a time, and spaces them. Any line may be broken again, with
// another width; the lines after it are then void.
namespace fonts {

struct TabStop {
    enum class Alignment : uint8_t { kStart, kCenter, kDecimal, kEnd };
    int32_t position;
    Alignment alignment = Alignment::kStart;
    std::function<bool(uint32_t textIndex)> isDecimalToken;  // for kDecimal
};

class Hyphenator {
  public:
    virtual ~Hyphenator() = default;
    // The text indices at which this text may be hyphenated, ascending.
    virtual std::vector<uint32_t> candidates(uint32_t textStart, uint32_t textEnd) = 0;
    // The same text with a hyphen at the candidate: analysed, prepared and shaped.
    virtual GlyphRun hyphenated(uint32_t textStart, uint32_t textEnd, uint32_t candidate) = 0;
};

struct LineRequest {
    int start = 0;
    int32_t width = INT32_MAX;
    uint8_t baseLevel = 0;
    bool allowOverflow = false;  // a line takes its first atom even if that is too wide
    std::function<std::optional<TabStop>(int32_t width)> tabStopBeyond = nullptr;
    Hyphenator* hyphenator = nullptr;
};

struct BrokenLine {
    int trailingStart;  // the spaces from here on hang beyond the width
    int end;
    int32_t naturalWidth, width;
};

namespace LineBreaker {

// Before shaping, which needs the widths of punctuation and takes the characters away.
void prepare(GlyphRun& run, const JustificationRules& rules);

// Nothing when not even an atom fits, or the run has an error. Hyphenation changes the run's count.
std::optional<BrokenLine> breakLine(GlyphRun& run, const JustificationRules& rules,
                                    const LineRequest& request);

}  // namespace LineBreaker
}  // namespace fonts
