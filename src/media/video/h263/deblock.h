#pragma once

#include <span>

#include "media/video/common/frame_buffer.h"

namespace h263 {

// The filter of the standard's Annex J over every inner block edge, in place. It changes only what is shown:
// prediction goes on from the unfiltered picture. `quantisers` has one for each macroblock.
void deblockPicture(FrameBuffer& picture, std::span<const uint8_t> quantisers);

}  // namespace h263
