#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>

#include "media/video/common/codec.h"

// A picture of whole macroblocks in YUV 4:2:0, as the H.263 and VP6 codecs work on it. Each plane has a
// border that can repeat its edge, so that motion may point outside. Kernels may read 16 bytes beyond any
// border.

constexpr int kBlockSide = 8, kMacroblockSide = 16;
// A macroblock has four blocks of luma in raster order, then one of Cb and one of Cr.
constexpr int kLumaBlocks = 4, kMacroblockBlocks = 6;

constexpr int planeOfBlock(int block) {
    return block < kLumaBlocks ? 0 : block - kLumaBlocks + 1;
}

constexpr int macroblocksFor(int pixels) {
    return (pixels + kMacroblockSide - 1) / kMacroblockSide;
}

// The raster index of each place of the zigzag scan.
inline constexpr uint8_t kZigzag[64] = {0,  1,  8,  16, 9,  2,  3,  10, 17, 24, 32, 25, 18, 11, 4,  5,
                                        12, 19, 26, 33, 40, 48, 41, 34, 27, 20, 13, 6,  7,  14, 21, 28,
                                        35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23, 30, 37, 44, 51,
                                        58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63};

struct BlockPlace {
    uint8_t* samples;
    ptrdiff_t stride;
};

struct Plane {
    uint8_t* row(int y) const { return origin + y * stride; }
    void copyRows(const Plane& from, int first, int count) const;
    // Fills the border beside these rows, and above or below them if they touch the top or the bottom.
    void extendRows(int first, int count) const;

    uint8_t* origin = nullptr;
    ptrdiff_t stride = 0;
    int width = 0, height = 0, border = 0;
};

class FrameBuffer {
  public:
    static constexpr int kPlanes = 3;

    // All samples are `fill`. Null when memory is short.
    static std::unique_ptr<FrameBuffer> create(int columns, int rows, int lumaBorder, int chromaBorder,
                                               uint8_t fill);
    ~FrameBuffer();

    const Plane& plane(int index) const { return planes_[index]; }
    int columns() const { return planes_[0].width / kMacroblockSide; }
    int rows() const { return planes_[0].height / kMacroblockSide; }

    BlockPlace block(int column, int row, int block) const {
        const Plane& in = planes_[planeOfBlock(block)];
        if (block >= kLumaBlocks) return {in.row(row * kBlockSide) + column * kBlockSide, in.stride};
        return {in.row((2 * row + (block >> 1)) * kBlockSide) + (2 * column + (block & 1)) * kBlockSide,
                in.stride};
    }

    void extendBorders(int planeCount = kPlanes);
    void copy(const FrameBuffer& from, int planeCount = kPlanes);  // of the same size; without the borders
    void showIn(CodecHandle& handle) const;                        // its size and alpha are left alone

  private:
    FrameBuffer() = default;
    FrameBuffer(const FrameBuffer&) = delete;

    std::array<Plane, kPlanes> planes_;
    void* memory_ = nullptr;
};
