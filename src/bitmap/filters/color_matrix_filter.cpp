/*
 * Puts the colours of the source through a 4 by 5 matrix. `prepare` inspects the matrix and picks
 * a path: scaling alpha alone, fixed-point sums or floating ones. `applyRect` then runs that
 * path's kernel over the wanted rows that lie on the source. `prepare` must follow a change of
 * `matrix`, or the old path and old fixed weights stay in use.
 */
#include "bitmap/filters/color_matrix_filter.h"

#include <cmath>

#include "bitmap/data/for_rows.h"
#include "bitmap/data/pixel.h"

namespace {
constexpr int kColumns = 5, kOffset = 4, kAlphaByAlpha = 18;
}

void ColorMatrixFilter::prepare() {
    // With the alpha weight replaced by 1, the comparison tests the other 19 values alone.
    Values others = matrix;
    others[kAlphaByAlpha] = 1;
    if (others == kIdentity && matrix[kAlphaByAlpha] >= 0 && matrix[kAlphaByAlpha] <= 1) {
        path_ = kAlphaOnly;
        return;
    }
    path_ = kFloating;
    for (int out = 0; out < 4; ++out) {
        const float* row = &matrix[out * kColumns];
        for (int in = 0; in < 4; ++in) {
            // Weights are kept in 2048ths: 1.5 becomes 3072, while 16 would be 32768, too much for
            // an int16_t. Written as a negation, the test also leaves NaN on the floating path set
            // above.
            if (!(std::fabs(row[in] * 2048) <= 32767)) return;
            fixed_.weights[out][in] = int16_t(roundToInt(row[in] * 2048));
        }
        if (!(std::fabs(row[kOffset]) <= 8000)) return;
        fixed_.offsets[out] = roundToInt(row[kOffset] * 4) + 2;
    }
    path_ = kFixed;
}

// Without a colour only the offset counts, whatever the weights are.
uint32_t ColorMatrixFilter::colorOfNothing(bool opaque) const {
    // An offset of 300 gives 255; a negative one or NaN gives 0.
    auto channel = [&](int out) -> uint32_t {
        const double offset = matrix[out * kColumns + kOffset];
        return offset > 0 ? roundToInt(std::min(offset, 255.0)) : 0;
    };
    return scalePixelAlpha(makePixel(255, channel(0), channel(1), channel(2)), opaque ? 255 : channel(3));
}

bool ColorMatrixFilter::applyRect(const FilterJob& job, const Area& whole) const {
    Area area = whole;
    area.wanted.intersect(job.sourceBounds, &area.wanted);
    const FilterKernels& kernels = filterKernels();
    const bool opaque = !isTransparent(*job.destination);
    const uint32_t ofNothing = colorOfNothing(opaque);
    const int32_t width = area.wanted.width();
    const int64_t work = int64_t{width} * (path_ == kFloating ? 10 : 3);
    forRows(job.workers, area.wanted.height(), work, [&](int32_t first, int32_t end) {
        for (int32_t y = area.wanted.ymin + first; y < area.wanted.ymin + end; ++y) {
            const uint32_t* from = pixelAddress(*job.source, area.wanted.xmin, y);
            uint32_t* to = area.destRow(job, y);
            if (path_ == kFixed) {
                kernels.mapColors(fixed_, from, ofNothing, opaque, to, width);
            } else if (path_ == kAlphaOnly) {
                // A weight of 0.5 becomes 128, and 1 becomes 256.
                kernels.scaleBy256ths(from, uint16_t(matrix[kAlphaByAlpha] * 256), to, width);
                if (opaque) kernels.makeOpaque(to, width);
            } else {
                kernels.mapColorsExactly(matrix.data(), from, ofNothing, opaque, to, width);
            }
        }
    });
    return true;
}
