#pragma once

#include "media/h264/core/records.h"

// Sample planes and motion of a frame store. Buffers that fit the sequence are kept.

bool h264AllocateBuffers(H264FrameStore&, const H264SeqParamSet&);
void h264FreeBuffers(H264FrameStore&);
void h264FillGrey(H264FrameStore&);  // a picture without content or motion
