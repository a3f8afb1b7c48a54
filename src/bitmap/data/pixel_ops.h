#pragma once

#include <cstdint>
#include <memory>

#include "foundation/geometry/point.h"
#include "foundation/geometry/rect.h"
#include "raster/raster_target.h"

class WorkerPool;
struct ColorTransform;

// Moving pixels within and between 32-bit targets.
//
// Rectangles and points are pixels and may lie anywhere: they are clipped. A source may be the destination
// too; the result is then that of a source copied first. Nobody is told of the change: for a BitmapData the
// caller ends with invalidateRect(). With `workers` large areas are shared among threads.

// A target in memory, all 0; null when it cannot be had.
std::unique_ptr<RasterTarget> makeSurface(int32_t width, int32_t height, PixelFormat format);
// One with the pixels of `area`, which lies inside the source.
std::unique_ptr<RasterTarget> copyOfArea(const RasterTarget& source, const Rect& area);

// Of the size of `model`, with that top left corner.
Rect rectAt(Point corner, const Rect& model);

// Reduces two rectangles of one size to what lies inside both targets. False: nothing does, and they stay.
bool clipCopyRects(const RasterTarget& source, const RasterTarget& destination, Rect* sourceRect,
                   Rect* destRect);

// The parts of `outer` outside `inner`: left and right at full height, then above and below. Gives how many.
int subtractRect(const Rect& inner, const Rect& outer, Rect out[4]);

struct CopyOptions {
    // Off: the source is laid over the destination. A transparent one always is over an opaque destination.
    bool copyAlpha = true;
    const RasterTarget* alpha = nullptr;  // its alpha scales the source; nothing is copied outside of it
    Point alphaPoint = {};                // where in it the corner of the source rectangle lies
    WorkerPool* workers = nullptr;
};

// Gives the changed rectangle, or an empty one.
Rect copyPixels(const RasterTarget& source, RasterTarget& destination, const Rect& sourceRect,
                Point destPoint, const CopyOptions& options = {});

// What is uncovered keeps its pixels.
void scrollPixels(RasterTarget& target, int32_t dx, int32_t dy);

// An alpha multiplier above 1 that stands alone does nothing.
void colorTransform(RasterTarget& target, const Rect& area, const ColorTransform& transform,
                    WorkerPool* workers = nullptr);
