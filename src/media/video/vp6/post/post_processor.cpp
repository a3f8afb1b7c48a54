/*
 * Filters a decoded picture into output_, which is the only picture written to. kDeblock takes a
 * short way, block by block over each plane; other levels go through the picture in bands one
 * block high, smoothing edges and, from kDering on, filtering inside blocks. Smoothing a band
 * leaves a measure of activity for the blocks at its edges, and deringBand uses it to choose how
 * strongly to filter, so smoothing must come first. Noise is added to luma after the filters.
 */
#include "media/video/vp6/post/post_processor.h"

#include <algorithm>

#include "media/video/vp6/decoder.h"

namespace vp6 {
namespace {

// clang-format off
constexpr uint8_t kEdgeLimits[kQuantisers] = {
    15, 15, 15, 15, 10, 10, 10, 10, 10, 10, 10, 10, 10, 9, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 7, 7, 7, 7, 7, 7, 7,
    6,  6,  6,  6,  5,  5,  5,  5,  5,  4,  4,  4,  4,  4, 4, 3, 3, 3, 3, 3, 3, 2, 2, 2, 2, 2, 1, 1, 1, 0, 0, 0};
constexpr uint8_t kRingingThresholds[kQuantisers] = {
    9, 9, 9, 9, 8, 8, 8, 8, 7, 7, 7, 7, 7, 7, 7, 7, 6, 6, 6, 6, 6, 6, 6, 6, 6, 6, 6, 6, 6, 6, 6, 6,
    6, 6, 6, 6, 6, 6, 6, 6, 6, 6, 5, 5, 5, 5, 5, 5, 4, 4, 4, 4, 3, 3, 3, 3, 2, 2, 2, 0, 0, 0, 0, 0};
constexpr int8_t kSharpening[kQuantisers] = {  // 0 from 40 on
    -12, -11, -10, -10, -9, -9, -9, -9, -6, -6, -6, -6, -6, -6, -6, -6, -4, -4, -4, -4,
    -4,  -4,  -4,  -4,  -2, -2, -2, -2, -2, -2, -2, -2, -2, -2, -2, -2, -2, -2, -2, -2};
// clang-format on

// A block's activity above which it gets a mild pass, a strong one, and at the highest level maybe three.
constexpr int kMildActivity = 384, kStrongActivity = 2304, kBusyLumaActivity = 2880, kBusiestActivity = 5760;

constexpr int kHalfBand = kBlockSide / 2;

}  // namespace

std::shared_ptr<const FrameBuffer> PostProcessor::process(const FrameBuffer& decoded,
                                                          const Request& request) {
    // The buffer is kept between calls and handed out again, so the next picture of the same size
    // overwrites the one returned before. Planes from planeCount on are not written.
    if (!output_ || output_->columns() != decoded.columns() || output_->rows() != decoded.rows()) {
        output_ = createFrame(decoded.columns(), decoded.rows());
        if (!output_) return nullptr;
    }
    const Plane& luma = output_->plane(0);
    quantiser_ = request.quantiser;
    noise_.prepare(luma.width, quantiser_);
    if (request.level == PostLevel::kDeblock) {
        for (int i = 0; i < request.planeCount; i++) deblockPlane(decoded.plane(i), output_->plane(i));
        if (request.addsNoise) noise_.addTo(luma, 0, luma.height);
    } else {
        filterInBands(decoded, request);
    }
    return output_;
}

// Block by block, first its left edge and then its top: each filter sees what the ones before have left.
void PostProcessor::deblockPlane(const Plane& from, const Plane& to) const {
    const Kernels& filters = kernels();
    const int limit = kEdgeLimits[quantiser_];
    for (int y = 0; y < to.height; y += kBlockSide) {
        // The filters work in place, so a row of blocks is copied just before its edges are
        // filtered. The edge at its top also belongs to the row above, which is already in the
        // output.
        to.copyRows(from, y, kBlockSide);
        for (int x = 0; x < to.width; x += kBlockSide) {
            if (x) filters.deblockVerticalEdge(to.row(y) + x, to.stride, limit);
            if (y) filters.deblockHorizontalEdge(to.row(y) + x, to.stride, limit);
        }
    }
}

// A band is final only when the one below it has been smoothed, so noise comes one row of macroblocks
// behind.
void PostProcessor::filterInBands(const FrameBuffer& decoded, const Request& request) {
    const auto filterBand = [&](int index, int band) {
        const Plane& plane = output_->plane(index);
        smoothBand(decoded.plane(index), plane, band);
        if (request.level < PostLevel::kDering) return;
        plane.extendRows(band * kBlockSide, kBlockSide);
        deringBand(plane, index == 0, band, request.level);
    };
    const auto finishRow = [&](int row) {
        if (request.addsNoise) noise_.addTo(output_->plane(0), row * kMacroblockSide, kMacroblockSide);
    };
    activity_.assign(size_t(decoded.columns() * decoded.rows() * kLumaBlocks), 0);
    for (int row = 0; row < decoded.rows(); row++) {
        // A row of macroblocks is two bands of luma but one of each chroma plane.
        filterBand(0, 2 * row);
        filterBand(0, 2 * row + 1);
        for (int index = 1; index < request.planeCount; index++) filterBand(index, row);
        if (row > 0) finishRow(row - 1);
    }
    // No row follows to complete the last one; smoothBand has already finished its vertical edges.
    if (decoded.rows() > 0) finishRow(decoded.rows() - 1);
}

// The edge at the band's top, and then the vertical edges of the band above.
void PostProcessor::smoothBand(const Plane& from, const Plane& to, int band) {
    // With a DC factor of 20, step is 12 and the first two limits are 9 and 12.
    const int step = kDcFactors[quantiser_] / 2 + 2, top = band * kBlockSide;
    const SmoothingLimits limits = {3 * step / 4, step, kEdgeLimits[quantiser_]};
    // Only the lower half is copied. The upper half is left to smoothEdge at the band's top,
    // except in band 0, which has no such edge and gets a copy. smoothEdge is given a single
    // stride, so both planes must have the same one.
    to.copyRows(from, top + kHalfBand, kHalfBand);
    if (band == 0) {
        to.copyRows(from, 0, kHalfBand);
    } else {
        const auto smoothEdge = kernels().smoothEdge;
        const int columns = to.width / kBlockSide;
        for (int column = 0; column < columns; column++) {
            const uint8_t* const source = from.row(top) + column * kBlockSide;
            const EdgeActivity found =
                smoothEdge(to.row(top) + column * kBlockSide, source, source, to.stride, limits);
            // One edge counts for two blocks, the one above it and the one below.
            activity_[(band - 1) * columns + column] += found.before;
            activity_[band * columns + column] += found.behind;
        }
        // The band above waits until now because the edge at its bottom has only just been
        // smoothed. Its vertical edges then work on that result.
        smoothVerticalEdges(to, to, band - 1, limits);
    }
    // The last band has no edge below to wait for, so it is finished at once, from the decoded
    // samples and with another first limit: for a step of 12, 3 * 144 / 32 = 13.
    if (top + kBlockSide == to.height)
        smoothVerticalEdges(from, to, band, {3 * step * step / 32, step, limits.weak});
}

// With one plane for both, each edge sees what the one to its left has changed.
void PostProcessor::smoothVerticalEdges(const Plane& from, const Plane& to, int band,
                                        const SmoothingLimits& limits) {
    const Kernels& filters = kernels();
    const int top = band * kBlockSide, bandBytes = to.width * kBlockSide;
    // Each block is turned on its side and stored as 64 bytes in a row, so the blocks lie one
    // below the other with a stride of 8. Vertical edges thus become horizontal, and smoothEdge
    // serves for both. The second half of the buffer is for a separate source.
    turned_.resize(size_t(2 * bandBytes));
    const auto turn = [&](const Plane& plane, uint8_t* turned) {
        for (int x = 0; x < plane.width; x += kBlockSide) {
            filters.transposeBlock(turned + x * kBlockSide, kBlockSide, plane.row(top) + x, plane.stride);
        }
        return turned;
    };
    uint8_t* const target = turn(to, turned_.data());
    const uint8_t* const source = &from == &to ? target : turn(from, target + bandBytes);
    // The first block has nothing to its left, so the edges start at 64. For a width of 176 the
    // band has 1408 bytes and 21 edges, the last at 1344.
    for (int at = kBlockSide * kBlockSide; at < bandBytes; at += kBlockSide * kBlockSide) {
        filters.smoothEdge(target + at, source + at, target + at, kBlockSide, limits);
    }
    for (int x = 0; x < to.width; x += kBlockSide) {
        filters.transposeBlock(to.row(top) + x, to.stride, target + x * kBlockSide, kBlockSide);
    }
}

void PostProcessor::deringBand(const Plane& plane, bool isLuma, int band, PostLevel level) const {
    const int threshold = kRingingThresholds[quantiser_];
    // The caps matter only for a threshold of 9, where three times it is 27: that stays 27 here
    // and becomes 24 in the mild weights.
    const RingingWeights strong = {threshold, std::min(3 * threshold, 32), kSharpening[quantiser_], 0};
    const RingingWeights mild = {threshold, std::min(3 * threshold, 24), kSharpening[quantiser_], 1};
    const int columns = plane.width / kBlockSide, bands = plane.height / kBlockSide;
    const auto isBusiest = [&](int column, int row) {
        // Places outside the plane count as not busy, so blocks at its border need no special
        // case.
        return column >= 0 && column < columns && row >= 0 && row < bands &&
               activity_[row * columns + column] > kBusiestActivity;
    };
    const auto needsThreePasses = [&](int column, int activity) {
        // Chroma goes by the block alone. A luma block with 3000 also needs one of its four direct
        // neighbours above 5760.
        if (!isLuma) return activity > kBusiestActivity;
        return activity > kBusyLumaActivity && (isBusiest(column - 1, band) || isBusiest(column + 1, band) ||
                                                isBusiest(column, band - 1) || isBusiest(column, band + 1));
    };
    const auto dering = kernels().dering;
    for (int column = 0; column < columns; column++) {
        const int activity = activity_[band * columns + column];
        if (activity <= kMildActivity) continue;
        const int passes = level == PostLevel::kStrongDering && needsThreePasses(column, activity) ? 3 : 1;
        uint8_t* const block = plane.row(band * kBlockSide) + column * kBlockSide;
        // Each pass works on what the one before has left. Blocks that get three passes are above
        // 2304 in any case, so they always take the strong weights.
        for (int pass = 0; pass < passes; pass++)
            dering(block, plane.stride, activity > kStrongActivity ? strong : mild);
    }
}

}  // namespace vp6
