#pragma once

#include "media/h264/core/slice_context.h"

// Forms the samples of the current macroblock in the picture, before deblocking, and clears its coefficients.
void h264ReconstructMacroblock(H264SliceContext&);
