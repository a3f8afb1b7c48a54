#pragma once

#include "player/movie/movie.h"

// What a file or reply holds, by its first 8 bytes: a movie, or an image that can be shown as one.
Movie::ContentKind contentKindOf(const uint8_t* data, uint32_t count);
bool isCompressedMovie(const uint8_t* data);  // by its first 3
