/*
 * Builds a block from the reference at a motion vector: it smooths block edges in the fetched area
 * if there is an edge limit, then copies or interpolates. Filter and limit are fixed per frame by
 * the constructor. Smoothed samples go through one member buffer, so calls on a Predictor must not
 * overlap.
 */
#include "media/video/vp6/prediction.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace vp6 {

// clang-format off
constexpr uint8_t kEdgeLimits[kQuantisers] = {
    14, 14, 13, 13, 12, 12, 10, 10, 10, 10, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8,
    8,  8,  8,  8,  7,  7,  7,  7,  7,  7,  6, 6, 6, 6, 6, 6, 5, 5, 5, 5, 4, 4, 4, 4, 4, 4, 4, 3, 3, 3, 3, 2};
// clang-format on

Predictor::Predictor(const FrameHeader& header)
    : filter_(header.isSimple() ? FilterChoice() : header.filter),
      edgeLimit_(!header.isSimple() && header.filtersReference ? kEdgeLimits[header.quantiser] : 0) {}

void Predictor::predict(BlockPlace to, BlockPlace from, MotionVector vector, bool isLuma) {
    const int x = isLuma ? 2 * vector.x : vector.x, y = isLuma ? 2 * vector.y : vector.y;  // in eighths

    // The area that is smoothed and measured lies at the whole pixels towards zero...
    const int wholeX = x / 8, wholeY = y / 8;
    // Division rounds towards zero, the shift below rounds down: a luma x of -3 is -6 eighths, so
    // wholeX is 0 while interpolation starts at pixel -1 with 2 eighths.
    from.samples += wholeY * from.stride + wholeX;
    // Shifts by multiples of 8 stay on the block grid and meet no edge. With wholeX 3, the edge
    // lies at column -3 & 7 = 5.
    if (edgeLimit_ && (wholeX | wholeY) & 7) {
        kernels_.fetchSmoothed(fetched_, from.samples, from.stride, -wholeX & 7, -wholeY & 7, edgeLimit_);
        from = {fetched_.samples + FetchArea::kMargin * (FetchArea::kStride + 1), FetchArea::kStride};
    }

    // ...while interpolation counts from the pixel before the true place.
    const uint8_t* const before = from.samples + ((y >> 3) - wholeY) * from.stride + (x >> 3) - wholeX;
    const int xEighths = x & 7, yEighths = y & 7;
    if (!xEighths && !yEighths) {
        for (int row = 0; row < kBlockSide; row++)
            memcpy(to.samples + row * to.stride, before + row * from.stride, kBlockSide);
    } else if (isLuma && wantsBicubic(from, vector)) {
        // Luma eighths are even, so 6 finds the taps for three quarters; null stands for a
        // direction at a whole pixel.
        const auto taps = [&](int eighths) {
            return eighths ? kBicubicTaps[filter_.selection][eighths / 2] : nullptr;
        };
        kernels_.bicubic(to.samples, to.stride, before, from.stride, taps(xEighths), taps(yEighths));
    } else {
        kernels_.bilinear(to.samples, to.stride, before, from.stride, xEighths, yEighths);
    }
}

bool Predictor::wantsBicubic(BlockPlace from, MotionVector vector) const {
    if (filter_.mode != FilterChoice::Mode::kByBlock) return filter_.mode == FilterChoice::Mode::kBicubic;
    const int length = std::max(std::abs(vector.x), std::abs(vector.y));
    // In quarter pixels: exponent 3 lets lengths up to 16 pass, and 0 sets no limit.
    if (filter_.lengthExponent && length > 2 << filter_.lengthExponent) return false;
    return !filter_.varianceThreshold ||
           kernels_.variance(from.samples, from.stride) >= filter_.varianceThreshold;
}

}  // namespace vp6
