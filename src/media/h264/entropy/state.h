#pragma once

#include <cstdint>

#include "media/h264/bits.h"
#include "media/h264/entropy/cabac_engine.h"

// What entropy decoding carries from macroblock to macroblock of a slice.

struct H264EntropyState {
    H264BitReader bits;  // CAVLC
    H264CabacEngine cabac;
    int skipRun;      // CAVLC: macroblocks still to skip; -1: the next one starts with a new run
    int lastQpDelta;  // CABAC
    // MBAFF pairs. A skipped top macroblock looks ahead for what the bottom one says.
    bool fieldPair, topSkipped, bottomKnown, bottomSkipped;
};
