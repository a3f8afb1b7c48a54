#pragma once

#include "media/h264/core/slice_context.h"
#include "media/h264/entropy/residual.h"
#include "media/h264/entropy/tables.h"

// The syntax elements of a macroblock in CAVLC slices. H264CabacReader has the same members.

class H264CavlcReader {
  public:
    explicit H264CavlcReader(H264SliceContext& context)
        : context_(context), state_(context.entropy), bits_(context.entropy.bits) {}

    bool isDamaged() const { return damaged_; }
    bool skipped() {
        if (state_.skipRun < 0) readSkipRun();
        return state_.skipRun-- > 0;
    }
    void lookAhead();  // of a skipped top macroblock, at the bottom one
    bool fieldFlag() { return bits_.flag(); }
    unsigned macroblockType() { return bits_.ue(); }
    unsigned subMacroblockType() { return bits_.ue(); }
    bool transform8x8() { return bits_.flag(); }
    int remainingMode() { return bits_.flag() ? -1 : int(bits_.read(3)); }  // -1: the predicted mode
    unsigned chromaMode() { return bits_.ue(); }
    unsigned refIdx(int list, int x, int y, unsigned count);
    H264MotionVector vectorDifference(int list, int x, int y, int width, int height);
    unsigned codedBlockPattern();
    int qpDelta() { return bits_.se(); }

    // The samples of an I_PCM macroblock are read from `bits` in between.
    H264BitReader& beginSamples() {
        bits_.alignToByte();
        return bits_;
    }
    void endSamples() {}

    static constexpr uint8_t levelsOfMissingBlock() { return 64; }

    // Gives the number of levels read; `left` and `top` are those of its neighbours. An 8x8 block is read as
    // four blocks of its kind.
    template <H264BlockKind kKind>
    [[gnu::always_inline]] unsigned block(unsigned left, unsigned top, const H264BlockTarget& target) {
        // The table goes by nC: the mean of the neighbours that are available.
        static constexpr uint8_t kTables[17] = {0, 0, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3, 3, 3, 3, 3, 3};
        unsigned sum = left + top, expected = sum < levelsOfMissingBlock() ? (sum + 1) >> 1 : sum & 31;
        return tokenAndLevels<kKind>(kTables[expected], target);
    }

    template <H264BlockKind kKind>
    bool dcBlock(int, const H264BlockTarget& target) {
        if (kKind == H264BlockKind::kChromaDc)
            return tokenAndLevels<kKind>(context_.chromaFormat == 2 ? 5 : 4, target);
        return block<kKind>(context_.mb->rowLevels[0][0], context_.mb->columnLevels[0][0], target);
    }

    // `rows` and `columns` point at the block's two entries of the record.
    bool block8x8(uint8_t* rows, uint8_t* columns, const H264BlockTarget&);

  private:
    void readSkipRun();

    template <H264BlockKind kKind>
    [[gnu::always_inline]] unsigned tokenAndLevels(unsigned table, const H264BlockTarget& target) {
        H264Vlc::Entry token = kH264Vlc.coeffToken[table].find(bits_.peek());
        bits_.skip(token.length);
        return token.value ? levels<kKind>(token.value, target) : 0;
    }

    template <H264BlockKind kKind>
    unsigned levels(unsigned token, const H264BlockTarget&);

    H264SliceContext& context_;
    H264EntropyState& state_;
    H264BitReader& bits_;
    bool damaged_ = false;
};
