/*
 * Moves runs of pixels between a target row of 15 or 32 bits a pixel and the four-lane colours
 * that painting works in. chooseDestination() picks one store and one fetch procedure for a
 * raster, so the runs themselves need not test its format. storePixel() writes a fully covered
 * pixel directly and goes through the painter's fetch and store only for partial cover.
 */
#include "raster/scan/destination.h"

#include <algorithm>
#include <array>

#include "raster/kernels/lanes.h"
#include "raster/kernels/span_kernels.h"
#include "raster/scan/band_painter.h"

namespace {

// Added to the channels before they lose their low 3 bits.
constexpr uint8_t kDither[4][4] = {{7, 0, 5, 1}, {2, 6, 4, 3}, {4, 3, 7, 2}, {0, 6, 1, 5}};

uint16_t* pixels15(const BandPainter& painter, int x) {
    return reinterpret_cast<uint16_t*>(painter.destRow) + x;
}

uint32_t* pixels32(const BandPainter& painter, int x) {
    return reinterpret_cast<uint32_t*>(painter.destRow) + x;
}

// Capped before and after the dither is added, because packPixel15() merely masks: 255 + 7 = 262
// would leave 262 & 0xF8 = 0, a dark channel instead of a full one.
uint16_t dithered(ColorQuad c, uint8_t dither) {
    auto channel = [&](uint16_t v) { return uint16_t(std::min(std::min<int>(v, 255) + dither, 255)); };
    return packPixel15({channel(c.blue), channel(c.green), channel(c.red), 0});
}

void store15(const BandPainter& painter, int x0, int x1, const ColorQuad* colors, bool) {
    const uint8_t* dither = kDither[painter.destY & 3];
    uint16_t* to = pixels15(painter, x0);
    int x = x0;
    for (; x + 1 < x1; x += 2, colors += 2) {
        *to++ = dithered(colors[0], dither[x & 2]);
        *to++ = dithered(colors[1], dither[(x & 2) + 1]);
    }
    if (x < x1) *to = dithered(*colors, dither[(x & 2) + 1]);
}

void store32(const BandPainter& painter, int x0, int x1, const ColorQuad* colors, bool opaque) {
    spanKernels().pack(colors, pixels32(painter, x0), x1 - x0, opaque);
}

void fetch15(const BandPainter& painter, int x0, int x1, ColorQuad* colors) {
    const uint16_t* from = pixels15(painter, x0);
    for (int x = x0; x < x1; ++x) *colors++ = unpackPixel15(*from++);
}

void fetch32(const BandPainter& painter, int x0, int x1, ColorQuad* colors) {
    spanKernels().unpack(pixels32(painter, x0), colors, x1 - x0, false);
}

void fetch32Opaque(const BandPainter& painter, int x0, int x1, ColorQuad* colors) {
    spanKernels().unpack(pixels32(painter, x0), colors, x1 - x0, true);
}

void fetchTransparent(const BandPainter&, int x0, int x1, ColorQuad* colors) {
    spanKernels().fill({0, 0, 0, 0}, colors, x1 - x0);
}

void fetchWhite(const BandPainter&, int x0, int x1, ColorQuad* colors) {
    spanKernels().fill({255, 255, 255, 255}, colors, x1 - x0);
}

}  // namespace

DestinationProcs chooseDestination(const Raster& raster) {
    const bool is15 = raster.pixelFormat() == kPixels15;
    DestinationProcs procs;
    procs.store = is15 ? store15 : store32;
    if (raster.destinationPainted) {
        const bool forcesOpaque = raster.hasBlendGroups() && raster.pixelFormat() != kPixels32Alpha;
        // 15-bit pixels need no opaque variant, as unpackPixel15() gives them alpha 255 anyway.
        procs.fetch = is15 ? fetch15 : forcesOpaque ? fetch32Opaque : fetch32;
    } else {
        procs.fetch = raster.target()->gpuTarget() ? fetchTransparent : fetchWhite;
    }
    return procs;
}

void storePixel(const BandPainter& painter, int x, ColorQuad color, int cover) {
    if (cover != 255) {
        ColorQuad below;
        painter.fetchBackground(x, x + 1, &below);
        // During the blend the alpha lane holds the cover, so that the pixel below is weighted by
        // what is left. The colour is added whole and must come already scaled by its cover. Then
        // the real alpha replaces the cover: with cover 128, alpha 64 and 255 below, 128 + (128 *
        // 255 >> 8) = 255 becomes 255 - 128 + 64 = 191.
        const int alpha = color.alpha;
        color.alpha = uint16_t(cover);
        color = overQuad(color, below);
        color.alpha = uint16_t(color.alpha - cover + alpha);
        painter.storeSpan(x, x + 1, &color, false);
    } else if (painter.raster.pixelFormat() == kPixels15) {
        *pixels15(painter, x) = packPixel15(color);
    } else {
        *pixels32(painter, x) = packPixel32(color);
    }
}

uint16_t packPixel15(ColorQuad c) {
    return uint16_t((c.red & 0xF8) << 7 | (c.green & 0xF8) << 2 | c.blue >> 3);
}

ColorQuad unpackPixel15(uint16_t pixel) {
    // Bit 15 is ignored. Packing the result gives the same colour bits again: 5 becomes 47, and 47
    // >> 3 is 5.
    return {expand5[pixel & 31], expand5[pixel >> 5 & 31], expand5[pixel >> 10 & 31], 255};
}

ColorQuad unpackPixel32(uint32_t pixel) {
    return toQuad(_mm_unpacklo_epi8(_mm_cvtsi32_si128(int(pixel)), _mm_setzero_si128()));
}
