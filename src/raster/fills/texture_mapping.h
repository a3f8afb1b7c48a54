#pragma once

#include <cstdint>

#include "foundation/geometry/point.h"

// From destination pixels to the texels of a bitmap seen in perspective: u, v and t are linear in the pixel,
// and the texel is (u / t, v / t).
struct TextureMapping {
    struct Row {
        float perX = 0, perY = 0, origin = 0;
        float at(float x, float y) const { return perX * x + perY * y + origin; }
    };

    // How one side of the bitmap is laid out. Clamped: texels in 16.16, up to `limit`. Repeating: whole turns
    // in 16.16, `limit` texels each. A side that has no two texels to go between shows its first one.
    struct Side {
        float scale = 1;  // of a texture coordinate that runs from 0 to 1
        int32_t limit = 0;

        static Side of(int size, bool repeating);
        bool isClamped() const { return limit > 0x7FFE; }
        int32_t lastTexel() const { return isClamped() ? (limit >> 16) + 1 : limit; }
    };

    Row u, v, t;
    Side width, height;

    struct Corner {
        FloatPoint pixel;
        float u, v, t;  // t is 1 without perspective; u and v are multiplied by it
    };
    static TextureMapping forTriangle(const Corner corners[3], int width, int height, bool repeating);
};
