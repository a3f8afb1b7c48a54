/*
 * Collects what is drawn in device fonts and turns it into shapes of the display object. There are
 * three ways, chosen on construction: outlines for paper, a bare area for an object that serves as
 * an outline, and otherwise a cleared bitmap with a host canvas painting into it. The drawing
 * methods pass each call to whichever of canvas and outlines exists. finish() comes last: it lets
 * the outlines finish themselves, or crops the bitmap and adds it as a rectangle with a bitmap
 * fill.
 */
#include "text/classic/drawing/device_picture.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "bitmap/data/pixel.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/drawing/outline_drawing.h"
#include "platform/host/canvas.h"
#include "player/core/player.h"
#include "player/movie/shape_reader.h"
#include "raster/fills/bitmap_fill.h"
#include "raster/raster.h"
#include "text/classic/drawing/device_outlines.h"

namespace {

host::Box boxOf(const Rect& rect) {
    return {rect.xmin, rect.ymin, rect.width(), rect.height()};
}

const uint32_t* rowOf(const BitmapSurface& picture, int32_t y) {
    return reinterpret_cast<const uint32_t*>(picture.pixels + ptrdiff_t{y} * picture.rowBytes);
}

// Empty: it is transparent everywhere.
Rect paintedPart(const BitmapSurface& picture) {
    const auto isPainted = [](uint32_t pixel) { return pixel != 0; };
    Rect part;
    for (int32_t y = 0; y < picture.height; ++y) {
        const uint32_t *row = rowOf(picture, y), *end = row + picture.width;
        const uint32_t* const first = std::find_if(row, end, isPainted);
        // Past this check the row has a painted pixel, so the search from its end needs no bound.
        // With pixels 2 and 4 of six painted, the row adds the columns from 2 up to, but not
        // including, 5.
        if (first == end) continue;
        while (!end[-1]) --end;
        part.unionWith({int32_t(first - row), int32_t(end - row), y, y + 1}, &part);
    }
    return part;
}

}  // namespace

// The upright object is as large as it is when it is turned.
static Matrix uprightPart(const Matrix& toDevice) {
    const double a = toDevice.getA(), b = toDevice.getB(), c = toDevice.getC(), d = toDevice.getD();
    // The first axis keeps its length, and the area divided by it gives the second. A quarter turn
    // with scales 2 and 3 has a = 0, b = 2, c = -3, d = 0: across is 2, the determinant 6 and down
    // 3.
    const double across = std::hypot(a, b), down = std::abs(a * d - b * c) / across;
    Matrix upright = toDevice;
    // Without an area, down is 0 or not a number, and both fail this test. The matrix then goes
    // back unchanged, and TurnedWay::of() rejects it.
    if (down > 0) upright.set(across, 0, 0, down, 0, 0, toDevice.isFloat);
    return upright;
}

std::optional<TurnedWay> TurnedWay::of(const DisplayObject& object, const Matrix& toSubpixels) {
    if (toSubpixels.isPositiveScaleOnly() || !object.player().displayList.printTarget) return {};
    TurnedWay way;
    way.upright = uprightPart(toSubpixels);
    Matrix back, whole = toSubpixels;
    if (!way.upright.isPositiveScaleOnly() || !way.upright.invert(&back)) return {};  // it has no area
    // Undoing the upright part and then applying the whole leaves just the turn, with the
    // translation in it, since the upright matrix has none.
    back.concat(whole, &way.turn);
    return way;
}

int32_t DevicePicture::lineWidth(DisplayObject& object, bool isTurned) {
    if (!object.player().displayList.printTarget) return 1;
    // Turned objects are measured in sub-pixels, others in pixels. With a printed pixel of 32 and
    // a scale of 4 the line is 32 or 8 wide; the lower bound keeps the division from making it 0.
    return std::max(printedPixel(object) / (isTurned ? 1 : object.targetRaster()->scale()), 1);
}

// Masks of what stands in space are drawn as whole curves, too.
static bool goesOnPaper(const DisplayObject& object) {
    const DisplayList& list = object.player().displayList;
    return list.vectorOutput && list.printTarget;
}

// In sub-pixels.
static Rect visiblePart(const DisplayObject& object) {
    if (goesOnPaper(object)) return object.player().displayList.raster->clipSubpixels();
    const Raster& raster = *object.targetRaster();
    const RasterTarget* const target = raster.target();
    return target ? Rect{0, target->width() * raster.scale(), 0, target->height() * raster.scale()} : Rect();
}

DevicePicture::DevicePicture(DisplayObject& object, const Rect& area, const std::optional<TurnedWay>& way)
    : object_(object), way_(way) {
    if (way || goesOnPaper(object)) {
        outlines_ = std::make_unique<DeviceOutlines>();
        Rect seen = visiblePart(object);
        Matrix back;
        // The visible part is taken back into the upright space, as `area` is given there.
        if (way && way->turn.invert(&back)) back.transformRect(seen, &seen);
        area.intersect(seen, &area_);
        return;
    }
    if (isOutline()) {
        area_ = area;
        return;
    }
    const RasterTarget* target = object.targetRaster()->target();
    // From here on each early return leaves area_ empty, which tells callers that there is nothing
    // to draw. It is set only once the canvas is open.
    if (!target) return;
    Rect seen;
    area.intersect({0, target->width(), 0, target->height()}, &seen);
    if (seen.width() <= 0 || seen.height() <= 0) return;
    pixels_ = std::make_shared<BitmapSurface>();
    if (!pixels_->create(kSurface32, seen.width(), seen.height(), nullptr, false, true)) return;
    pixels_->hasAlpha = true;
    // Zero has to mean untouched, as paintedPart() looks for pixels that are not zero.
    std::memset(pixels_->pixels, 0, size_t(pixels_->rowBytes) * pixels_->height);
    canvas_ = host::openCanvas({reinterpret_cast<uint32_t*>(pixels_->pixels), pixels_->width, pixels_->height,
                                pixels_->rowBytes, true});
    if (!canvas_) return;
    area_ = seen;
    // Lets callers go on using positions of the surface: with the picture starting at (30, 40),
    // the pixel (35, 42) is painted at (5, 2).
    const double toPicture[6] = {1, 0, 0, 1, -double(seen.xmin), -double(seen.ymin)};
    host::transform(canvas_, toPicture);
}

DevicePicture::~DevicePicture() {
    // The members are released after this body, so the pixels outlive the canvas that paints into
    // them.
    host::closeCanvas(canvas_);
}

void DevicePicture::clip(const Rect& rect) {
    if (canvas_) host::clip(canvas_, boxOf(rect));
    if (outlines_) outlines_->clip(rect);
}

void DevicePicture::fillRect(const Rect& rect, uint32_t color) {
    if (canvas_) host::fillBox(canvas_, boxOf(rect), color | kOpaque);
    if (outlines_) outlines_->fillRect(rect, color);
}

void DevicePicture::drawLine(Point from, Point to, uint32_t color) {
    const int32_t width = lineWidth(object_, bool(way_));
    if (width == 1 && canvas_) return host::drawLine(canvas_, from.x, from.y, to.x, to.y, color | kOpaque);
    // Meant for level and upright lines, as it fills the box around both ends. From (2, 5) to (9,
    // 5) with a width of 3 it covers 2 to 12 across and 5 to 8 down.
    const auto [left, right] = std::minmax(from.x, to.x);
    const auto [top, bottom] = std::minmax(from.y, to.y);
    fillRect({left, right + width, top, bottom + width}, color);
}

void DevicePicture::drawFrame(const Rect& rect, uint32_t color) {
    for (int corner = 0; corner < 4; ++corner)
        drawLine(rect.getCorner(corner), rect.getCorner((corner + 1) & 3), color);
}

void DevicePicture::drawGlyphs(std::span<const host::PlacedGlyph> glyphs, float size, uint32_t argb,
                               Point baseline, const Rect* part) {
    if (outlines_)
        return drawGlyphs(glyphs, size, argb, {1, 0, 0, 1, double(baseline.x), double(baseline.y)});
    if (!canvas_) return;
    // Saving and restoring limits the clip of `part` to these glyphs; without it all later drawing
    // would be clipped, too.
    host::save(canvas_);
    if (part) host::clip(canvas_, boxOf(*part));
    host::drawGlyphs(canvas_, glyphs.data(), int(glyphs.size()), size, argb, float(baseline.x),
                     float(baseline.y));
    host::restore(canvas_);
}

void DevicePicture::drawGlyphs(std::span<const host::PlacedGlyph> glyphs, float size, uint32_t argb,
                               const std::array<double, 6>& toSurface, const Rect* part) {
    if (outlines_) return outlines_->drawGlyphs(glyphs, size, argb & 0xFFFFFF, toSurface.data());
    if (!canvas_) return;
    host::save(canvas_);
    // Clipped before the transform is set, because `part` is in positions of the surface and not
    // in those of the glyphs.
    if (part) host::clip(canvas_, boxOf(*part));
    host::transform(canvas_, toSurface.data());
    host::drawGlyphs(canvas_, glyphs.data(), int(glyphs.size()), size, argb, 0, 0, host::GlyphPlaces::kExact);
    host::restore(canvas_);
}

void DevicePicture::crop() {
    if (!canvas_) return;
    // The canvas is closed before the pixels are read. Both members are emptied first, so that
    // every return below leaves an empty picture, which finish() then skips.
    host::closeCanvas(std::exchange(canvas_, nullptr));
    const std::shared_ptr<BitmapSurface> whole = std::exchange(pixels_, nullptr);
    const Rect area = std::exchange(area_, {});
    Rect part = paintedPart(*whole);
    if (part.isEmpty()) return;
    auto cropped = std::make_shared<BitmapSurface>();
    if (!cropped->create(kSurface32, part.width(), part.height(), nullptr, false, true)) return;
    cropped->hasAlpha = true;
    for (int32_t y = 0; y < cropped->height; ++y) {
        std::memcpy(cropped->pixels + ptrdiff_t{y} * cropped->rowBytes,
                    rowOf(*whole, part.ymin + y) + part.xmin, size_t(part.width()) * sizeof(uint32_t));
    }
    pixels_ = std::move(cropped);
    // The painted part was counted from the picture's corner; this brings it back to the surface.
    part.offset(area.xmin, area.ymin);
    area_ = part;
}

bool DevicePicture::isOutline() const {
    return object_.hasFlag(DisplayObject::kTransientCache);
}

void DevicePicture::finish(const DrawContext& context, const std::optional<Ground>& ground) {
    if (outlines_) {
        if (isOutline()) {
            *outlines_ = DeviceOutlines();
            // The letters collected so far have just been dropped: the whole area stands in for
            // them.
            outlines_->fillRect(area_, 0);
        }
        return outlines_->finish(object_, context, way_ ? way_->turn : Matrix());
    }
    crop();
    if (area_.isEmpty()) return;
    const int scale = object_.targetRaster()->scale();
    Matrix toSubpixels;
    // The matrix takes 16.16 fixed point, and makes each picture pixel `scale` sub-pixels wide.
    // With a scale of 4 and xmin at 10, column 3 lands at 3 * 4 + 40 = 52, which is pixel 13 of
    // the surface.
    toSubpixels.setScale(scale << 16, scale << 16);
    toSubpixels.tx = area_.xmin * scale;
    toSubpixels.ty = area_.ymin * scale;

    OutlineDrawing drawing(object_, context, nullptr);
    // Added before setMatrix(), while coordinates still are the object's own, and before the
    // picture, so that it lies below.
    if (ground && !isOutline()) {
        ShapeFill paint;
        paint.color = ground->color | kOpaque;
        drawing.setFills(drawing.newFill(paint), nullptr);
        drawing.addRect(ground->box);
    }
    drawing.setMatrix(toSubpixels);
    FillColorRecord* fill = drawing.newFill();
    if (pixels_) {
        setBitmapFill(*fill, context.colorTransform, pixels_.get(), Matrix(), true, false);
        // The fill is set up with a bare pointer, so it also takes a share in the surface, which
        // otherwise would go with this DevicePicture.
        fill->data<BitmapFillData>().ownedSurface = pixels_;
    }
    drawing.setFills(fill, nullptr);
    drawing.addRect({0, area_.width(), 0, area_.height()});
    drawing.finish();
}
