#pragma once

#include "media/h264/core/records.h"
#include "media/h264/h264.h"

// Pictures as the caller sees them.

struct H264DisplaySize {
    uint32_t cropLeft, cropTop;    // in luma samples
    uint32_t width, height;        // cropped, samples as coded
    uint32_t sarWidth, sarHeight;  // of a sample; 0 when the sequence does not tell
};

H264DisplaySize h264DisplaySize(const H264SeqParamSet&);
void h264FillFormat(const H264SeqParamSet&, H264FormatInfo&);

// Copies a picture as 4:2:0 with square samples into the caller's planes, within the caller's limits. Rows of
// interlaced sequences are blended.
void h264CopyPicture(const H264FrameStore&, const H264PlaneSet&);
