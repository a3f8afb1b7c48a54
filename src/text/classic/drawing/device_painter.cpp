#include <cmath>

#include "display/display_object.h"
#include "display/drawing/draw_context.h"
#include "raster/raster.h"
#include "text/classic/drawing/device_picture.h"
#include "text/classic/drawing/device_text_renderer.h"
#include "text/classic/drawing/field_painter.h"
#include "text/classic/lines/line_geometry.h"
#include "text/classic/lines/reflow.h"
#include "text/classic/text_field.h"
#include "text/classic/text_measuring.h"

namespace {

class DevicePainter final : public FieldPainter {
  public:
    // `shift` leads from where the field is laid out to where it is drawn, or from where it is turned.
    DevicePainter(TextField& field, const DrawContext& context, Point shift, bool asMask,
                  const std::optional<TurnedWay>& way = {})
        : field_(field),
          context_(context),
          shift_(shift),
          picture_(*field.displayObject, area(asMask, bool(way)), way) {}

    void drawBox() override {
        if (field_.hasFlag(TextField::kBackground)) picture_.fillRect(box(), field_.backgroundColor);
        if (field_.hasFlag(TextField::kBorder)) picture_.drawFrame(box(), field_.borderColor);
    }
    void clip(const Rect& rect) override { picture_.clip(shifted(rect)); }
    bool shows(int32_t top, int32_t bottom) const override {
        const int32_t reach = bottom - top;  // letters stand out of their line
        return bottom + reach + shift_.y >= picture_.area().ymin &&
               top - reach + shift_.y <= picture_.area().ymax;
    }
    void fillRect(const Rect& rect, uint32_t color) override { picture_.fillRect(shifted(rect), color); }
    void drawLine(Point from, Point to, uint32_t color) override {
        picture_.drawLine({from.x + shift_.x, from.y + shift_.y}, {to.x + shift_.x, to.y + shift_.y}, color);
    }
    void drawText(const ShownRun& run, double x, int32_t baseline, uint32_t color) override {
        drawDeviceText(field_, picture_, run, placed(x, baseline), color);
    }
    void drawPart(const ShownRun& run, double x, int32_t baseline, uint32_t color,
                  const Rect& part) override {
        const Rect moved = shifted(part);
        drawDeviceText(field_, picture_, run, placed(x, baseline), color, &moved);
    }
    bool finish() override {
        picture_.finish(context_);
        return true;
    }

  private:
    Point placed(double x, int32_t baseline) const {
        return {toLayoutUnits(std::round(x)) + shift_.x, baseline + shift_.y};
    }
    Rect shifted(Rect rect) const {
        rect.offset(shift_.x, shift_.y);
        return rect;
    }
    Rect box() const {
        Rect pixels;
        field_.deviceMatrix.transformRect(field_.bounds, &pixels);
        return shifted(pixels);
    }
    Rect area(bool asMask, bool isTurned) const {
        const Rect text = shifted(asMask ? field_.textRect : reachOfLetters(field_).around(field_.textRect));
        if (!(field_.flags & (TextField::kBorder | TextField::kBackground))) return text;
        Rect all = box();
        all.outset(
            DevicePicture::lineWidth(*field_.displayObject, isTurned));  // the border begins at the corners
        all.unionWith(text, &all);
        return all;
    }

    TextField& field_;
    const DrawContext& context_;
    const Point shift_;
    DevicePicture picture_;
};

// But for rounding, which differs between the ways up and down the tree.
bool isSameScale(const Matrix& a, const Matrix& b) {
    constexpr double kTolerance = 1e-4;
    return std::abs(a.getA() - b.getA()) < kTolerance && std::abs(a.getD() - b.getD()) < kTolerance &&
           b.isPositiveScaleOnly();
}

}  // namespace

std::unique_ptr<FieldPainter> newDevicePainter(TextField& field, const DrawContext& context, bool asMask) {
    if (const auto way = TurnedWay::of(*field.displayObject, context.matrix)) {
        validateLayoutAt(field, way->upright);
        return std::make_unique<DevicePainter>(field, context, Point{}, asMask, way);
    }
    Matrix toPixels;
    field.displayObject->targetRaster()->unscaleMatrix(context.matrix, &toPixels);
    if (!toPixels.isPositiveScaleOnly()) return nullptr;
    // A script may have it drawn into a bitmap at any size.
    if (!isSameScale(toPixels, field.deviceMatrix)) validateLayoutAt(field, toPixels);
    const Point shift{toLayoutUnits(double(toPixels.tx) - field.deviceMatrix.tx),
                      toLayoutUnits(double(toPixels.ty) - field.deviceMatrix.ty)};
    return std::make_unique<DevicePainter>(field, context, shift, asMask);
}
