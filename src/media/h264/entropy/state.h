#pragma once

#include <cstdint>

#include "media/h264/bits.h"

// What entropy decoding carries from macroblock to macroblock of a slice.

struct H264EntropyState {
    H264BitReader bits;
};
