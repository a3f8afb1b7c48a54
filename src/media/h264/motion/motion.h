#pragma once

#include "media/h264/core/slice_context.h"

// Per slice: fills the context's reference sets and its direct state.
void h264BeginSliceMotion(H264SliceContext&);

// Predicts all partitions of the current inter macroblock into the picture: waits for the reference's lines,
// interpolates, weights.
void h264PredictInter(H264SliceContext&);
