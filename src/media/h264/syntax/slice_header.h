#pragma once

#include "media/h264/syntax/parameter_set_parser.h"

// Reads a slice header and finds the parameter sets it names; the reader is left at the slice data. False for
// a slice that is broken or names a set that is missing.
struct H264ParsedSlice {
    H264SliceHeader header;
    std::shared_ptr<const H264SeqParamSet> sps;
    std::shared_ptr<const H264PicParamSet> pps;
};

bool h264ParseSliceHeader(H264BitReader&, unsigned nalRefIdc, unsigned nalUnitType, const H264SeqParamSets&,
                          const H264PicParamSets&, H264ParsedSlice&);
