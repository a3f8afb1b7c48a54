#pragma once

#include "fonts/layout/script_engine.h"

// The Brahmic scripts and Khmer. A syllable is one atom. Analysis (indic_analysis.cpp) leaves each
// character's part in it in engineScratch, as a Category; shaping (indic_engine.cpp) forms glyphs by these
// and then puts them in the order in which they are written.
namespace fonts::indic {

// What stood at a boundary is kept in its ligature level.
constexpr LigatureLevel kAfterNonJoiner = LigatureLevel::kNone, kAfterJoiner = LigatureLevel::kMinimum,
                        kPlain = LigatureLevel::kCommon;

enum class Type : uint8_t { kOther, kConsonant, kVirama, kVowel, kMatra, kNukta, kSign };
enum class Side : uint8_t { kLeft, kRight, kAbove, kBelow };
enum class Form : uint8_t { kNone, kBelowBase, kPostBase, kPreBase };

// Bits 0-2 the type. Signs: bits 4-5 the side, bit 6 next to the base. Consonants: bit 4 Ra, bit 5 a reph
// that follows the post-base parts, bits 6-7 the form after a virama.
struct Category {
    static constexpr uint8_t kRa = 0x10, kLateReph = 0x20, kNearBase = 0x40;
    uint8_t bits;

    static constexpr Category of(Type type, Side side = Side::kLeft) {
        return {uint8_t(uint8_t(type) | uint8_t(side) << 4)};
    }
    static Category of(const GlyphRecord& record) { return {record.engineScratch}; }

    constexpr Type type() const { return Type(bits & 7); }
    constexpr Side side() const { return Side(bits >> 4 & 3); }
    constexpr bool is(Type wanted, Side at) const { return type() == wanted && side() == at; }
    constexpr Form form() const { return type() == Type::kConsonant ? Form(bits >> 6) : Form::kNone; }
    constexpr bool isRa() const { return type() == Type::kConsonant && bits & kRa; }
    constexpr bool isNearBase() const { return bits & kNearBase; }
};

// Whether a virama with a non-joiner stands before this place: what follows is written as a syllable of its
// own.
inline bool isParted(const GlyphRun& run, int place) {
    return run.boundary(place).ligatureLevel == kAfterNonJoiner &&
           run.boundary(place - 1).ligatureLevel == kAfterNonJoiner &&
           Category::of(run[place - 1]).type() == Type::kVirama;
}

int analyse(GlyphRun& run, int start, int end);

}  // namespace fonts::indic
