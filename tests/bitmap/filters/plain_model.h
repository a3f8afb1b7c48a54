#pragma once

#include <cstdint>
#include <vector>

#include "bitmap/filters/filter.h"

// The filters once more, straight from their formulas: a pixel at a time, on the whole picture.

struct Image {
    int width = 0, height = 0;
    bool transparent = true;
    std::vector<uint32_t> pixels = std::vector<uint32_t>(width * height);

    bool has(int x, int y) const { return x >= 0 && x < width && y >= 0 && y < height; }
    uint32_t& at(int x, int y) { return pixels[y * width + x]; }
    uint32_t get(int x, int y) const { return has(x, y) ? pixels[y * width + x] : 0; }
};

struct Use {
    Rect sourceRect;
    Point destPoint;
    FilterScale scale = {};
    int version = 10;
};

// False: the filter refuses.
bool applyModel(const BitmapFilter& filter, const Image& source, Image* destination, const Use& use);
