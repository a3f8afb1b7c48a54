#pragma once

struct BitmapSurface;
class DisplayObject;

// What the stage asks of the video decoders; media/pipeline/calls.cpp answers.
namespace video_calls {

// What a video object shows now, or null. `isUpright`: it is drawn neither turned, skewed nor mirrored.
BitmapSurface* picture(DisplayObject& video, bool isUpright);

}  // namespace video_calls
