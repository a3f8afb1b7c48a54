#pragma once

#include "media/h264/core/records.h"

// Sample planes, macroblock records and motion of a frame store. Buffers that fit the sequence are kept.

bool h264AllocateBuffers(H264FrameStore&, const H264SeqParamSet&);
void h264FreeBuffers(H264FrameStore&);
void h264FillGrey(H264FrameStore&);              // a picture without content or motion
void h264ForgetMotion(H264MotionBlock& motion);  // as of an intra macroblock

// Which record of a motion or macroblock array belongs to a macroblock position.
inline int h264MacroblockIndex(bool mbaff, int widthInMbs, int x, int y) {
    return mbaff ? (y / 2 * widthInMbs + x) * 2 + (y & 1) : y * widthInMbs + x;
}
