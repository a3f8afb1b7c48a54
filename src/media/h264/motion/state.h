#pragma once

#include <cstdint>

#include "media/h264/core/records.h"

// What motion prediction keeps: the neighbours of the current macroblock, and the slice's direct prediction
// and implicit weights.

struct H264NeighbourCache {};

struct H264DirectState {};
