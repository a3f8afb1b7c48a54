#pragma once

#include <cstdint>
#include <functional>

struct BitmapSurface;

// Softens the borders between the 8 by 8 blocks of a JPEG picture, before its samples become colours: flat
// areas are blurred, and elsewhere steps too small to belong to the picture are evened out.
//
// `readRow` gives the next row of `out`'s size, with 1 (grey) or 3 (Y, Cb, Cr) components to a pixel. When it
// answers false, so does this.
bool jpegSmooth(int components, int64_t lumaStrength, int64_t chromaStrength, BitmapSurface* out,
                const std::function<bool(uint8_t* samples)>& readRow);
