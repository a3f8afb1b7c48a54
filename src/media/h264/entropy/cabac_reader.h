#pragma once

#include "media/h264/core/slice_context.h"
#include "media/h264/entropy/residual.h"

// The syntax elements of a macroblock in CABAC slices. H264CavlcReader has the same members.

class H264CabacReader {
  public:
    explicit H264CabacReader(H264SliceContext& context)
        : context(context), state(context.entropy), cabac(context.entropy.cabac) {}

    bool isDamaged() const { return damaged || cabac.coder.isPastEnd(); }
    bool skipped();
    void lookAhead();
    bool fieldFlag();
    unsigned macroblockType();
    unsigned subMacroblockType();
    bool transform8x8();
    int remainingMode();
    unsigned chromaMode();
    unsigned refIdx(int list, int x, int y, unsigned count);
    H264MotionVector vectorDifference(int list, int x, int y, int width, int height);
    unsigned codedBlockPattern();
    int qpDelta();
    H264BitReader& beginSamples();
    void endSamples();
    unsigned block(H264BlockKind, int plane, int block, int levels, const H264BlockTarget&);
    unsigned block8x8(int block, const H264BlockTarget&);

  private:
    unsigned intraType(unsigned firstContext, unsigned context);
    int exponential(int size, int most);
    int differencePart(unsigned firstContext, int neighbours);
    bool isCoded(H264BlockKind, int plane, int block);
    template <H264BlockKind kShape>
    unsigned levels(H264BlockKind, int capacity, H264BlockTarget);

    H264SliceContext& context;
    H264EntropyState& state;
    H264CabacEngine& cabac;
    bool damaged = false;
};
