/*
 * Adds random grain to rows of a plane. prepare draws one row of values for the quantiser, and
 * addTo lays it over each picture row from a random start, so prepare must come first, with at
 * least the plane's width.
 */
#include "media/video/vp6/post/noise.h"

#include <cmath>
#include <numbers>

#include "media/video/vp6/kernels/kernels.h"
#include "media/video/vp6/tables.h"

namespace vp6 {

Noise::Distribution Noise::distribution(int quantiser) {
    constexpr int kFinest = kQuantisers - 1, kReach = 32;
    // Sigma runs from 1 at the finest quantiser to 1.8 at quantiser 0.
    const double sigma = 1 + 0.8 * (kFinest - quantiser) / kFinest;
    Distribution values = {};
    size_t filled = 0;
    for (int value = -kReach; value < kReach; value++) {
        const double density =
            std::exp(-value * value / (2 * sigma * sigma)) / (std::sqrt(2 * std::numbers::pi) * sigma);
        // Rounded counts need not add up to 256: entries left over stay 0, and a surplus is cut
        // off.
        for (int count = int(double(values.size()) * density + 0.5); count > 0 && filled < values.size();
             count--) {
            values[filled++] = int8_t(value);
        }
    }
    return values;
}

void Noise::prepare(int width, int quantiser) {
    const Distribution values = distribution(quantiser);
    // A start can be as high as 255, and a whole row must still follow it.
    row_.resize(size_t(width) + UINT8_MAX + 1);
    for (int8_t& value : row_) value = values[values_.next()];
}

void Noise::addTo(const Plane& plane, int firstRow, int rowCount) {
    const auto add = kernels().addNoise;
    for (int y = firstRow; y < firstRow + rowCount; y++)
        add(plane.row(y), &row_[starts_.next()], plane.width);
}

}  // namespace vp6
