/*
 * Makes, keeps and frees the edges and fills that an object is rendered from. draw() first drops a
 * cache that no longer serves, then calls the character's own draw function if nothing is left;
 * otherwise the kept one goes on being used. Freeing returns the edges to the player's allocator
 * and deletes the fills, for one object or its whole tree.
 */
#include <utility>

#include "display/character_kind.h"
#include "display/display_object.h"
#include "display/drawing/draw_context.h"
#include "display/graphics.h"
#include "memory/edge_record_allocator.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/damage.h"
#include "player/movie/movie.h"
#include "raster/raster.h"

// What an object's last draw produced. It serves the pictures that follow, and the hit tests, until the
// object changes.

void DisplayObject::draw(const DrawContext& context, const Scale9Grid* grid, bool transient, bool clipOnly) {
    Raster* raster = targetRaster();
    if (!raster || !character) return;
    const bool forOtherRaster = fillRecords && fillRecords->owner != raster;
    const bool lacksLines =
        fillRecords && fillRecords->partial && !fillRecords->partial->covers(context.shown);
    // A transient cache does not serve a lasting draw, but a lasting one serves both.
    if (forOtherRaster || lacksLines || (hasFlag(kTransientCache) && !transient)) freeRenderCache();
    if (renderEdges || fillRecords) return;
    if (character->movie && character->movie->status) return;

    if (context.isFlat() && movieVersion() >= 8) return;
    const CharacterKindOps& content = contentOf(*this);
    if (!content.draw) return;
    // Set after the cache was freed, as freeing clears it.
    if (transient) flags |= kTransientCache;
    if (!content.draw(*this, {context, grid, transient, clipOnly})) reportDamage(*character);
}

void DisplayObject::freeRenderCache() {
    flags &= ~kTransientCache;
    if (ext->graphics) ext->graphics->forgetDrawing();
    if (renderEdges) player().edgeRecords().giveList(std::exchange(renderEdges, nullptr));
    while (FillColorRecord* fill = fillRecords) {
        // The next fill is read before its owner is deleted.
        fillRecords = fill->nextFill;
        delete fill;
    }
}

void DisplayObject::freeRenderCacheTree() {
    for (DisplayObject* object = this; object; object = object->nextInTree(this)) object->freeRenderCache();
}
