#pragma once

#include <cstdint>
#include <vector>

#include "bitmap/data/color_ops.h"

class WorkerPool;

// Operations driven by a sequence of numbers that follows from a seed. Movies rely on the very sequence: the
// same seed makes the same picture everywhere.

struct NoiseSettings {
    int32_t seed = 0;
    int32_t channels = kRedChannel | kGreenChannel | kBlueChannel;  // other colours become 0, alpha 255
    bool grayscale = false;                                         // one value for all three colours
};

// Fills the target with values from `low` to `high`, which is not below it.
void noise(RasterTarget& target, const NoiseSettings& settings, uint8_t low, uint8_t high);

struct PerlinSettings : NoiseSettings {
    struct Offset {
        double x = 0, y = 0;
    };

    double baseX = 0, baseY = 0;  // the first octave's period in pixels; 0: no change in that direction
    std::vector<Offset> octaves;
    bool stitch = false;        // opposite sides fit together
    bool fractalNoise = false;  // else turbulence
};
void perlinNoise(RasterTarget& target, const PerlinSettings& settings, WorkerPool* workers = nullptr);

// Copies `count` more pixels of the rectangle, in an order that looks random and names each pixel once. When
// source and destination are one target, those pixels of the source rectangle become `fillColor` instead.
// Nothing happens to a rectangle one pixel wide or high.
struct Dissolved {
    uint32_t seed;  // to go on with
    Rect changed;
};
Dissolved pixelDissolve(const RasterTarget& source, RasterTarget& destination, Rect sourceRect,
                        Point destPoint, uint32_t seed, int32_t count, uint32_t fillColor);
