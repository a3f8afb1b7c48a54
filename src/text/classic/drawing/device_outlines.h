#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "foundation/geometry/matrix.h"
#include "foundation/geometry/quad_curve.h"
#include "foundation/geometry/rect.h"

struct BitmapSurface;
class DisplayObject;
struct DrawContext;
namespace host {
struct PlacedGlyph;
}

// What a display object shows in device fonts, for a printer: the outlines of the letters enter the object's
// render cache, in place of a picture of them. Only letters without an outline, which have colours of their
// own, stay pictures. Lengths are dots; colours are 0xRRGGBB.
class DeviceOutlines {
  public:
    void clip(const Rect& rect) { clip_ = rect; }  // for all that follows
    void fillRect(const Rect& rect, uint32_t color);
    // `toSurface` leads from the glyphs' places to dots.
    void drawGlyphs(std::span<const host::PlacedGlyph> glyphs, float size, uint32_t color,
                    const double toSurface[6]);
    void finish(DisplayObject& object, const DrawContext& context, const Matrix& toSubpixels) const;

  private:
    struct Area {
        uint32_t color;
        std::vector<QuadCurve> outline;
        std::shared_ptr<BitmapSurface> picture;  // in place of the colour, with its corner there
        Point corner{};
        Rect clip{};  // empty: none
    };
    void addRect(Area& area, const Rect& rect);
    void drawPicture(const host::PlacedGlyph& glyph, float size, uint32_t color, const double toSurface[6]);

    std::vector<Area> areas_;
    Rect clip_;  // empty: none
};
