#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "foundation/geometry/rect.h"

struct DrawContext;
enum class LetterSize;
class ShownRun;
class TextField;

// What the picture of a field is made of, in its layout units. Each call lies on top of those before it, and
// all of it goes into the render cache of the field's object. Colours are 0xAARRGGBB.
class FieldPainter {
  public:
    struct Area {
        double left, right;  // letters stand between the units, too
        int32_t top, bottom;
    };

    virtual ~FieldPainter() = default;

    virtual void drawBox() = 0;               // background and border, as far as the field has them
    virtual void clip(const Rect& rect) = 0;  // for all that follows
    virtual bool shows(int32_t top, int32_t bottom) const = 0;  // false: nothing between them can be seen
    virtual void fillArea(const Area& area, uint32_t color) = 0;
    virtual void drawLine(const Area& line, uint32_t color) = 0;  // one pixel wide; level or upright
    virtual double lineWidth() const = 0;                         // of an upright one, right of its place
    virtual LetterSize letterSize() const = 0;
    // Without a colour each letter has its own.
    virtual void drawText(const ShownRun& run, double x, int32_t baseline, std::optional<uint32_t> color) = 0;
    // What lies in `part`, of a run whose letters have another order than its text. Embedded fonts set none.
    virtual void drawPart(const ShownRun&, double /*x*/, int32_t /*baseline*/, uint32_t /*color*/,
                          const Area& /*part*/) {}
    virtual bool finish() = 0;  // false: a font's data are damaged
};

// For embedded fonts, from their outlines or with advanced anti-aliasing. As a mask the field is its letters.
std::unique_ptr<FieldPainter> newOutlinePainter(TextField& field, const DrawContext& context, bool asMask);
// For the device's fonts, by the platform. Null: only on paper they can be turned or mirrored. As a mask the
// field is the area of its text.
std::unique_ptr<FieldPainter> newDevicePainter(TextField& field, const DrawContext& context, bool asMask);
