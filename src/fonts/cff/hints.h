#pragma once

#include <bitset>

#include "fonts/cff/cff_font.h"

// Hinting moves only y: the edges of a glyph's horizontal stems go to the font's blue zones (baseline,
// x-height) and to whole pixels, and everything between them is stretched to follow.
namespace fonts::cff {

struct Stem {
    Fix16 bottom, top;
};

constexpr size_t kMaxStems = 96;
using HintMask = std::bitset<kMaxStems>;  // by stem, the horizontal ones first

struct StemEdge {
    Fix16 csCoord, dsCoord;  // in the font's units, in pixels
    Fix16 scale;             // from here to the next edge
    bool isPairTop = false, locked = false;
};

// A ghost stem has only one of the two.
struct StemEdges {
    std::optional<StemEdge> bottom, top;
};

class BlueZones {
  public:
    // `topRise`: how far darkening lifts the upper edges of all outlines.
    BlueZones(const CffPrivate& values, Fix16 scale, Fix16 topRise);

    StemEdges edgesOf(Stem stem) const;
    bool capture(StemEdges& edges) const;  // moves a stem that lies in a zone, and locks it there

    const Fix16 scale;

  private:
    struct Zone {
        Fix16 bottom, top;
        bool isBottomZone;
        Fix16 dsFlat = 0;
    };

    Fix16 flatEdge(const Zone& zone) const;

    const CffPrivate& values_;
    const Fix16 topRise_;
    std::vector<Zone> zones_;
    bool suppressOvershoot_;
};

class HintMap {
  public:
    explicit HintMap(Fix16 scale) : scale_(scale) {}

    void build(std::span<const Stem> stems, const HintMask& mask, const BlueZones& zones);
    Fix16 map(Fix16 y) const;

  private:
    void insert(const StemEdges& stem);
    void snap(size_t first, size_t last);

    Fix16 scale_;
    std::vector<StemEdge> edges_;  // ascending
};

// How far each side of a stem moves outward at this size, in the font's units. A `stemWidth` of 0 is unknown.
Fix16 stemDarkening(Frac fontMatrixEntry, Fix16 ppem, Fix16 stemWidth);

}  // namespace fonts::cff
