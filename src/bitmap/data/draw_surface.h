#pragma once

#include "foundation/rect.h"

struct BitmapSurface;
struct DrawContext;
class Player;
class Raster;
class RasterTarget;

// The renderer, for targets off the stage. It works with the stage's quality, so a context maps twips to the
// target's pixels times the stage's antialias scale. `clip` is in pixels; what is there stays below.

void beginOffscreenPass(Player& player, Raster& raster, RasterTarget& target, const Rect& clip);

// The surface is no view of the target.
void drawSurfaceToTarget(Player& player, RasterTarget& target, BitmapSurface& surface, DrawContext context,
                         const Rect& clip, bool smoothing);
