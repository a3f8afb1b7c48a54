/*
 * Sums weighted neighbours for each pixel, reading the source as straight colours. `applyRect`
 * first tries to express the matrix in small whole weights. Each batch of rows then keeps a window
 * of `matrixY` source lines, moves it down one row at a time and hands it to the kernels: the 3x3
 * one inside the source if `isFast3x3` allows it, the general one elsewhere. `matrix` must hold at
 * least `matrixX * matrixY` values, which `fitMatrix` sees to.
 */
#include "bitmap/filters/convolution_filter.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <span>

#include "bitmap/data/for_rows.h"
#include "bitmap/data/pixel.h"
#include "bitmap/filters/kernels/kernels.h"

namespace {

// Adds the pixel at `place`, to the last pair and group if there is room.
void addTap(WholeTaps& taps, WholeTaps::Place place, int weight, int (&groupWeights)[2]) {
    // Positive and negative weights are summed apart, and neither sum may pass kMostWeight within
    // a group. A new group restarts both sums and opens a new pair, so no pair spans two groups.
    int& sameSign = groupWeights[weight < 0];
    sameSign += std::abs(weight);
    const bool startsGroup = taps.groupCount == 0 || sameSign > WholeTaps::kMostWeight;
    if (startsGroup) {
        groupWeights[0] = groupWeights[1] = 0;
        sameSign = std::abs(weight);
        ++taps.groupCount;
    } else if (WholeTaps::Pair& last = taps.pairs[taps.pairCount - 1]; last.weights[1] == 0) {
        last.places[1] = place;
        last.weights[1] = int8_t(weight);
        return;
    }
    // A second weight of 0 marks the free half of a pair, so a weight of 0 must not be passed in.
    taps.pairs[taps.pairCount++] = {{place, place}, {int8_t(weight), 0}};
    taps.groupEnds[taps.groupCount - 1] = taps.pairCount;
}

// False: the values are no small whole numbers, nor all multiples of the same small power of two.
bool findWholeTaps(const float* matrix, int32_t columns, int32_t rows, WholeTaps* taps) {
    constexpr float kSmallestUnit = 1.0f / 64, kMostTapWeight = 127;
    const std::span values(matrix, size_t(columns) * rows);
    auto isWhole = [&](float value) {
        const float weight = value / taps->unit;
        return weight == std::rint(weight) && std::fabs(weight) <= kMostTapWeight;
    };
    // Halving the unit doubles the weights, so a value already beyond 127 units never fits, nor
    // does NaN; the loop then ends at the smallest unit. Values of 0.25 and 1.5 fit a unit of 0.25
    // as 1 and 6.
    while (!std::ranges::all_of(values, isWhole)) {
        taps->unit /= 2;
        if (taps->unit < kSmallestUnit) return false;
    }
    int groupWeights[2] = {};  // of the positive values, and of the others
    for (int32_t i = 0; i < columns * rows; ++i) {
        const WholeTaps::Place place{uint8_t(i / columns), uint8_t(i % columns)};
        if (matrix[i] != 0) addTap(*taps, place, int(matrix[i] / taps->unit), groupWeights);
    }
    return true;
}

}  // namespace

void ConvolutionFilter::fitMatrix() {
    matrix.resize(std::max(matrix.size(), size_t(matrixX) * matrixY));
}

Rect ConvolutionFilter::generateFilterRect(const Rect&, const Rect& source, int32_t unit, FilterScale) const {
    // A matrix 3 wide adds 1 pixel on each side; 4 or 5 add 2.
    return grown(source, int64_t{matrixX >> 1} * unit, int64_t{matrixY >> 1} * unit);
}

Rect ConvolutionFilter::influence(const Rect& changed, FilterScale) const {
    return grown(changed, matrixX, matrixY);  // a pixel at the side stands for those beyond it too
}

// Small whole numbers are summed as such, and rounded down.
bool ConvolutionFilter::isFast3x3() const {
    if (matrixX != 3 || matrixY != 3 || matrix.size() != 9 || bias != std::rint(bias)) return false;
    float sum = 0;
    for (float value : matrix) {
        sum += value;
        // The running sum is limited too, so order counts: 100, 100, -100 fails although it ends
        // at 100.
        if (value != std::rint(value) || std::fabs(value) > 127 || std::fabs(sum) > 127) return false;
    }
    const bool hasNegative = std::ranges::any_of(matrix, [](float value) { return value < 0; });
    return divisor <= 256 && divisor >= (hasNegative ? 2.0001f : 1.1f);
}

void ConvolutionFilter::readStraightRow(const FilterJob& job, int32_t x, int32_t y, int32_t count,
                                        uint32_t* out) const {
    const int32_t width = job.sourceBounds.xmax, nearestY = std::clamp(y, 0, job.sourceBounds.ymax - 1);
    if (!clamp && nearestY != y) return void(std::fill_n(out, count, color));
    const uint32_t* row = pixelAddress(*job.source, 0, nearestY);
    // With a source 10 wide, x = -2 and count = 14, `first` is 2 and `end` is 12: two pixels
    // beyond the left side, ten from the row, two beyond the right. For a line wholly to one side
    // the two are equal.
    const int32_t first = std::clamp(-x, 0, count), end = std::clamp(width - x, first, count);
    std::fill_n(out, first, clamp ? unmultiplyPixel(row[0]) : color);
    if (first < end) filterKernels().unmultiply(row + x + first, out + first, end - first);
    std::fill(out + end, out + count, clamp ? unmultiplyPixel(row[width - 1]) : color);
}

bool ConvolutionFilter::applyRect(const FilterJob& job, const Area& area) const {
    if (std::min(matrixX, matrixY) == 0 || std::max(matrixX, matrixY) > kLargestSide) {
        copySource(job, area.wanted, area.shift);
        return true;
    }
    const FilterKernels& kernels = filterKernels();
    WholeTaps taps;
    const bool isWhole = findWholeTaps(matrix.data(), matrixX, matrixY, &taps);
    const int32_t left = area.wanted.xmin, width = area.wanted.width(), lineLength = width + matrixX - 1;
    const int32_t stride = lineLength + kKernelOverrun;
    const Convolution convolution{matrixX, matrixY, matrix.data(), isWhole ? &taps : nullptr,       stride,
                                  divisor, bias,    preserveAlpha, !isTransparent(*job.destination)};
    // Whole numbers serve only where the matrix lies on the source altogether.
    Rect fast;
    if (isFast3x3()) fast = grown(job.sourceBounds, -1, -1);
    fast.normalize();

    const int64_t work = int64_t{width} * matrixX * matrixY;
    forRows(job.workers, area.wanted.height(), work, [&](int32_t first, int32_t end) {
        // One stride holds the pixels; without whole taps there is room for four more, for
        // `splitChannels`. Each batch has lines of its own, so threads share none.
        const size_t lineSize = size_t(stride) * (isWhole ? 1 : 5);
        std::vector<uint32_t> memory(lineSize * matrixY);
        uint32_t* lines[kLargestSide];  // under the matrix, from the top down
        for (int32_t j = 0; j < matrixY; ++j) lines[j] = &memory[lineSize * j];
        auto moveDownTo = [&](int32_t lowestY) {
            // The top line becomes the bottom one and is overwritten, so a step reads just one new
            // row.
            std::rotate(lines, lines + 1, lines + matrixY);
            readStraightRow(job, left - matrixX / 2, lowestY, lineLength, lines[matrixY - 1]);
            if (!isWhole) kernels.splitChannels(lines[matrixY - 1], stride, lineLength);
        };
        const int32_t top = area.wanted.ymin + first, below = matrixY - 1 - matrixY / 2;
        // Loads all lines but the lowest, which the next loop adds. With 3 rows and top = 10 this
        // reads 9 and 10, then 11 comes in for y = 10.
        for (int32_t y = top - matrixY / 2; y < top + below; ++y) moveDownTo(y);

        for (int32_t y = top; y < area.wanted.ymin + end; ++y) {
            moveDownTo(y + below);
            Rect inner;
            fast.intersect({left, left + width, y, y + 1}, &inner);
            // If source and wanted area both span columns 0 to 9, 1 to 8 are fast, and 0 and 9
            // general. An empty `inner` sets `from` to the width, so the first call does the whole
            // row.
            const int32_t from = inner.isEmpty() ? width : inner.xmin - left, to = from + inner.width();
            uint32_t* out = area.destRow(job, y);
            kernels.convolveGeneral(convolution, lines, 0, from, out);
            if (from < to) kernels.convolve3x3(convolution, lines, from, to, out);
            kernels.convolveGeneral(convolution, lines, to, width, out);
        }
    });
    return true;
}
