#pragma once

#include "media/video/h263/bit_writer.h"
#include "media/video/h263/codes.h"
#include "media/video/h263/motion.h"

namespace h263 {

// Writes the macroblocks of one picture, and builds each of them as a decoder will.
class MacroblockEncoder {
  public:
    // An intra picture has no reference.
    MacroblockEncoder(BitWriter& bits, const FrameBuffer& source, FrameBuffer& picture,
                      const FrameBuffer* reference, MotionField& motion)
        : bits_(bits), source_(source), picture_(picture), reference_(reference), motion_(motion) {}

    // In raster order, with the macroblock's motion in the field. Answers the change of the quantiser that it
    // has made: not every macroblock can carry the wanted one.
    int encode(int column, int row, MacroblockType type, int quantiser, int wantedChange);

  private:
    // Whether the block has levels besides an intra block's mean.
    bool transformIntraBlock(BlockPlace source, BlockPlace place, int quantiser, int16_t* levels);
    bool transformInterBlock(BlockPlace source, BlockPlace place, int quantiser, int16_t* levels);

    void writeHeader(MacroblockType type, int pattern, int change);
    void writeMotion(int column, int row, int vectors);
    void writeBlock(const int16_t* levels, bool intra, bool coded);
    void writeEvent(const Event& event);

    BitWriter& bits_;
    const FrameBuffer& source_;
    FrameBuffer& picture_;
    const FrameBuffer* reference_;
    MotionField& motion_;
    const Kernels& kernels_ = kernels();
    alignas(16) int16_t levels_[kMacroblockBlocks][64], coefficients_[64];
};

}  // namespace h263
