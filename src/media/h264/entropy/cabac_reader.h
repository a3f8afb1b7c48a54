/*
 * Offers one call per syntax element of a macroblock, each of which moves the shared arithmetic
 * decoder on, so calls must follow the order of the stream. The engine and the entropy state
 * belong to the slice context and outlast the reader; only `damaged_` is its own.
 */
#pragma once

#include "media/h264/core/slice_context.h"
#include "media/h264/entropy/residual.h"

// The syntax elements of a macroblock in CABAC slices. H264CavlcReader has the same members.

class H264CabacReader {
  public:
    explicit H264CabacReader(H264SliceContext& context)
        : context_(context), state_(context.entropy), cabac_(context.entropy.cabac) {}

    bool isDamaged() const { return damaged_ || cabac_.coder.isPastEnd(); }
    // Each neighbour that is available and not skipped raises the context by 1.
    bool skipped() {
        auto isCoded = [](const H264MacroblockRecord* mb) { return mb && !(mb->flags & kMbSkipped); };
        unsigned first = context_.slice->header.type == kH264SliceB ? 24 : 11;
        return cabac_.decide(first + isCoded(context_.left[0]) + isCoded(context_.top));
    }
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

    // A neighbour that is not available counts as coded beside intra macroblocks.
    uint8_t levelsOfMissingBlock() const { return bool(context_.mb->flags & kMbIntra); }

    // `left` and `top` tell whether the neighbouring blocks have levels; any value but 0 counts as
    // one. Without the coded bin nothing is put into the target and the result is 0.
    template <H264BlockKind kKind>
    unsigned block(unsigned left, unsigned top, const H264BlockTarget& target) {
        bool isCoded = cabac_.decide(85 + 4 * unsigned(kKind) + (left != 0) + 2 * (top != 0));
        return isCoded ? levels<kKind>(target) : 0;
    }

    // DC blocks have their own bit per plane in `dcCoded`, which must be set in the record for
    // later neighbours.
    template <H264BlockKind kKind>
    bool dcBlock(int plane, const H264BlockTarget& target) {
        auto isCoded = [&](const H264MacroblockRecord* mb) {
            return mb ? mb->dcCoded >> plane & 1 : levelsOfMissingBlock();
        };
        return block<kKind>(isCoded(context_.left[0]), isCoded(context_.top), target);
    }

    // No coded bin is read here: the block is taken as coded, and its edges are marked so for the
    // blocks that follow.
    bool block8x8(uint8_t* rows, uint8_t* columns, const H264BlockTarget& target) {
        rows[0] = rows[1] = columns[0] = columns[1] = 1;
        return levels<H264BlockKind::kLuma8x8>(target);
    }

  private:
    unsigned intraType(unsigned firstContext, unsigned context);
    int exponential(H264CabacCoder&, int size, int most);
    int differencePart(H264CabacCoder&, unsigned firstContext, int neighbours);
    template <H264BlockKind kKind>
    unsigned levels(const H264BlockTarget&);

    H264SliceContext& context_;
    H264EntropyState& state_;
    H264CabacEngine& cabac_;
    bool damaged_ = false;
};
