#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "foundation/geometry/quad_curve.h"
#include "foundation/geometry/rect.h"

class DisplayObject;
struct DrawContext;
namespace host {
struct PlacedGlyph;
}

// What a display object shows in device fonts, for a printer: the outlines of the letters enter the object's
// render cache, in place of a picture of them. Lengths are dots; colours are 0xRRGGBB.
class DeviceOutlines {
  public:
    void fillRect(const Rect& rect, uint32_t color);
    // `toSurface` leads from the glyphs' places to dots.
    void drawGlyphs(std::span<const host::PlacedGlyph> glyphs, float size, uint32_t color,
                    const double toSurface[6]);
    void finish(DisplayObject& object, const DrawContext& context) const;

  private:
    struct Area {
        uint32_t color;
        std::vector<QuadCurve> outline;
    };
    std::vector<Area> areas_;
};
