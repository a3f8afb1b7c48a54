#pragma once

#include "media/h264/core/slice_context.h"

// Motion vectors: neighbours, predictors, skipped and direct macroblocks. All of it works on the context's
// neighbour cache; `h264StoreMotion` then fills the macroblock's records from it.

// The neighbours beside each row of blocks; after every h264LinkNeighbours.
void h264LocateNeighbours(H264SliceContext&);

// Fills the cache's borders; before the first vector of an inter macroblock.
void h264LoadMotion(H264SliceContext&);

// Writes one value to `width` x `height` blocks of the cache.
void h264FillRefIdx(H264SliceContext&, int list, int x, int y, int width, int height, int refIdx);
void h264FillVector(H264SliceContext&, int list, int x, int y, int width, int height, H264MotionVector);

// The predictor of the partition at block (x, y). `shape` is the macroblock's: Mb16x8 and Mb8x16 prefer the
// neighbour on their side.
H264MotionVector h264PredictVector(const H264SliceContext&, int list, int x, int y, int width, int refIdx,
                                   uint32_t shape);

void h264PredictSkip(H264SliceContext&);  // P_Skip

// Direct prediction of the 8x8 blocks in the mask `blocks`; sets their subMbShapes.
void h264PredictDirect(H264SliceContext&, unsigned blocks);

void h264StoreMotion(H264SliceContext&);       // from the cache
void h264StoreIntraMotion(H264SliceContext&);  // no motion
