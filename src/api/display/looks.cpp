// How a display object is drawn.

#include <cmath>

#include "api/display/display_object.natives.h"
#include "api/display/objects.h"
#include "api/geom/values.h"
#include "api/integration/toplevel.h"
#include "api/shader/shader.h"
#include "display/bitmap_cache.h"
#include "display/moving.h"
#include "foundation/numbers.h"
#include "player/core/player.h"

namespace ork2 {
namespace {

// The alpha byte is forced on when a background is stored and taken off when it is read: 0x123456
// is kept as 0xFF123456 and comes back as 0x123456.
constexpr uint32_t kOpaque = 0xFF000000;

// Null unless the object has a cache with that use.
const BitmapCache::State* stateWith(const DisplayObject* object, uint32_t uses) {
    // Both the object and its cache may be missing, so callers may pass a null nativeObject
    // unchecked.
    const BitmapCache* cache = object ? object->ext->bitmapCache : nullptr;
    // One matching bit of `uses` is enough, so a mask of two uses asks whether either is on. The
    // pointer goes into the cache itself and is no copy.
    return cache && (cache->state.uses & uses) ? &cache->state : nullptr;
}

}  // namespace

// Without a native object this reads as false, and the setter does nothing; the other properties
// here treat that case in the same way, with zero or null.
bool DisplayObjectNatives::get_visible(NativeCall&, DisplayObjectObject* self) {
    return self->nativeObject && self->nativeObject->hasFlag(DisplayObject::kVisible);
}

void DisplayObjectNatives::set_visible(NativeCall&, DisplayObjectObject* self, bool value) {
    if (self->nativeObject) setVisible(*self->nativeObject, value);
}

double DisplayObjectNatives::get_alpha(NativeCall&, DisplayObjectObject* self) {
    return self->nativeObject ? alphaOf(*self->nativeObject) / 100 : 0;
}

// Scripts count in fractions, the native object in hundredths: 0.5 is passed on as 50, and the
// getter divides it again.
void DisplayObjectNatives::set_alpha(NativeCall&, DisplayObjectObject* self, double value) {
    if (self->nativeObject) setAlpha(*self->nativeObject, value * 100);
}

DisplayObjectObject* DisplayObjectNatives::get_mask(NativeCall&, DisplayObjectObject* self) {
    const DisplayObject* object = self->nativeObject;
    // An object that serves as a mask itself reports null, even if its maskLink is set.
    return object && !object->hasFlag(DisplayObject::kIsMask) ? DisplayObjectObject::of(object->ext->maskLink)
                                                              : nullptr;
}

void DisplayObjectNatives::set_mask(NativeCall&, DisplayObjectObject* self, DisplayObjectObject* value) {
    // A mask that has lost its native object clears the mask, just as null does.
    if (self->nativeObject) self->nativeObject->setMask(value ? value->nativeObject.get() : nullptr);
}

String* DisplayObjectNatives::get_blendMode(NativeCall& call, DisplayObjectObject* self) {
    return self->nativeObject ? PlayerToplevel::of(call).blendModeName(self->nativeObject->ext->blendMode)
                              : nullptr;
}

void DisplayObjectNatives::set_blendMode(NativeCall& call, DisplayObjectObject* self, String* value) {
    const uint8_t mode = PlayerToplevel::of(call).blendModeIndex(value);
    DisplayObject* object = self->nativeObject;
    if (!object) return;
    // Set before the comparison, so that assigning the mode it already has still marks the object
    // as controlled by script.
    object->flags |= DisplayObject::kScriptControlled;
    if (mode == object->ext->blendMode) return;
    object->setBlendMode(mode);
    object->invalidate();
}

void DisplayObjectNatives::set_blendShader(NativeCall& call, DisplayObjectObject* self, ShaderObject* value) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(value, "blendShader");
    // This reads through `value`, so it must follow the check of `value` itself. Both checks and
    // the making of the program come before the native object is looked at.
    top.checkNullArgument(value->data, "data");
    std::shared_ptr<const ShaderProgram> program = makeShaderProgram(top, value, ShaderUse::kBlend);
    DisplayObject* object = self->nativeObject;
    if (!object) return;
    // Keeps the program and the textures it samples in one allocation, so that they live and die
    // together.
    struct Blend {
        std::shared_ptr<const ShaderProgram> program;
        std::vector<std::shared_ptr<DrawnBitmap>> textures;
    };
    const auto blend = std::make_shared<Blend>(Blend{std::move(program), followTextures(*value, *object)});
    // The pointer handed over shares ownership of the whole Blend but points at the program, so
    // whoever holds the shader holds its textures too.
    object->setBlendShader({blend, blend->program.get()});
    object->setBlendMode(kBlendShader);
    changedByScript(*object);
}

bool DisplayObjectNatives::get_cacheAsBitmap(NativeCall&, DisplayObjectObject* self) {
    // Filters alone make this true, whatever the script has set.
    return stateWith(self->nativeObject, BitmapCache::kCacheAsBitmap | BitmapCache::kFilters);
}

void DisplayObjectNatives::set_cacheAsBitmap(NativeCall&, DisplayObjectObject* self, bool value) {
    // Compares with the script's own use, not with what the getter says. With filters only,
    // assigning true still records the use, while assigning false changes nothing and the getter
    // stays true. Assigning false to an object without a cache does not create one.
    if (value == bool(stateWith(self->nativeObject, BitmapCache::kCacheAsBitmap))) return;
    BitmapCache* cache = self->nativeObject ? BitmapCache::ensure(*self->nativeObject) : nullptr;
    if (!cache) return;
    cache->state.setUse(BitmapCache::kCacheAsBitmap, value);
    self->nativeObject->invalidate();
}

Atom DisplayObjectNatives::get_opaqueBackground(NativeCall& call, DisplayObjectObject* self) {
    const BitmapCache::State* state = stateWith(self->nativeObject, BitmapCache::kOpaqueBackground);
    // Null means no background, which keeps it apart from black, which reads as 0.
    return state ? call.core.uintToAtom(state->background & ~kOpaque) : Atom::null();
}

void DisplayObjectNatives::set_opaqueBackground(NativeCall& call, DisplayObjectObject* self, Atom value) {
    // Converting an object can run its valueOf, so this comes before the native object and its
    // cache are fetched.
    const uint32_t color = call.core.toUint32(value);
    DisplayObject* const object = self->nativeObject;
    BitmapCache* cache = object ? BitmapCache::ensure(*object) : nullptr;
    if (!cache) return;
    // Must be taken before the state changes, as changedByScript gets it to set against the new
    // looks.
    const Looks before(*object);
    // Null and undefined convert to 0, so only this use tells them from black.
    cache->state.setUse(BitmapCache::kOpaqueBackground, !value.isNullOrUndefined());
    cache->state.background = kOpaque | color;
    changedByScript(*object, before);
}

ScriptObject* DisplayObjectNatives::get_scrollRect(NativeCall& call, DisplayObjectObject* self) {
    const BitmapCache::State* state = stateWith(self->nativeObject, BitmapCache::kScrollRect);
    if (!state) return nullptr;
    return newRectangle(PlayerToplevel::of(call), state->scrollX / kTwipsPerPixel,
                        state->scrollY / kTwipsPerPixel, state->scrollWidth / kTwipsPerPixel,
                        state->scrollHeight / kTwipsPerPixel);
}

void DisplayObjectNatives::set_scrollRect(NativeCall&, DisplayObjectObject* self, ScriptObject* value) {
    DisplayObject* const object = self->nativeObject;
    BitmapCache* cache = object ? BitmapCache::ensure(*object) : nullptr;
    if (!cache) return;
    const Looks before(*object);
    // Null only switches the use off; the old numbers stay in the state, but the getter no longer
    // gets to them.
    cache->state.setUse(BitmapCache::kScrollRect, value);
    if (value) {
        const Rect pixels = toIntRect(value);
        cache->state.scrollX = pixelsToTwips(pixels.xmin);
        cache->state.scrollY = pixelsToTwips(pixels.ymin);
        // Subtracting as double keeps a very wide rectangle from overflowing the coordinate type.
        // Edges at 10 and 110 pixels give a width of 100, which is 2000 twips.
        cache->state.scrollWidth = pixelsToTwips(double(pixels.xmax) - pixels.xmin);
        cache->state.scrollHeight = pixelsToTwips(double(pixels.ymax) - pixels.ymin);
    }
    changedByScript(*object, before);
}

ScriptObject* DisplayObjectNatives::get_scale9Grid(NativeCall& call, DisplayObjectObject* self) {
    // An empty grid reads as null, even if a script has assigned it as a rectangle.
    if (!self->nativeObject || self->nativeObject->ext->scale9Grid.isEmpty()) return nullptr;
    const Rect grid = self->nativeObject->ext->scale9Grid;
    return newRectangle(PlayerToplevel::of(call), grid.xmin / kTwipsPerPixel, grid.ymin / kTwipsPerPixel,
                        grid.width() / kTwipsPerPixel, grid.height() / kTwipsPerPixel);
}

// A grid that cannot be laid out is stored all the same.
void DisplayObjectNatives::set_scale9Grid(NativeCall& call, DisplayObjectObject* self, ScriptObject* value) {
    DisplayObject* object = self->nativeObject;
    if (!object) return;
    Rect grid;
    if (value) {
        // Adds half a twip away from zero, so that a conversion that drops fractions rounds to the
        // nearest: 1.04 pixels are 20.8 twips, become 21.3 and end as 21; -1.04 ends as -21.
        const auto twips = [](double pixels) {
            return pixelsToTwips(pixels + std::copysign(0.5 / kTwipsPerPixel, pixels));
        };
        const RectangleValue pixels = readRectangle(value);
        // The edges are rounded, not the size, so a tiny grid may collapse: with x and width both
        // 0.03, the edges at 0.6 and 1.2 twips both become 1, and the check below throws.
        grid = {twips(pixels.x), twips(pixels.x + pixels.width), twips(pixels.y),
                twips(pixels.y + pixels.height)};
    }
    const Looks before(*object);
    object->setScale9Grid(grid);
    changedByScript(*object, before);
    Matrix inverse;
    // The inverse itself is not used; inverting only tests whether the matrix allows a grid, which
    // one scaled to zero does not. Since the grid is already stored and announced, a script that
    // catches the error still has the new one. Clearing with null skips the check.
    if (value && (grid.xmax <= grid.xmin || grid.ymax <= grid.ymin || !object->matrix.invert(&inverse))) {
        call.toplevel().throwArgumentError(ErrorId::kInvalidParameter);
    }
}

}  // namespace ork2
