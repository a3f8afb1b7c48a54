#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "foundation/geometry/matrix.h"
#include "foundation/geometry/rect.h"

struct BitmapSurface;
class DeviceOutlines;
class DisplayObject;
struct DrawContext;
namespace host {
struct Canvas;
struct PlacedGlyph;
}  // namespace host

// The way of an object that is turned, mirrored or skewed. Windows show no device fonts there; on paper
// letters lie as their page does: they are set upright, and turned with all that belongs to them.
struct TurnedWay {
    // None: it is upright, or goes to a window.
    static std::optional<TurnedWay> of(const DisplayObject& object, const Matrix& toSubpixels);

    Matrix upright, turn;  // one after the other
};

// What a display object draws with device fonts: a transparent picture that the platform paints text into,
// and that then enters the object's render cache like any bitmap, pixel for pixel.
//
// For a printer the letters stay outlines, also in pictures where they are turned.
//
// Positions are pixels of the surface that the object is drawn into. Colours are 0xRRGGBB, always opaque
// unless it says otherwise; the object's colour transform works on the finished picture.
class DevicePicture {
  public:
    // Only as much of `area` as lies on the surface, or on the page, is drawn. With `way` all positions are
    // those of the upright object, in sub-pixels.
    DevicePicture(DisplayObject& object, const Rect& area, const std::optional<TurnedWay>& way = {});
    ~DevicePicture();
    DevicePicture(const DevicePicture&) = delete;
    DevicePicture& operator=(const DevicePicture&) = delete;

    const Rect& area() const { return area_; }  // that can be seen; empty: drawing does nothing

    void clip(const Rect& rect);  // for all that follows
    void fillRect(const Rect& rect, uint32_t color);
    // A pixel; on paper as many dots as one would take.
    static int32_t lineWidth(DisplayObject& object, bool isTurned);
    void drawLine(Point from, Point to, uint32_t color);  // with both ends
    void drawFrame(const Rect& rect, uint32_t color);     // lines through its corners
    // On whole pixels, counted from the baseline's start. The colour is 0xAARRGGBB. `part`: all of it that is
    // drawn; null: the whole.
    void drawGlyphs(std::span<const host::PlacedGlyph> glyphs, float size, uint32_t argb, Point baseline,
                    const Rect* part = nullptr);
    // Anywhere between the pixels; `toSurface` leads there from the glyphs' places.
    void drawGlyphs(std::span<const host::PlacedGlyph> glyphs, float size, uint32_t argb,
                    const std::array<double, 6>& toSurface, const Rect* part = nullptr);

    // An opaque box below all else, in the object's own units. It is painted as a shape: its sides lie where
    // they are, also between two pixels.
    struct Ground {
        Rect box;
        uint32_t color;
    };
    void finish(const DrawContext& context, const std::optional<Ground>& ground = {});

  private:
    // As a mask the object lets through what lies in all of the text; the same area is hit. Masks may be
    // drawn into another surface than the object's own.
    bool isOutline() const;
    // Leaves away what nothing has been painted in. It would cost as much as the rest, and count as a layer:
    // of many that lie on each other only the nearest are seen.
    void crop();

    DisplayObject& object_;
    const std::optional<TurnedWay> way_;
    Rect area_;
    std::shared_ptr<BitmapSurface> pixels_;
    host::Canvas* canvas_ = nullptr;
    std::unique_ptr<DeviceOutlines> outlines_;  // in its place, for a printer
};
