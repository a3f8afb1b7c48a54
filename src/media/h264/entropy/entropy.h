#pragma once

#include "media/h264/core/slice_context.h"

// Slice data to macroblocks, CAVLC or CABAC as the picture parameter set says.

// Starts at slice->dataBit of slice->payload; false when there is nothing to decode.
bool h264BeginSliceData(H264SliceContext&);

// Parses the macroblock at the context's position: its record, motion block, coefficients and levels, skipped
// and direct motion included. Sets MbField before it calls h264LinkNeighbours. False: damaged data; the slice
// ends and the macroblock counts as not decoded.
bool h264ParseMacroblock(H264SliceContext&);

// After each macroblock that parsed: whether the slice goes on.
bool h264MoreMacroblocks(H264SliceContext&);
