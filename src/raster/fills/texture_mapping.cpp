/*
 * Turns three corners with texture coordinates into the linear functions that give u, v and t at a
 * pixel.
 */
#include "raster/fills/texture_mapping.h"

TextureMapping::Side TextureMapping::Side::of(int size, bool repeating) {
    if (repeating) return {65536, size >= 2 && size <= 8191 ? size - 1 : 0};
    if (size < 2 || size > 32767) return {1, 0};
    // Five texels give a scale of 262144 and a limit of 262143, whose last texel is 4. At 32767
    // texels the limit still fits 32 bits.
    return {(size - 1) * 65536.0f, (size - 1) * 65536 - 1};
}

TextureMapping TextureMapping::forTriangle(const Corner corners[3], int width, int height, bool repeating) {
    const auto [x0, y0] = corners[0].pixel;
    const float dx1 = corners[1].pixel.x - x0, dy1 = corners[1].pixel.y - y0;
    const float dx2 = corners[2].pixel.x - x0, dy2 = corners[2].pixel.y - y0;
    // Inverts the matrix of the two edges. Edges (10, 0) and (0, 20) give k = 1/200, a = 0.1 and d
    // = 0.05.
    const float k = 1 / (dx1 * dy2 - dy1 * dx2);
    const float a = dy2 * k, b = -dy1 * k, c = -dx2 * k, d = dx1 * k;
    const float e = (dx2 * y0 - dy2 * x0) * k, f = (dy1 * x0 - y0 * dx1) * k;
    auto row = [&](float Corner::*value, float scale) {
        const float q0 = corners[0].*value, dq1 = corners[1].*value - q0, dq2 = corners[2].*value - q0;
        return Row{(a * dq1 + b * dq2) * scale, (c * dq1 + d * dq2) * scale,
                   (q0 + e * dq1 + f * dq2) * scale};
    };
    TextureMapping m;
    m.width = Side::of(width, repeating);
    m.height = Side::of(height, repeating);
    m.u = row(&Corner::u, m.width.scale);
    m.v = row(&Corner::v, m.height.scale);
    m.t = row(&Corner::t, 1);
    return m;
}
