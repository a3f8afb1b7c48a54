#pragma once

#include <array>

#include "foundation/geometry/point.h"

struct BitmapSurface;
struct BlendGroup;
class DisplayObject;
class Raster;

// What the stage asks of the video decoders; media/pipeline/calls.cpp answers.
namespace video_calls {

// What a video object shows now, or null. `isUpright`: it is drawn neither turned, skewed nor mirrored.
BitmapSurface* picture(DisplayObject& video, bool isUpright);

// Draws the picture with the graphics card of a pass, over what that has so far: see
// GpuCard::blitTransformed(). False: it must be drawn in software.
bool drawOnCard(DisplayObject& video, Raster& raster, const std::array<FloatPoint, 4>& corners,
                const BlendGroup* group);

}  // namespace video_calls
