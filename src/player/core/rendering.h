#pragma once

#include <cstdint>

class RasterTarget;

namespace host {
struct Window;
}

// How pictures are made: the window's surface and the chosen quality. They outlast the movies.
struct Rendering {
    host::Window* window = nullptr;  // null: none is open
    RasterTarget* presentationSurface = nullptr;
    int32_t screenDensity = 1;  // pixels of the screen for each of the window's, across and down
    int32_t stageWidth = 0, stageHeight = 0;  // pixels
    int32_t redrawRegionMode = 0;
    int32_t quality = 2;  // 0 to 2; the antialias scale is 1 << quality
    bool bestQuality = false;
    bool automaticQuality = false;
    int32_t qualityTrend = 0;  // fast steps in a row; below 0: slow ones
    uint32_t updateWalks = 0;  // an object that was marked as changed before the last one may not be any more
};
