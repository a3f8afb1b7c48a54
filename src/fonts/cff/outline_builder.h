#pragma once

#include "fonts/cff/hints.h"

namespace fonts::cff {

struct PathElement {
    enum class Type : uint8_t { kMove, kLine, kQuadratic, kCubic };
    Type type;
    Vector end;
    Vector control1 = {}, control2 = {};
    bool operator==(const PathElement&) const = default;
};

// From the font's units to pixels: first along the axes, where hints can act, then the rest.
struct Scaling {
    Fix16 xScale = kOne, skew = 0, yScale = kOne;
    Transform residual;
    bool hinting = false;
    Vector darkening;  // in the font's units
};

// Takes what a charstring draws and gives closed contours in pixels, hinted and darkened.
//
// Darkening shifts each segment by its direction, so one segment is
// held back until the next is known, and a short line closes any gap between them.
class OutlineBuilder {
  public:
    OutlineBuilder(const CffPrivate& values, const Scaling& scaling, std::vector<PathElement>& path);

    void addHorizontalStem(Stem stem) { stems_.push_back(stem); }
    void setMask(const HintMask& mask);

    Vector current() const { return current_; }
    void moveTo(Vector point);
    void lineTo(Vector point);
    void curveTo(Vector control1, Vector control2, Vector end);
    void closePath();

  private:
    Vector darkenOffset(Vector from, Vector to) const;
    Vector toDevice(Vector point, const HintMap& map) const;
    void updateMap();
    void add(const PathElement& segment, Vector startOffset, Vector end);
    void flushPending(const HintMap& map, Vector nextOffset);

    const Scaling& scaling_;
    std::vector<PathElement>& path_;
    const BlueZones zones_;
    std::vector<Stem> stems_;
    HintMask mask_ = HintMask().set();
    bool maskIsNew_ = true;
    HintMap map_, contourMap_;
    Vector current_, contourStart_, firstOffset_;
    std::optional<PathElement> pending_;  // in the font's units; there is one while a contour is open
};

}  // namespace fonts::cff
