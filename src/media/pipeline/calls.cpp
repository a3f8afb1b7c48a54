#include "media/pipeline/video_view.h"
#include "player/calls/video.h"

BitmapSurface* video_calls::picture(DisplayObject& video, bool isUpright) {
    return VideoView::of(video).decodeToBitmap(isUpright);
}
