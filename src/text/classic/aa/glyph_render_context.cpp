/*
 * Answers for the shapes and pictures of glyphs out of two caches under one mutex. An entry first
 * gets its shape, then place gives it a rectangle, and renderGlyph later fills in the image. Both
 * of the latter go through paramsOf, so that the picture has the size of the rectangle.
 */
#include "text/classic/aa/glyph_render_context.h"

#include <cassert>
#include <cmath>
#include <utility>

#include "foundation/player_globals.h"
#include "memory/script_thread.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/tags.h"
#include "text/classic/aa/distance_field.h"

namespace {

// As if the glyph stood in the pixel at the surface's corner: its picture is the same in any other.
GlyphRenderParams paramsOf(const GlyphList& list, const GlyphStyle& style, const GlyphEntry& glyph) {
    return {.x = glyph.x - std::floor(glyph.x),
            .y = std::ceil(glyph.y) - glyph.y,
            .size = float(glyph.size) / 4,
            .scaleX = list.scaleX,
            .scaleY = list.scaleY,
            .angle = list.angle,
            .lcd = list.mode,
            .gridFit = GridFit{glyph.gridFitType},
            .outsideCutoff = style.adjustedOutside,
            .insideCutoff = style.adjustedInside,
            .movieVersion = list.movieVersion};
}

}  // namespace

// Only fonts of tag 91 have hints, which act across the text.
GlyphRenderContext::ShapeKey GlyphRenderContext::keyOf(const GlyphList& list, const GlyphEntry& glyph) {
    const bool fits =
        list.followsHints && static_cast<const FontCharacter*>(glyph.font)->tagCode == kTagFont4;
    // Fonts without fitting share one key for all sizes, so one shape serves them all.
    return {glyph.fontHash, glyph.glyph, fits ? float(glyph.size) / 4 * list.scaleY : kOutlineEm};
}

std::shared_ptr<const DistanceShape> GlyphRenderContext::shapeOf(const GlyphList& list,
                                                                 const GlyphEntry& glyph) {
    const auto& font = *static_cast<const FontCharacter*>(glyph.font);
    const ShapeKey key = keyOf(list, glyph);
    // Held while the shape is built, so no two threads build the same one. A caller must not hold
    // the mutex already, as it can't be locked twice.
    const std::lock_guard lock(mutex_);
    if (auto known = shapes_.lookup(key)) return known;
    std::optional<GlyphOutline> outline = buildEmbeddedGlyphOutline(font, glyph.glyph, key.fittedTo);
    // Damage is not remembered: the next call tries again.
    if (!outline) return nullptr;
    auto shape = std::make_shared<const DistanceShape>(std::move(*outline), zonesOfGlyph(font, glyph.glyph));
    shapes_.insert(key, shape, shape->byteSize());
    return shape;
}

GlyphPlacement GlyphRenderContext::place(const DistanceShape& shape, const GlyphList& list,
                                         const GlyphStyle& style, GlyphEntry* glyph) {
    const GlyphPlacement placement = placeGlyph(shape, paramsOf(list, style, *glyph));
    glyph->left = truncToInt(std::floor(glyph->x)) + placement.originX;
    glyph->right = glyph->left + placement.width;
    glyph->bottom = truncToInt(std::ceil(glyph->y)) - placement.originY;
    glyph->top = glyph->bottom - placement.height;
    return placement;
}

void GlyphRenderContext::renderGlyph(const GlyphList& list, GlyphEntry* glyph) {
    const ImageKey key{keyOf(list, *glyph), paramsOf(list, list.styles[glyph->style], *glyph)};
    const bool cached = list.angle == 0;  // turned text hardly comes twice alike
    if (cached) {
        const std::lock_guard lock(mutex_);
        if ((glyph->image = images_.lookup(key))) return;
    }
    const auto shape = shapeOf(list, *glyph);
    // The entry then goes without a new image.
    if (!shape) return;
    glyph->image =
        std::make_shared<const GlyphImage>(::renderGlyph(*shape, key.params, placeGlyph(*shape, key.params)));
    const std::lock_guard lock(mutex_);
    // The picture was made without the lock, so another thread may have put in the same one
    // meanwhile.
    if (cached && !images_.lookup(key)) images_.insert(key, glyph->image, glyph->image->pixels.size());
}

GlyphRenderContext& getGlyphRenderContext(Player& player) {
    assert(script_thread::isCurrent());
    PlayerGlobals& globals = *player.globals;
    if (!globals.glyphRenderContext) {
        globals.glyphRenderContext = new GlyphRenderContext;
        // Registered just once for each context made, together with the pointer that it clears.
        globals.onRelease([](PlayerGlobals& all) { delete std::exchange(all.glyphRenderContext, nullptr); });
    }
    return *globals.glyphRenderContext;
}
