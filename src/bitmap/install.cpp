/*
 * Connects the picture code to the hooks that movies and the display list call. Two small
 * functions adapt the image codecs to what a movie asks for, and the script bitmap hooks go
 * straight to AttachedBitmap.
 */
#include "bitmap/install.h"

#include "bitmap/codecs/codecs.h"
#include "bitmap/data/shown_bitmaps.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/movie_hooks.h"
#include "player/movie/movie_thread.h"
#include "player/movie/tags.h"

namespace {

// The size is written even when the answer is false.
bool readImageSize(const uint8_t* data, uint32_t length, int32_t* width, int32_t* height) {
    const ImageSize size = imageSize({data, length});
    *width = size.width;
    *height = size.height;
    return size.isDecodable();
}

bool decodeCharacter(const BitmapCharacter& bitmap, BitmapSurface* out) {
    MovieThread& movie = *bitmap.movie;
    const auto [file, alpha, deblocking] = bitmap.imageData();
    // PNG alone is held to the player's size limit here, before decodeImage() runs; the limit
    // depends on the movie's version.
    if (imageKind(file) == ImageKind::kPng) {
        const ImageSize size = imageSize(file);
        if (!movie.player->isBitmapSizeAllowed(size.width, size.height, getMovieVersion(&movie)))
            return false;
    }
    JpegExtras extras{.alpha = alpha, .deblocking = deblocking};
    // Tables that a movie keeps once for its pictures go only with characters of this tag.
    if (bitmap.tagCode == kTagJpegBitmap) extras.tables = {movie.jpegTables, movie.jpegTablesLength};
    return decodeImage(file, out, extras);
}

}  // namespace

void installBitmaps() {
    movieHooks.imageSize = readImageSize;
    movieHooks.decodeImage = decodeCharacter;
    displayHooks.scriptBitmap = AttachedBitmap::describe;
    displayHooks.blitScriptBitmap = AttachedBitmap::blit;
    displayHooks.takeChangedPixels = AttachedBitmap::takeChangedPixels;
}
