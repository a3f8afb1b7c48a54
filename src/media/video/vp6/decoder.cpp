/*
 * Decodes a frame in a fixed order: header, models, then rows of macroblocks into current_, which
 * afterwards becomes previous_. The models and the macroblocks draw on the same decoder, so the
 * models must be updated first.
 */
#include "media/video/vp6/decoder.h"

#include "media/video/vp6/macroblock_decoder.h"

namespace vp6 {

std::shared_ptr<FrameBuffer> createFrame(int columns, int rows) {
    // The mean of four vectors can lead chroma a few samples further out than half of what luma may go.
    constexpr int kChromaBorder = kMotionBorder / 2 + kBlockSide;
    return FrameBuffer::create(columns, rows, kMotionBorder, kChromaBorder, 0);
}

std::optional<BoolDecoder> Decoder::beginFrame(std::span<const uint8_t> frame) {
    // Parsing works on a copy, because a refused header may already have changed some fields.
    FrameHeader next = header_;
    const std::optional<BoolDecoder> bools = next.read(frame);
    const bool hasReference = next.isKeyFrame || hasDecoded_;
    if (!bools || !hasReference || !fitFrames(next.columns, next.rows)) return std::nullopt;
    header_ = next;
    return bools;
}

bool Decoder::fitFrames(int columns, int rows) {
    if (current_ && current_->columns() == columns && current_->rows() == rows) return true;
    // New frames hold no picture, so inter frames are refused until a key frame has been decoded.
    hasDecoded_ = false;
    for (auto* frame : {&current_, &previous_, &golden_}) *frame = createFrame(columns, rows);
    if (current_ && previous_ && golden_) return true;
    current_ = previous_ = golden_ = nullptr;
    return false;
}

bool Decoder::decodeFrame(std::span<const uint8_t> frame) {
    std::optional<BoolDecoder> bools = beginFrame(frame);
    if (!bools) return false;
    models_.update(*bools, header_);
    MacroblockDecoder macroblocks(frame, *bools, header_, models_, {*current_, *previous_, *golden_},
                                  planeCount_ == 1);
    int row = 0;
    while (row < header_.rows && macroblocks.decodeRow(row)) row++;

    std::swap(current_, previous_);
    // The next frame's vectors may point outside the picture, hence the filled borders.
    previous_->extendBorders(planeCount_);
    if (header_.isKeyFrame || header_.refreshesGolden) {
        golden_->copy(*previous_, planeCount_);
        golden_->extendBorders(planeCount_);
    }
    // A running mean, rounded: 20 before and 40 now give (60 + 40 + 2) / 4 = 25. A key frame
    // starts it afresh.
    averageQuantiser_ =
        header_.isKeyFrame ? header_.quantiser : (3 * averageQuantiser_ + header_.quantiser + 2) / 4;
    hasDecoded_ = true;
    return true;
}

}  // namespace vp6
