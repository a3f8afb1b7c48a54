/*
 * Passes two calls for a video object on to its VideoView: one for a bitmap, one to draw on a
 * raster.
 */
#include "media/pipeline/video_view.h"
#include "player/calls/video.h"

BitmapSurface* video_calls::picture(DisplayObject& video, bool isUpright) {
    return VideoView::of(video).decodeToBitmap(isUpright);
}

bool video_calls::drawOnCard(DisplayObject& video, Raster& raster, const std::array<FloatPoint, 4>& corners,
                             const BlendGroup* group) {
    return VideoView::of(video).drawOnCard(raster, corners, group);
}
