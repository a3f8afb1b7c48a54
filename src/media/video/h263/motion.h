#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "media/video/common/frame_buffer.h"
#include "media/video/h263/kernels/kernels.h"

// Motion as decoder and encoder both see it. A macroblock always has four vectors here: equal ones if it
// codes one, and zeros if it codes none.

namespace h263 {

struct MotionVector {  // in half pixels
    bool operator==(const MotionVector&) const = default;

    int16_t x = 0, y = 0;
};

using MacroblockMotion = std::array<MotionVector, kLumaBlocks>;

class MotionField {
  public:
    MotionField(int columns, int rows) : columns_(columns), motion_(size_t(columns) * size_t(rows)) {}

    MacroblockMotion& at(int column, int row) { return motion_[size_t(row * columns_ + column)]; }
    // What a block's vector is coded against. It reads only vectors that are coded before it.
    MotionVector predicted(int column, int row, int block) const;

  private:
    int columns_;
    std::vector<MacroblockMotion> motion_;
};

// A grey picture with the border that the longest vector needs. Null when memory is short.
std::unique_ptr<FrameBuffer> createPicture(int columns, int rows);

// Copies the block, or with `whole` the 16 x 16 samples, that `vector` leads to from `from`.
inline void predictSamples(const Kernels& kernels, bool whole, BlockPlace to, BlockPlace from,
                           MotionVector vector) {
    kernels.predict[whole][2 * (vector.y & 1) + (vector.x & 1)](
        to.samples, to.stride, from.samples + (vector.y >> 1) * from.stride + (vector.x >> 1), from.stride);
}

void predictMacroblock(const Kernels& kernels, FrameBuffer& picture, const FrameBuffer& reference, int column,
                       int row, const MacroblockMotion& motion);

}  // namespace h263
