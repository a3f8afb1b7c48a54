#pragma once

#include <memory>
#include <vector>

#include "media/h264/core/scale_tables.h"
#include "media/h264/core/slice_context.h"

// A picture whose slices have all arrived, with everything needed to decode it on any thread.

struct H264PictureJob {
    std::shared_ptr<const H264SeqParamSet> sps;
    std::shared_ptr<const H264PicParamSet> pps;
    std::shared_ptr<const H264ScaleTables> scales;
    const H264PictureRecord* picture;
    bool mbaff;
    bool eightBitOutput;  // samples of more than 8 bits are reduced once the picture is complete
    std::vector<std::unique_ptr<H264SliceRecord>> slices;

    // For the thread that waits for the job.
    int decodedMacroblocks = 0;
    bool finished = false;  // under the lock of the workers
};

// Decodes the slices in address order. However that goes, all lines of the picture are signalled in the end.
void h264DecodePicture(H264PictureJob&, H264SliceContext&);
