#pragma once

#include "media/h264/core/slice_context.h"
#include "media/h264/entropy/residual.h"

// The syntax elements of a macroblock in CAVLC slices. H264CabacReader has the same members.

class H264CavlcReader {
  public:
    explicit H264CavlcReader(H264SliceContext& context)
        : context(context), state(context.entropy), bits(context.entropy.bits) {}

    bool isDamaged() const { return damaged; }
    bool skipped();
    void lookAhead();  // of a skipped top macroblock, at the bottom one
    bool fieldFlag() { return bits.flag(); }
    unsigned macroblockType() { return bits.ue(); }
    unsigned subMacroblockType() { return bits.ue(); }
    bool transform8x8() { return bits.flag(); }
    int remainingMode() { return bits.flag() ? -1 : int(bits.read(3)); }  // -1: the predicted mode
    unsigned chromaMode() { return bits.ue(); }
    unsigned refIdx(int list, int x, int y, unsigned count);
    H264MotionVector vectorDifference(int list, int x, int y, int width, int height);
    unsigned codedBlockPattern();
    int qpDelta() { return bits.se(); }

    // The samples of an I_PCM macroblock are read from `bits` in between.
    H264BitReader& beginSamples() {
        bits.alignToByte();
        return bits;
    }
    void endSamples() {}

    // Both give the number of levels read. `block` counts 4x4 blocks row by row.
    unsigned block(H264BlockKind, int plane, int block, int levels, const H264BlockTarget&);
    unsigned block8x8(int block, const H264BlockTarget&);

  private:
    int expectedLevels(int plane, int block) const;
    unsigned lookUp(const H264Vlc&);
    unsigned coeffToken(H264BlockKind, int plane, int block);
    bool readLevels(int* levels, unsigned total, unsigned ones);

    H264SliceContext& context;
    H264EntropyState& state;
    H264BitReader& bits;
    bool damaged = false;
};
