#pragma once

#include "media/video/common/frame_buffer.h"
#include "media/video/h263/h263.h"

namespace h263 {

// To BT.601 in video range; a chroma sample is that of the mean of four pixels. `to` has the picture's size
// in whole macroblocks, and what it has more repeats the last column and row. False for an unknown format.
bool convertSource(const SourcePicture& picture, FrameBuffer& to);

}  // namespace h263
