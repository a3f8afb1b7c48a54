#pragma once

#include <cstdint>

struct BitmapSurface;

// The pixels of tags 20 and 36: `data` from the format on. Without pixels when the format or size is
// impossible; pixels for which there is no data are 0.
void decodeLosslessBitmap(const uint8_t* data, uint32_t length, bool withAlpha, BitmapSurface* out);
