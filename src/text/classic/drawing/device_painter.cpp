/*
 * Draws a text field in device fonts by turning positions of the field's layout into positions on
 * the surface and passing them to a picture. newDevicePainter() chooses the matrix for this,
 * SurfacePlace applies it, and a DevicePicture collects box, lines and letters. How large that
 * picture may get is settled on construction, so what is drawn later shows only as far as it lies
 * within that area. finish() comes last and passes the picture on to the object's drawing.
 */
#include <cmath>

#include "bitmap/data/pixel.h"
#include "display/display_object.h"
#include "display/drawing/draw_context.h"
#include "raster/raster.h"
#include "text/classic/drawing/device_picture.h"
#include "text/classic/drawing/device_text_renderer.h"
#include "text/classic/drawing/field_painter.h"
#include "text/classic/drawing/surface_place.h"
#include "text/classic/lines/line_geometry.h"
#include "text/classic/text_field.h"
#include "text/classic/text_measuring.h"

namespace {

class DevicePainter final : public FieldPainter {
  public:
    DevicePainter(TextField& field, const DrawContext& context, const Matrix& toSurface, bool asMask,
                  const std::optional<TurnedWay>& way = {})
        : field_(field),
          context_(context),
          toSurface_(toSurface),
          place_(toSurface),
          picture_(*field.displayObject, area(asMask, bool(way)), way) {}

    // The frame goes on after the background because both use the same box, and the fill would
    // otherwise cover its lines.
    void drawBox() override {
        if (field_.hasFlag(TextField::kBackground)) picture_.fillRect(box(), field_.backgroundColor);
        if (field_.hasFlag(TextField::kBorder)) picture_.drawFrame(box(), field_.borderColor);
    }
    void clip(const Rect& rect) override { picture_.clip(place_(rect)); }
    // A line counts as shown when it lies within its own height of the area: one from 100 to 120
    // is tested as if it went from 80 to 140.
    bool shows(int32_t top, int32_t bottom) const override {
        const int32_t reach = bottom - top;  // letters stand out of their line
        return place_.down(bottom + reach) >= picture_.area().ymin &&
               place_.down(top - reach) <= picture_.area().ymax;
    }
    void fillArea(const Area& area, uint32_t color) override { picture_.fillRect(placed(area), color); }
    void drawLine(const Area& line, uint32_t color) override {
        picture_.drawLine(place_(line.left, line.top), place_(line.right, line.bottom), color);
    }
    // One pixel of the surface, given in units of the layout: at a scale of 2 it is 0.5.
    double lineWidth() const override { return 1 / place_.scaleX; }
    LetterSize letterSize() const override { return place_.letterSize(); }
    void drawText(const ShownRun& run, double x, int32_t baseline, std::optional<uint32_t> color) override {
        drawDeviceText(field_, picture_, run, {place_, x, baseline}, color);
    }
    void drawPart(const ShownRun& run, double x, int32_t baseline, uint32_t color,
                  const Area& part) override {
        const Rect seen = placed(part);
        drawDeviceText(field_, picture_, run, {place_, x, baseline}, color, &seen);
    }
    bool finish() override {
        picture_.finish(context_, ground());
        return true;
    }

  private:
    bool isScaledWithWindow() const {
        return context_.matrix.keepsRest && context_.matrix.isPositiveScaleOnly();
    }
    // The box ends with whole pixels, and a shape that touches it may not: below it the exact one fills what
    // is left between them. A translucent one would be seen through it.
    std::optional<DevicePicture::Ground> ground() const {
        // An opaque colour is put through the transform to see whether anything translucent would
        // come out of it.
        const bool isFaded = alphaOf(context_.colorTransform.applyToColor(kOpaque)) != 255;
        const bool isPlain = field_.hasFlag(TextField::kBackground) && !field_.hasFlag(TextField::kBorder);
        if (!isPlain || isFaded || !isScaledWithWindow()) return {};
        return DevicePicture::Ground{field_.bounds, field_.backgroundColor};
    }
    Rect placed(const Area& area) const {
        const Point from = place_(area.left, area.top), to = place_(area.right, area.bottom);
        return {from.x, to.x, from.y, to.y};
    }
    Rect box() const {
        Rect pixels;
        const Matrix& toSubpixels = context_.matrix;
        // An object with a TurnedWay ends up here too, as its context matrix is never a plain
        // scale. Its box then comes from toSurface_, which is the upright matrix.
        if (!isScaledWithWindow()) {
            toSurface_.transformRect(field_.bounds, &pixels);
            return pixels;
        }
        // Each side by itself, so that boxes which touch go on doing so.
        toSubpixels.transformRect(field_.bounds, &pixels);
        const int32_t scale = field_.displayObject->targetRaster()->scale();
        // Rounds to the nearest pixel, halves upwards. At a scale of 4 a side at 9 goes to 2, one
        // at 10 to 3. floor() keeps this so below zero: -11 goes to -3, where a bare cast would
        // give -2.
        for (int32_t* const side : {&pixels.xmin, &pixels.xmax, &pixels.ymin, &pixels.ymax})
            *side = int32_t(std::floor((double(*side) + scale / 2) / scale));
        return pixels;
    }
    Rect area(bool asMask, bool isTurned) const {
        // A mask takes the text rectangle alone; otherwise the letters that reach out of it get
        // room as well.
        const Rect text = place_(asMask ? field_.textRect : reachOfLetters(field_).around(field_.textRect));
        if (!(field_.flags & (TextField::kBorder | TextField::kBackground))) return text;
        Rect all = box();
        all.outset(
            DevicePicture::lineWidth(*field_.displayObject, isTurned));  // the border begins at the corners
        all.unionWith(text, &all);
        return all;
    }

    TextField& field_;
    const DrawContext& context_;
    const Matrix toSurface_;
    const SurfacePlace place_;
    // Stays the last member: its constructor is given area(), which already reads the four above.
    DevicePicture picture_;
};

}  // namespace

std::unique_ptr<FieldPainter> newDevicePainter(TextField& field, const DrawContext& context, bool asMask) {
    if (const auto way = TurnedWay::of(*field.displayObject, context.matrix))
        return std::make_unique<DevicePainter>(field, context, way->upright, asMask, way);
    const Matrix toPixels = wayToPixels(context.matrix, *field.displayObject->targetRaster());
    // Null where letters would have to be turned, mirrored or skewed without a way for that, so
    // callers have to check the result.
    if (!toPixels.isPositiveScaleOnly()) return nullptr;
    return std::make_unique<DevicePainter>(field, context, toPixels, asMask);
}
