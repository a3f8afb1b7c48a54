/*
 * Joins byte strings into whole files and decodes a file into a plain vector of pixels that tests
 * can compare.
 */
#pragma once

#include <cstdint>
#include <vector>

#include "bitmap/codecs/codecs.h"
#include "raster/bitmap_surface.h"

using Bytes = std::vector<uint8_t>;
using Pixels = std::vector<uint32_t>;

inline Bytes operator+(Bytes a, const Bytes& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

// Rows from the top; none when the file is refused.
inline Pixels decoded(const Bytes& file, const JpegExtras& extras = {}) {
    BitmapSurface picture;
    if (!decodeImage(file, &picture, extras)) return {};
    // The copy is one run, so rows must lie without gaps.
    const auto* pixels = reinterpret_cast<const uint32_t*>(picture.pixels);
    return {pixels, pixels + picture.width * picture.height};
}
