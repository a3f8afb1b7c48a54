/*
 * Decodes a frame one macroblock at a time into frames_.current. For each one, decodeRow reads the
 * motion if the frame has modes, points the six blocks at the contexts of their neighbours and
 * reads the tokens. Then it predicts the DC of each block and builds it before going on to the
 * next. above_ carries contexts from row to row and left_ from column to column, so rows have to
 * come from the top, with one object for each frame.
 */
#include "media/video/vp6/macroblock_decoder.h"

#include <algorithm>
#include <cstring>

#include "media/video/common/kernels.h"

namespace vp6 {

constexpr int kFactorScale = 4;
constexpr int kIntraPrediction = 128;

MacroblockDecoder::MacroblockDecoder(std::span<const uint8_t> frame, BoolDecoder& bools,
                                     const FrameHeader& header, const Models& models, FrameRoles frames,
                                     bool lumaOnly)
    : tokenModel_(models.tokens),
      frames_(frames),
      builtBlocks_(lumaOnly ? kLumaBlocks : kMacroblockBlocks),
      dcFactor_(kFactorScale * kDcFactors[header.quantiser]),
      acFactor_(kFactorScale * kAcFactors[header.quantiser]),
      predictor_(header),
      tokenBools_(header.tokenPartition ? ownTokenBools_ : bools),
      above_(size_t(header.columns)) {
    if (!header.isKeyFrame) modes_.emplace(bools, models, header.columns, header.rows);
    const std::span<const uint8_t> tokens = partitionAt(frame, header.tokenPartition.value_or(0));
    if (header.usesHuffman) {
        huffman_.emplace(tokens, models.tokens);
    } else {
        // tokenBools_ may already refer to this object, so it is filled in place. Without a token
        // partition tokenBools_ is the decoder of the modes, and this one goes unread.
        ownTokenBools_ = BoolDecoder(tokens);
    }
}

bool MacroblockDecoder::decodeRow(int row) {
    left_ = {};
    for (int column = 0; column < std::ssize(above_); column++) {
        // Modes and tokens can share one bool decoder, so a macroblock's modes must be read before
        // its tokens. In a key frame motion_ keeps its default, intra.
        if (modes_ && !modes_->read(column, row, motion_)) return false;
        linkContexts(column);
        if (huffman_) {
            huffman_->read(acFactor_, blocks_);
        } else {
            readBoolTokens(tokenBools_, tokenModel_, acFactor_, blocks_);
        }
#pragma GCC unroll 6
        for (int index = 0; index < kMacroblockBlocks; index++) {
            // The tokens of all six blocks have been read by now, so leaving out chroma does not
            // disturb what follows in the stream.
            if (index >= builtBlocks_) break;
            predictDc(blocks_[index], lastDc_[planeOfBlock(index)][int(motion_.reference)]);
            buildBlock(column, row, index);
        }
    }
    return true;
}

inline void MacroblockDecoder::linkContexts(int column) {
    // Block 2 has above it the slot that block 0 writes, and block 1 has it to the left, so DCs
    // must be predicted in block order.
    static constexpr int kAbove[kMacroblockBlocks] = {0, 1, 0, 1, 2, 3},
                         kLeft[kMacroblockBlocks] = {0, 0, 1, 1, 2, 3};
    for (int index = 0; index < kMacroblockBlocks; index++) {
        blocks_[index].above = &above_[column][kAbove[index]];
        blocks_[index].left = &left_[kLeft[index]];
    }
}

// From the neighbours that have the same reference, or else from the plane's last block that had.
inline void MacroblockDecoder::predictDc(Block& block, int16_t& lastDc) {
    BlockContext &above = *block.above, &left = *block.left;
    const bool hasAbove = above.reference == motion_.reference, hasLeft = left.reference == motion_.reference;
    // The division drops the fraction towards zero: -3 and -4 give -3.
    const int predicted = hasAbove && hasLeft ? (above.dc + left.dc) / 2
                          : hasAbove          ? above.dc
                          : hasLeft           ? left.dc
                                              : lastDc;
    lastDc = above.dc = left.dc = block.dc = int16_t(block.dc + predicted);
    above.reference = left.reference = motion_.reference;
}

[[gnu::always_inline]] inline void MacroblockDecoder::buildBlock(int column, int row, int index) {
    const BlockPlace place = frames_.current.block(column, row, index);
    const bool isIntra = motion_.reference == Reference::kIntra;
    if (!isIntra) {
        const FrameBuffer& reference =
            motion_.reference == Reference::kGolden ? frames_.golden : frames_.previous;
        predictor_.predict(place, reference.block(column, row, index), motion_.vectors[index],
                           index < kLumaBlocks);
    }

    Block& block = blocks_[index];
    if (block.end > 1) {
        block.coefficients[0] = int16_t(block.dc * dcFactor_);
        (isIntra ? kernels_.putInverse : kernels_.addInverse)(place.samples, place.stride,
                                                              block.coefficients);
    } else if (isIntra) {
        // If flatResidual takes its second path, a DC of 4 with a factor of 16 gives (64 + 15) >>
        // 5 = 2, and the block is filled with 130.
        const uint8_t sample = clampToByte(kIntraPrediction + flatResidual(block));
        for (int y = 0; y < kBlockSide; y++) memset(place.samples + y * place.stride, sample, kBlockSide);
    } else if (block.dc) {
        kernels_.addToBlock(place.samples, place.stride, flatResidual(block));
    }
}

// Of a block that has only a DC. The standard's own transform for that rounds otherwise than the whole one.
inline int MacroblockDecoder::flatResidual(const Block& block) const {
    // From version 7 on, selectors count places, so an end of 1 gives at least 2 and is handled
    // here. In earlier versions it depends on which places the scan takes first.
    if (tokenModel_.scan.selectors[block.end] > 1) return inverseOfDc(int16_t(block.dc * dcFactor_));
    return std::clamp<int>(int16_t((block.dc * dcFactor_ + 15) >> 5), -255, 255);
}

}  // namespace vp6
