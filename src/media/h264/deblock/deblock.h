#pragma once

#include "media/h264/core/records.h"

// What the filter reads of a picture once its macroblocks are reconstructed.
struct H264DeblockPicture {
    const H264SeqParamSet* sps;
    const H264PicParamSet* pps;
    const H264PictureRecord* picture;
    const H264SliceRecord* const* slices;  // by H264MacroblockRecord::slice
    bool mbaff;
};

// Filters the macroblocks of one row (MBAFF: of a row of pairs), in address order: their inner, left and top
// edges. Rows come in order; the row below is already reconstructed, so the filter works in the picture.
// Macroblocks that were not decoded are left alone.
void h264DeblockRow(const H264DeblockPicture&, int row);
