#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include "foundation/geometry/rect.h"

struct BitmapSurface;
class DeviceOutlines;
class DisplayObject;
struct DrawContext;
namespace host {
struct Canvas;
struct PlacedGlyph;
}  // namespace host

// What a display object draws with device fonts: a transparent picture that the platform paints text into,
// and that then enters the object's render cache like any bitmap, pixel for pixel.
//
// For a printer the letters stay outlines.
//
// Positions are pixels of the surface that the object is drawn into. Colours are 0xRRGGBB, always opaque
// unless it says otherwise; the object's colour transform works on the finished picture.
class DevicePicture {
  public:
    // Only as much of `area` as lies on the surface, or on the page, is drawn.
    DevicePicture(DisplayObject& object, const Rect& area);
    ~DevicePicture();
    DevicePicture(const DevicePicture&) = delete;
    DevicePicture& operator=(const DevicePicture&) = delete;

    const Rect& area() const { return area_; }  // that can be seen; empty: drawing does nothing

    void clip(const Rect& rect);  // for all that follows
    void fillRect(const Rect& rect, uint32_t color);
    static int32_t lineWidth(DisplayObject& object);      // a pixel; on paper as many dots as one would take
    void drawLine(Point from, Point to, uint32_t color);  // with both ends
    void drawFrame(const Rect& rect, uint32_t color);     // lines through its corners
    // On whole pixels, counted from the baseline's start. The colour is 0xAARRGGBB. `part`: all of it that is
    // drawn; null: the whole.
    void drawGlyphs(std::span<const host::PlacedGlyph> glyphs, float size, uint32_t argb, Point baseline,
                    const Rect* part = nullptr);
    // `toSurface` leads from the glyphs' places to pixels; the colour is 0xAARRGGBB.
    void drawGlyphs(std::span<const host::PlacedGlyph> glyphs, float size, uint32_t argb,
                    const std::array<double, 6>& toSurface);

    void finish(const DrawContext& context);

  private:
    // Leaves away what nothing has been painted in. It would cost as much as the rest, and count as a layer:
    // of many that lie on each other only the nearest are seen.
    void crop();

    DisplayObject& object_;
    Rect area_;
    std::shared_ptr<BitmapSurface> pixels_;
    host::Canvas* canvas_ = nullptr;
    std::unique_ptr<DeviceOutlines> outlines_;  // in its place, for a printer
};
