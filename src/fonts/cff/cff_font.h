#pragma once

#include <vector>

#include "fonts/cff/fix16.h"
#include "fonts/sfnt/font_data_stream.h"

// The 'CFF ' table: a glyph's charstring, and the values that go with it. Names and charsets are not read.
namespace fonts::cff {

// An array of byte strings.
class CffIndex {
  public:
    // Gives the position after it.
    uint64_t read(FontDataStream table, uint64_t position);

    uint32_t count() const { return count_; }
    FontBytes entry(FontDataStream table, uint32_t i) const;

  private:
    uint64_t offset(FontDataStream table, uint32_t i) const;

    uint32_t count_ = 0, offSize_ = 1;
    uint64_t offsetsStart_ = 0;
};

struct FontMatrix {
    Frac a, b, c, d;
};

// What is the same for all glyphs of a plain font, and for each group of glyphs in a CID-keyed one.
struct CffPrivate {
    static constexpr Frac kThousandth = 1073742;

    FontMatrix matrix = {kThousandth, 0, 0, kThousandth};
    CffIndex subroutines;
    Fix16 defaultWidthX = 0, nominalWidthX = 0;
    std::vector<Fix16> blueValues, otherBlues, familyBlues, familyOtherBlues;
    Fix16 blueScale = 2597, blueShift = 7 * kOne, blueFuzz = kOne, stdVW = -kOne;
};

class CffFont {
  public:
    static std::optional<CffFont> open(FontError& error, FontBytes table);

    uint32_t glyphCount() const { return charStrings.count(); }
    // Valid until the next call.
    const CffPrivate& selectFontDict(FontError& error, Glyph glyph);

    FontBytes table;
    CffIndex charStrings, globalSubroutines;

  private:
    uint32_t fdForGlyph(FontDataStream data, Glyph glyph) const;

    bool isCidKeyed_ = false;
    std::optional<FontMatrix> topMatrix_;
    CffIndex fdArray_;
    uint32_t fdSelect_ = 0;
    std::optional<uint32_t> currentFd_;
    CffPrivate private_;
};

// The integer that `first` begins, in the forms that dictionaries and charstrings share. `next()` reads a
// byte.
template <typename Next>
std::optional<int32_t> readSharedInteger(int32_t first, Next next) {
    if (first == 28) {
        const int32_t high = next();
        return int16_t(high << 8 | next());
    }
    if (first < 32 || first == 255) return {};
    if (first <= 246) return first - 139;
    const int32_t low = next();
    return first <= 250 ? (first - 247) * 256 + low + 108 : -(first - 251) * 256 - low - 108;
}

constexpr size_t kMaxOperands = 48;
constexpr uint32_t kEscape = 12;
constexpr uint32_t escaped(uint32_t second) {
    return kEscape << 8 | second;
}

}  // namespace fonts::cff
