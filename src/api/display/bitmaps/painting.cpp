// BitmapData: the methods that paint without a source rectangle.

#include <algorithm>

#include "api/display/bitmaps/bitmap_data.h"
#include "api/display/bitmaps/bitmap_data.natives.h"
#include "api/display/display_object.natives.h"
#include "api/display/objects.h"
#include "api/geom/values.h"
#include "api/geom/values.natives.h"
#include "api/integration/toplevel.h"
#include "bitmap/data/draw_object.h"
#include "bitmap/data/pixel_noise.h"
#include "bitmap/data/pixel_ops.h"
#include "bitmap/data/pixel_search.h"
#include "display/drawing/draw_context.h"
#include "player/core/player.h"
#include "vm2/classes/arrays/array.h"
#include "vm2/exec/exception.h"

namespace ork2 {

namespace {

// Where checkDrawAccess gives null, nothing happens. The draw method calls this before any pixel
// changes, so a refusal leaves the bitmap as it was.
void checkReadable(PlayerToplevel& top, DisplayObject& object) {
    if (SecurityContext* closed = checkDrawAccess(&top.currentSecurityContext(), object))
        top.checkAccess(closed, "BitmapData.draw");  // throws the error of this refusal
}

}  // namespace

void BitmapDataNatives::fillRect(NativeCall& call, BitmapDataObject* self, ScriptObject* rect,
                                 uint32_t color) {
    // Comes ahead of the null check, so a disposed bitmap raises 2015 even when rect is null as
    // well.
    RasterTarget& target = self->target();
    PlayerToplevel::of(call).checkNullArgument(rect, "rect");
    const Rect area = toIntRect(rect);
    target.fillRect(area, storedPixel(target, color));
    self->bitmap->invalidateRect(area);
}

void BitmapDataNatives::floodFill(NativeCall&, BitmapDataObject* self, int32_t x, int32_t y, uint32_t color) {
    RasterTarget& target = self->target();
    // The leading colons pick the global function, as the plain name would find this method. The
    // fill runs first, and the rectangle it returns is what gets invalidated.
    self->bitmap->invalidateRect(::floodFill(target, {x, y}, storedPixel(target, color)));
}

void BitmapDataNatives::colorTransform(NativeCall& call, BitmapDataObject* self, ScriptObject* rect,
                                       ScriptObject* transform) {
    RasterTarget& target = self->target();
    PlayerToplevel::of(call).checkNullArgument(rect, "rect");
    PlayerToplevel::of(call).checkNullArgument(transform, "colorTransform");
    const Rect area = toIntRect(rect);
    ::colorTransform(target, area, readColorTransform(transform), self->workers());
    self->bitmap->invalidateRect(area);
}

void BitmapDataNatives::scroll(NativeCall&, BitmapDataObject* self, int32_t x, int32_t y) {
    scrollPixels(self->target(), x, y);
    // A shift can change pixels anywhere, so the whole bitmap counts as changed, not a part of it.
    self->bitmap->invalidateRect(self->bitmap->bounds());
}

void BitmapDataNatives::noise(NativeCall&, BitmapDataObject* self, int32_t seed, uint32_t low, uint32_t high,
                              uint32_t channels, bool grayScale) {
    // Has to come before the clamp of high, which needs a lower bound no greater than its upper
    // one. With low 300 and high 100 both become 255; with low 50 and high 20 both become 50.
    low = std::min(low, 255u);
    ::noise(self->target(), {seed, int32_t(channels), grayScale}, uint8_t(low),
            uint8_t(std::clamp(high, low, 255u)));
    self->bitmap->invalidateRect(self->bitmap->bounds());
}

// Reading the offsets runs no script.
void BitmapDataNatives::perlinNoise(NativeCall& call, BitmapDataObject* self, double baseX, double baseY,
                                    uint32_t octaves, int32_t seed, bool stitch, bool fractalNoise,
                                    uint32_t channels, bool grayScale, ArrayObject* offsets) {
    constexpr uint32_t kMostOctaves = 255;
    RasterTarget& target = self->target();
    Unwound<PerlinSettings> settings(
        PerlinSettings{{seed, int32_t(channels), grayScale}, baseX, baseY, {}, stitch, fractalNoise});
    // The cap keeps a script from asking for billions of entries: 1000 octaves become 255.
    settings->octaves.resize(std::min(octaves, kMostOctaves));
    // Ends at the shorter of the two lists, and does nothing for null offsets. With 3 octaves and
    // 5 offsets the last two are ignored; an octave without a Point of its own keeps what resize
    // gave it.
    for (uint32_t i = 0; offsets && i < std::min<size_t>(offsets->length(), settings->octaves.size()); ++i) {
        if (const auto* point = PlayerToplevel::of(call).as<ScriptObject>(offsets->getUintProperty(i),
                                                                          PointNatives::kClass)) {
            settings->octaves[i] = {readPoint(point).x, readPoint(point).y};
        }
    }
    ::perlinNoise(target, *settings, self->workers());
    self->bitmap->invalidateRect(self->bitmap->bounds());
    // Stands after the invalidation, so the new pixels are already reported whatever the check
    // does.
    PlayerVmCore::of(call.core).checkPatience();
}

void BitmapDataNatives::draw(NativeCall& call, BitmapDataObject* self, ScriptObject* source,
                             ScriptObject* matrix, ScriptObject* colorTransform, String* blendMode,
                             ScriptObject* clipRect, bool smoothing) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    BitmapData& bitmap = self->valid();
    const auto* pixels = top.as<BitmapDataObject>(Atom::fromObject(source), kClass);
    if (pixels && !pixels->isValid()) top.throwArgumentError(ErrorId::kParameterType, "0", "BitmapData");
    // From here on at most one of pixels and object is set, and that decides which of the two
    // drawing calls below runs.
    DisplayObject* object =
        pixels ? nullptr
               : top.coerceTo<DisplayObjectObject>(Atom::fromObject(source), DisplayObjectNatives::kClass,
                                                   "IBitmapDrawable")
                     ->nativeObject.get();
    const uint8_t mode = blendMode ? top.blendModeIndex(blendMode) : uint8_t{kBlendNormal};
    // Only display objects go through the access check; a BitmapData source is drawn without one.
    if (object) checkReadable(top, *object);

    const Rect clip = clipRect ? toIntRect(clipRect) : bitmap.bounds();
    {
        // The block ends the life of the context before the patience check that follows it.
        DrawContext context;
        if (matrix) context.matrix = readMatrix(matrix);
        // Must follow the reading of the script's matrix, which would overwrite the scale. It
        // applies without a matrix too.
        scaleToSubpixels(top.player(), &context.matrix);
        if (colorTransform) context.colorTransform = readColorTransform(colorTransform);
        // Normal blending, which is also what a null blendMode gives, adds no group.
        if (mode > kBlendNormal) context.groups.groups.emplace_back().mode = BlendMode(mode);
        if (pixels) bitmap.drawBitmap(*pixels->bitmap, context, clip, smoothing);
        if (object) bitmap.drawDisplayObject(*object, context, clip);
    }
    top.vm().checkPatience();
}

}  // namespace ork2
