#pragma once

#include <vector>

#include "media/h264/core/parameter_sets.h"

// The slice group of each macroblock address of a slice's picture.
std::vector<uint8_t> h264SliceGroupMap(const H264SeqParamSet&, const H264PicParamSet&,
                                       const H264SliceHeader&);
