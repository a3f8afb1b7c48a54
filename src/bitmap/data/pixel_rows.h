#pragma once

#include <cstdint>

// Inner loops over rows of pixels, with the vector instructions that the processor has.

// pixelOver() for each.
void rowOver(const uint32_t* source, uint32_t* below, int32_t count);

// Its two forms.
void rowOverPlain(const uint32_t* source, uint32_t* below, int32_t count);
void rowOverAvx2(const uint32_t* source, uint32_t* below, int32_t count);  // `count`: a multiple of 8
