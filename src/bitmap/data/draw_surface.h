#pragma once

#include "foundation/geometry/rect.h"

struct AcceleratedCopy;
struct BitmapSurface;
struct BlendGroup;
struct DrawContext;
class Player;
class Raster;
class RasterTarget;

// Where targets meet the renderer. Off the stage it works with the stage's quality too, so a context maps
// twips to the target's pixels times the stage's antialias scale. Rectangles are pixels; what is in a target
// stays below.

void beginOffscreenPass(Player& player, Raster& raster, RasterTarget& target, const Rect& clip);

// In the middle of a pass: paints what the raster has, and lays the picture's pixels from `first` on over
// `place`. `group`: for a graphics card, which draws the picture's copy; see RenderPass::groupOnCard().
void blitToRaster(Player& player, const RasterTarget& picture, AcceleratedCopy& copy, Raster& raster,
                  const Rect& place, const BlendGroup* group, Point first = {});

// For a picture that would be laid there but is outside of what is being painted. Edges painted before and
// after one mix otherwise than those painted together, and they shall look the same whatever part they are
// in.
void partShapes(Raster& raster, const Rect& place);

// The surface is no view of the target.
void drawSurfaceToTarget(Player& player, RasterTarget& target, BitmapSurface& surface, DrawContext context,
                         const Rect& clip, bool smoothing);
