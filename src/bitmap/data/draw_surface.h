#pragma once

#include "foundation/geometry/rect.h"

struct BitmapSurface;
struct DrawContext;
class Player;
class Raster;
class RasterTarget;

// Where targets meet the renderer. Off the stage it works with the stage's quality too, so a context maps
// twips to the target's pixels times the stage's antialias scale. Rectangles are pixels; what is in a target
// stays below.

void beginOffscreenPass(Player& player, Raster& raster, RasterTarget& target, const Rect& clip);

// In the middle of a pass: paints what the raster has, and lays the picture's pixels from (0, 0) on over
// `place`.
void blitToRaster(Player& player, const RasterTarget& picture, Raster& raster, const Rect& place);

// The surface is no view of the target.
void drawSurfaceToTarget(Player& player, RasterTarget& target, BitmapSurface& surface, DrawContext context,
                         const Rect& clip, bool smoothing);
