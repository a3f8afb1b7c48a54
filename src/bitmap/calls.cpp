/*
 * Forwards the player's calls about bitmaps, filters, caches and objects in space to the code that
 * does the work. Several functions only pass their arguments on. Image decoding first gathers what
 * the movie stores beside the picture, and the two calls about moves in space choose their steps
 * from the object or its children. Filter lists go out as bare pointers that the caller owns until
 * it hands them back to be deleted.
 */
#include "bitmap/cache/cache_3d_state.h"
#include "bitmap/cache/cached_picture.h"
#include "bitmap/cache/perspective_settings.h"
#include "bitmap/codecs/codecs.h"
#include "bitmap/data/shown_bitmaps.h"
#include "display/display_object.h"
#include "player/calls/bitmap.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "player/movie/tag_reader.h"
#include "player/movie/tags.h"

void bitmap_calls::imageSize(std::span<const uint8_t> file, int32_t* width, int32_t* height) {
    const ImageSize size = ::imageSize(file);
    *width = size.width;
    *height = size.height;
}

void bitmap_calls::decodeImage(const BitmapCharacter& bitmap, BitmapSurface* out) {
    const Movie& movie = *bitmap.movie;
    const auto [file, alpha, deblocking] = bitmap.imageData();
    JpegExtras extras{.alpha = alpha, .deblocking = deblocking};
    // Only this tag takes the tables that the movie shares; for the others `tables` stays empty.
    if (bitmap.tagCode == kTagJpegBitmap) extras.tables = {movie.jpegTables, movie.jpegTablesLength};
    ::decodeImage(file, out, extras);
}

void bitmap_calls::scriptBitmap(const DisplayObject& object, ShownBitmap* out) {
    AttachedBitmap::describe(object, out);
}

bool bitmap_calls::takeChangedPixels(DisplayObject& object, Rect* pixels) {
    return AttachedBitmap::takeChangedPixels(object, pixels);
}

bool bitmap_calls::blitScriptBitmap(DisplayObject& object, Raster& raster, Point corner,
                                    const BlendGroup* group) {
    return AttachedBitmap::blit(object, raster, corner, group);
}

DisplayObjectFilterList* bitmap_calls::readFilters(TagReader& reader) {
    auto* filters = new DisplayObjectFilterList;
    filters->read(reader);
    reader.truncated = false;  // a short list is no damage
    return filters;
}

void bitmap_calls::freeFilters(DisplayObjectFilterList* filters) {
    delete filters;
}

BitmapCache* bitmap_calls::createCache(DisplayList* list, Player* player) {
    return new CachedPicture(list, player);
}

void bitmap_calls::createPerspective(DisplayObject& root) {
    createRootPerspective(root);
}

void bitmap_calls::movedInSpace(DisplayObject& object) {
    // The return to planes has to come before the second call, which runs in either case.
    if (object.has3DTransform() && !Cache3DState::of(object).byScript) returnToPlanes(object);
    takeAlongIntoSpace(object);
}

void bitmap_calls::leftPlaceInSpace(DisplayObject& parent) {
    // One direct child that needs space is enough to stop here; a parent without children leaves
    // at once.
    for (const DisplayObject* child = parent.firstChild; child; child = child->nextSibling) {
        if (needsSpace(*child)) return;
    }
    leftSpace(parent);
}
