#pragma once

#include <memory>

#include "media/h264/bits.h"
#include "media/h264/core/parameter_sets.h"

// Parameter sets are immutable once parsed: pictures in flight share them with the tables, and a new set with
// the same id takes the old one's place there.

using H264SeqParamSets = std::shared_ptr<const H264SeqParamSet>[32];
using H264PicParamSets = std::shared_ptr<const H264PicParamSet>[256];

// Each reads the payload behind the NAL unit header into the table. A set that is refused after its id was
// read leaves its slot empty. Returns the new set, or null.
const H264SeqParamSet* h264ParseSeqParamSet(H264BitReader, H264SeqParamSets&);
const H264PicParamSet* h264ParsePicParamSet(H264BitReader, H264PicParamSets&);
