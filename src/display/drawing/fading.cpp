/*
 * Decides whether drawing can be left out because the colours make it fully transparent. The
 * colours passed in must already combine those of the surroundings with the object's own. The test
 * for a whole picture starts with the one for a single object and then walks the tree below it.
 */
#include "display/drawing/fading.h"

#include "display/bitmap_cache.h"
#include "display/display_object.h"
#include "player/core/input.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "raster/color_transform.h"

// A background has its own colour, as the frame of the focus has, and letters may be drawn by the device.
static bool ignoresColors(const DisplayObject& object) {
    const BitmapCache* const cache = object.ext->bitmapCache;
    const bool isText =
        object.isTextField() || (object.character && object.character->kind == kStaticTextKind);
    const auto& focus = object.player().input.focus;
    const bool isFramed = focus.rectShown && focus.object == &object;
    return isText || isFramed || (cache && (cache->state.uses & BitmapCache::kOpaqueBackground));
}

bool hasFadedAway(const DisplayObject& object, const ColorTransform& colors) {
    // Multiplier 0 leaves just the offset as alpha, so 0 or less is invisible for every source
    // pixel, while an offset of 40 still shows.
    if (colors.alphaMultiplier != 0 || colors.alphaOffset > 0 || ignoresColors(object)) return false;
    // Begins with the object itself, then goes up to the root: such a blend further out matters
    // too.
    for (const DisplayObject* around = &object; around; around = around->parent) {
        const uint8_t mode = around->ext->blendMode;
        if (mode == kBlendAlpha || mode == kBlendShader) return false;  // it takes away what lies below
    }
    return true;
}

bool hasPictureFadedAway(const DisplayObject& object, const ColorTransform& colors) {
    if (!hasFadedAway(object, colors)) return false;
    // Starts with the object, so its own 3D transform counts too. One exception anywhere below is
    // enough to keep the picture.
    for (const DisplayObject* inner = &object; inner; inner = inner->nextInTree(&object)) {
        if (ignoresColors(*inner) || inner->has3DTransform()) return false;
    }
    return true;
}
