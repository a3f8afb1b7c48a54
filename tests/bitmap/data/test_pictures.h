/*
 * Builds pictures from lists of pixels, row after row, and reads them back, for tests that compare
 * whole pictures.
 */
#pragma once

#include <memory>
#include <random>
#include <vector>

#include "bitmap/data/pixel.h"
#include "bitmap/data/pixel_ops.h"

using Picture = std::unique_ptr<RasterTarget>;
using Pixels = std::vector<uint32_t>;

/* The width must be positive and divide the number of pixels, as the height follows from it.
   Pixels are stored as given, so colours must already be premultiplied. */
inline Picture pictureOf(int width, bool transparent, const Pixels& pixels) {
    Picture picture = makeSurface(width, pixels.size() / width, transparent ? kPixels32Alpha : kPixels32);
    for (size_t i = 0; i < pixels.size(); ++i) *pixelAddress(*picture, i % width, i / width) = pixels[i];
    return picture;
}

inline Pixels pixelsOf(const RasterTarget& picture) {
    Pixels pixels;
    for (int y = 0; y < picture.height(); ++y)
        pixels.insert(pixels.end(), pixelAddress(picture, 0, y), pixelAddress(picture, picture.width(), y));
    return pixels;
}

inline Picture randomPicture(std::mt19937& random, int width, int height, bool transparent) {
    Pixels pixels(width * height);
    for (uint32_t& pixel : pixels) {
        /* A transparent picture is about a quarter opaque and a quarter empty. */
        const int sort = transparent ? random() % 4 : 0;
        pixel = sort == 0 ? random() | kOpaque : sort == 1 ? 0 : premultiplyPixel(random());
    }
    return pictureOf(width, transparent, pixels);
}
