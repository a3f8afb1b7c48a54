/*
 * Draws placed bitmaps and video frames, with two routes for each kind. The draw route makes a
 * rectangle filled with the pixels in drawPicture(); the render route tries to put the pixels
 * straight onto the raster and answers false when its conditions are not met. Both bitmap routes
 * send their matrix through snapped(), so that a bitmap lands on the same pixels whichever is
 * taken. The two tables at the end offer these functions by character kind.
 */
#include <cmath>

#include "display/character_kind.h"
#include "display/display_object.h"
#include "display/drawing/outline_drawing.h"
#include "display/drawing/render_pass.h"
#include "player/calls/bitmap.h"
#include "player/calls/video.h"
#include "player/movie/character.h"
#include "raster/fills/bitmap_fill.h"
#include "raster/gpu_card.h"

// Objects that show pixels: a rectangle filled with a bitmap.

namespace {

using DrawRequest = CharacterKindOps::DrawRequest;

bool hasPixels(const BitmapSurface* surface) {
    return surface && surface->width > 0 && surface->height > 0;
}

// `pixelsToTwips` places the pixels in the object. `held`: the same surface, if the fill has to keep it.
void drawPicture(DisplayObject& object, const DrawRequest& request, const Matrix& toDevice,
                 BitmapSurface* surface, const Matrix& pixelsToTwips, bool smooth,
                 std::shared_ptr<BitmapSurface> held = nullptr) {
    OutlineDrawing drawing(object, request.context, nullptr);
    drawing.setMatrix(toDevice);
    FillColorRecord* fill = drawing.newFill();
    setBitmapFill(*fill, request.context.colorTransform, surface, pixelsToTwips, true, smooth);
    // A shared owner keeps the pixels alive as long as the fill. It is null for script bitmaps and
    // video frames, whose surface the fill then knows by plain pointer.
    fill->data<BitmapFillData>().heldSurface = std::move(held);
    drawing.setFills(fill, nullptr);
    // The painted area is that of the character, not of the surface; pixelsToTwips merely places
    // the pixels within it.
    drawing.addRect(object.character->shapeBounds);
    drawing.finish();
}

// --- Bitmaps

bool showsPixelForPixel(const Matrix& m, int scale) {
    constexpr double kTolerance = 10.0 / 65536;
    // The matrix leads from twips to sub-pixels, so an unscaled bitmap has the factor scale /
    // kTwipsPerPixel. With 20 twips to a pixel and a scale of 4 that is 0.2, and about 0.19985 to
    // 0.20015 passes.
    const double whole = scale / double(kTwipsPerPixel);
    return m.isPositiveScaleOnly() && std::fabs(m.getA() - whole) <= kTolerance &&
           std::fabs(m.getD() - whole) <= kTolerance;
}

Matrix snapped(Matrix toDevice, ShownBitmap::Snapping snapping, int scale) {
    if (snapping == ShownBitmap::kAlways ||
        (snapping == ShownBitmap::kWhenUnscaled && showsPixelForPixel(toDevice, scale))) {
        // Rounds to the nearest whole pixel, halves upwards; the mask needs a scale that is a
        // power of two. With a scale of 4, 5 becomes 4, 6 becomes 8 and -6 becomes -4.
        toDevice.tx = (toDevice.tx + scale / 2) & -scale;
        toDevice.ty = (toDevice.ty + scale / 2) & -scale;
    }
    return toDevice;
}

bool drawPlacedBitmap(DisplayObject& object, const DrawRequest& request) {
    const auto& character = *object.character->as<PlacedBitmapCharacter>();
    ShownBitmap shown;
    std::shared_ptr<BitmapSurface> picture;
    if (character.bitmap) {
        // The local owner is needed because `shown` has a plain pointer; it is handed on to the
        // fill below. Snapping and smoothing keep the defaults of ShownBitmap on this branch.
        picture = character.bitmap->surface();
        shown.surface = picture.get();
    } else {
        bitmap_calls::scriptBitmap(object, &shown);
    }
    // Having no pixels counts as drawn: true, with nothing added.
    if (!hasPixels(shown.surface)) return true;

    const Matrix toDevice = snapped(request.context.matrix, shown.snapping, object.targetRaster()->scale());
    Matrix pixelsToTwips;
    // One pixel of the bitmap covers kTwipsPerPixel twips of the object, written in 16.16.
    pixelsToTwips.setScale(kTwipsPerPixel << 16, kTwipsPerPixel << 16);
    // What is loaded or attached lies in the clip that asks for this.
    const bool smooth = shown.smooth || (object.parent && object.parent->ext->forceSmoothing);
    drawPicture(object, request, toDevice, shown.surface, pixelsToTwips, smooth, std::move(picture));
    return true;
}

// A script's bitmap that lies pixel on pixel needs no fill. Only a graphics card can change its look then.
bool drawBitmapDirect(DisplayObject& object, RenderPass& pass, DrawContext& context, FillColorRecord* clip) {
    Raster& raster = pass.raster;
    const bool isPlain = !clip && !context.colorTransform.flags && context.groups.groups.empty();
    std::optional<BlendGroup> group = pass.groupOnCard(context.groups, clip);
    // With a clip, colours or groups around it, the copy needs a group on the card and a raster
    // that is still empty. Past this line `group` is certain to exist whenever isPlain is false,
    // which the colour call below relies on.
    if (!isPlain && !(group && raster.isEmpty())) return false;
    if (raster.pixelFormat() == kPixels15 || raster.client->vectorOutput()) return false;
    if (!isPlain) group->setColorTransform(context.colorTransform);
    ShownBitmap shown;
    bitmap_calls::scriptBitmap(object, &shown);
    const int scale = raster.scale();
    const Matrix toDevice = snapped(context.matrix, shown.snapping, scale);
    // Snapping may have been left out, so the position is tested again: a remainder means that the
    // bitmap starts inside a pixel, which a plain copy cannot show.
    if (!hasPixels(shown.surface) || !showsPixelForPixel(toDevice, scale) || toDevice.tx % scale ||
        toDevice.ty % scale)
        return false;
    // A scale that is only nearly right adds up: the copy must stay where the object is known to be.
    Point far;
    // Maps the bitmap's size without the translation, to see how far the tolerated error has grown
    // at the far corner. For 4000 pixels at a scale of 4, an error of 0.00015 over 80000 twips
    // makes 12 sub-pixels, three pixels too many; more than one pixel refuses the copy.
    toDevice.deltaTransformPoint(
        {shown.surface->width * kTwipsPerPixel, shown.surface->height * kTwipsPerPixel}, &far);
    return approxDistance(far, {shown.surface->width * scale, shown.surface->height * scale}) <= scale &&
           bitmap_calls::blitScriptBitmap(object, raster, {toDevice.tx / scale, toDevice.ty / scale},
                                          group ? &*group : nullptr);
}

// --- Video

bool drawVideo(DisplayObject& object, const DrawRequest& request) {
    const auto& video = *object.character->as<VideoCharacter>();
    BitmapSurface* picture = video_calls::picture(object, request.context.matrix.isPositiveScaleOnly());
    if (!hasPixels(picture)) return true;
    Matrix pixelsToTwips;
    // The frame is stretched to the character's bounds whatever its own size: 160 pixels across
    // 6400 twips give 40 twips to a pixel.
    Matrix::mapRectToRect({0, picture->width, 0, picture->height}, video.shapeBounds, &pixelsToTwips, false);
    drawPicture(object, request, request.context.matrix, picture, pixelsToTwips, video.smoothing);
    return true;
}

bool drawVideoOnCard(DisplayObject& object, RenderPass& pass, DrawContext& context, FillColorRecord* clip) {
    Raster& raster = pass.raster;
    std::optional<BlendGroup> group = pass.groupOnCard(context.groups, clip);
    // False as well when the last drawn bounds lie outside the raster's clip.
    if (!group || !object.drawnBounds.intersects(raster.clipSubpixels())) return false;
    const Rect& frame = object.character->as<VideoCharacter>()->shapeBounds;
    // Row by row, not around the outline; the order must stay as drawOnCard() gets it.
    const Point places[] = {{frame.xmin, frame.ymin},
                            {frame.xmax, frame.ymin},
                            {frame.xmin, frame.ymax},
                            {frame.xmax, frame.ymax}};
    std::array<FloatPoint, 4> corners;
    for (size_t i = 0; i < corners.size(); ++i) {
        Point place;
        context.matrix.transformPoint(places[i], &place);
        // Divided as floats, so that parts of a pixel survive: sub-pixel 10 at a scale of 4 is
        // 2.5. Mapping four corners, not a box, keeps rotation and skew.
        corners[i] = {float(place.x) / float(raster.scale()), float(place.y) / float(raster.scale())};
    }
    group->setColorTransform(context.colorTransform);
    return video_calls::drawOnCard(object, raster, corners, &*group);
}

}  // namespace

// Without `extern` a const at namespace level would be private to this source and could not be
// linked from elsewhere.
extern const CharacterKindOps placedBitmapOps = {.draw = drawPlacedBitmap, .render = drawBitmapDirect};
extern const CharacterKindOps videoOps = {.draw = drawVideo, .render = drawVideoOnCard};
