/*
 * Predicts motion vectors from their neighbours and builds predicted macroblocks from a reference
 * picture. The field stores four vectors per macroblock, so neighbours can be looked up by block
 * whether one or four were coded. The same vectors then drive the luma prediction and, summed up,
 * a single chroma vector.
 */
#include "media/video/h263/motion.h"

#include <algorithm>
#include <cstdlib>

#include "media/video/h263/codes.h"

namespace h263 {
namespace {

int16_t median(int16_t a, int16_t b, int16_t c) {
    // Holding c between the other two gives the median: for 3, 9 and 12 it is 9.
    return std::clamp(c, std::min(a, b), std::max(a, b));
}

MotionVector median(MotionVector a, MotionVector b, MotionVector c) {
    return {median(a.x, b.x, c.x), median(a.y, b.y, c.y)};
}

// The sum of four luma components is in sixteenths of a chroma pixel; it is drawn to the half pixel.
int16_t chromaComponent(int sum) {
    static constexpr uint8_t kHalves[16] = {0, 0, 0, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 2, 2};
    // A sum of 21 gives 2 * 1 + kHalves[5] = 3 half pixels. The sign is put back afterwards, so
    // -21 gives -3.
    const int size = 2 * (std::abs(sum) / 16) + kHalves[std::abs(sum) % 16];
    return int16_t(sum < 0 ? -size : size);
}

}  // namespace

MotionVector MotionField::predicted(int column, int row, int block) const {
    const MacroblockMotion* const own = &motion_[size_t(row * columns_ + column)];
    const MotionVector left = block & 1    ? (*own)[block - 1]
                              : column > 0 ? own[-1][block + 1]
                                           : MotionVector();
    // The lower blocks find their upper neighbours in the same macroblock.
    if (block >= 2) return median(left, (*own)[0], (*own)[1]);
    // Must come before `above` is formed, as there is no row to point to.
    if (row == 0) return left;
    const MacroblockMotion* const above = own - columns_;
    return median(left, (*above)[block + 2], column + 1 < columns_ ? above[1][2] : MotionVector());
}

std::unique_ptr<FrameBuffer> createPicture(int columns, int rows) {
    // Vectors count half pixels, the border whole ones.
    constexpr int kBorder = kVectorReach / 2;
    constexpr uint8_t kGrey = 127;
    return FrameBuffer::create(columns, rows, kBorder, kBorder, kGrey);
}

void predictMacroblock(const Kernels& kernels, FrameBuffer& picture, const FrameBuffer& reference, int column,
                       int row, const MacroblockMotion& motion) {
    const auto predict = [&](bool whole, int block, MotionVector vector) {
        predictSamples(kernels, whole, picture.block(column, row, block), reference.block(column, row, block),
                       vector);
    };
    const auto& [a, b, c, d] = motion;
    // Equal vectors allow one 16 x 16 copy in place of four small ones.
    if (a == b && a == c && a == d) {
        predict(true, 0, a);
    } else {
        for (int block = 0; block < kLumaBlocks; block++) predict(false, block, motion[block]);
    }
    const MotionVector chroma = {chromaComponent(a.x + b.x + c.x + d.x),
                                 chromaComponent(a.y + b.y + c.y + d.y)};
    for (int block = kLumaBlocks; block < kMacroblockBlocks; block++) predict(false, block, chroma);
}

}  // namespace h263
