/*
 * Blurs a rectangle by repeated box averages, first along rows and then along columns. Box turns a
 * fractional size into integer weights and a multiplication that replaces the division.
 * BoxBlur::run() reads and blurs groups of rows into strips, then blurs the strips downward and
 * copies them out in tiles. The second stage starts only when the first has succeeded, since any
 * strip needs rows from all groups.
 */
#include "bitmap/filters/box_blur.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <memory>
#include <numeric>

#include "bitmap/data/for_rows.h"
#include "bitmap/filters/kernels/kernels.h"

namespace {

// Sums fit in 16 bits up to here: 255 * 254 = 64770.
constexpr double kLargestBox = 254;

// Full taps on each side of the centre: 1 for size 4, 2 for size 5.
int32_t wholeTapsOf(double size) {
    return int32_t(size / 2 - 0.5);
}

int32_t roundUp(int32_t value, int32_t step) {
    return (value + step - 1) / step * step;
}

}  // namespace

double boxSize(double blur, double scale) {
    constexpr double kBeyondAllPictures = 1 << 17;
    // The centre pixel does not scale, only what lies around it: blur 4 at scale 2 gives 7, and
    // blur 1 stays 1.
    const double size = (blur - 1) * scale + 1;
    return size > 1 ? std::min(size, kBeyondAllPictures) : 1;
}

double blurQualityFactor(int32_t quality) {
    static constexpr float kBlurQualityFactor[] = {0, 1, 2.1f, 2.7f, 3.1f, 3.5f, 3.8f, 4, 4.2f, 4.4f, 4.6f};
    // The cast sends negative values past the table too. Above 10 the factor is half the quality,
    // rounded down: 13 gives 6.
    return uint32_t(quality) < std::size(kBlurQualityFactor) ? kBlurQualityFactor[quality]
                                                             : float(quality / 2);
}

Box::Box(double size, int32_t length, int32_t passCount, int valueBytes) {
    size = std::min({size, kLargestBox, length / 2.0});
    if (size <= 1 || passCount <= 0) return;
    // As fine as sums of 16 bits allow.
    const int bits = std::bit_width(uint32_t(size));
    const int whole = bits > 7 ? 1 : (valueBytes == 1 ? 256 : 128) >> bits;
    const int32_t taps = wholeTapsOf(size);
    // What the full taps leave over on each side. For pixels and size 4, `whole` is 16 and `edge`
    // 8; divided by 8 they become 2 and 1, and the total is 2 * 3 + 2 * 1 = 8.
    const int edge = int(whole * (size / 2 - 0.5) - whole * taps);
    // Also keeps the total weight above 1, for which `shift` would be -1.
    if (taps == 0 && edge == 0) return;

    const int common = std::gcd(whole, edge);
    passes = passCount;
    wholeTaps = taps;
    tapWeight = uint16_t(whole / common);
    edgeWeight = uint16_t(edge / common);
    totalWeight = uint16_t(tapWeight * (2 * taps + 1) + 2 * edgeWeight);
    shift = std::bit_width(totalWeight - 1u) - 1;
    const uint32_t one = 0x10000u << shift;
    // Rounded up; a sum is divided by multiplying and shifting right by 16 + shift. Size 5 has a
    // total of 5, shift 2 and reciprocal 52429.
    reciprocal = uint16_t((one + totalWeight - 1) / totalWeight);
    // The rounding must not push any sum up to 255 * totalWeight to the next integer. For a total
    // of 5 the excess is 1, and 1275 is below 262144.
    isExact = 255u * totalWeight * (uint32_t{reciprocal} * totalWeight - one) < one;
}

int32_t Box::mostReach(double size, int32_t passes) {
    // An upper bound: the edge tap counts even if its weight is 0, and the limit by picture length
    // is left out.
    return size > 1 ? passes * (wholeTapsOf(std::min(size, kLargestBox)) + 1) : 0;
}

// Both directions work on lines whose steps are 16 bytes wide: 4 or 16 rows side by side, then as many
// columns. Between them the values lie in strips of such columns.
bool BoxBlur::run(const RowReader& readRow, const Rect& part, uint8_t* out, ptrdiff_t outRowBytes) const {
    const FilterKernels& kernels = filterKernels();
    const Box across(sizeX, picture.width(), quality, valueBytes),
        down(sizeY, picture.height(), quality, valueBytes);
    // Only rows and columns that can reach `part` are read, and none outside the picture.
    Rect read{part.xmin - across.reach(), part.xmax + across.reach(), part.ymin - down.reach(),
              part.ymax + down.reach()};
    read.intersect(picture, &read);

    const int32_t group = kBoxStep / valueBytes;  // rows or columns side by side
    const int32_t groups = roundUp(read.height(), group) / group;
    const int32_t stripCount = roundUp(part.width(), group) / group;
    const size_t stripBytes = size_t(groups * group + 4) * kBoxStep;  // not a round number, for the caches
    const auto strips = std::make_unique_for_overwrite<uint8_t[]>(stripCount * stripBytes);

    const int64_t groupWork = int64_t{read.width()} * 4 * (across.passes + 1);
    const bool isRead = forRows(workers, groups, groupWork, [&](int32_t first, int32_t end) {
        const ptrdiff_t rowBytes = roundUp(read.width(), group) * valueBytes;
        // The last group can have fewer rows than the kernel takes. What stands in the others ends
        // up in strip lines past read.height(), which the second stage does not use.
        const auto rows = std::make_unique<uint8_t[]>(rowBytes * group);
        const auto steps = std::make_unique_for_overwrite<BoxLine::Step[]>(BoxLine::stepsFor(read.width()));
        const BoxLine line{across, read.width(), part.xmin - read.xmin, part.width(), steps.get()};
        for (int32_t g = first; g < end; ++g) {
            for (int32_t i = 0, y = read.ymin + g * group; i < group && y < read.ymax; ++i, ++y)
                readRow(read.xmin, y, read.width(), rows.get() + i * rowBytes);
            (valueBytes == 1 ? kernels.blurAlphaRows : kernels.blurPixelRows)(
                line, rows.get(), rowBytes, strips.get() + g * group * kBoxStep, stripBytes);
        }
    });
    // `out` is still untouched here.
    if (!isRead) return false;

    // The strips of one tile fill whole cache lines of the output.
    constexpr int32_t kTileStrips = 4, kTileBytes = kTileStrips * kBoxStep;
    const int32_t height = part.height(), outBytes = part.width() * valueBytes;
    const int64_t tileWork = int64_t{read.height()} * 4 * kTileStrips * (down.passes + 1);
    return forRows(
        workers, roundUp(stripCount, kTileStrips) / kTileStrips, tileWork, [&](int32_t first, int32_t end) {
            const auto tile = std::make_unique_for_overwrite<uint8_t[]>(size_t(height) * kTileBytes);
            const auto steps =
                std::make_unique_for_overwrite<BoxLine::Step[]>(BoxLine::stepsFor(read.height()));
            const BoxLine line{down, read.height(), part.ymin - read.ymin, height, steps.get()};
            for (int32_t t = first; t < end; ++t) {
                for (int32_t i = 0, s = t * kTileStrips; i < kTileStrips && s < stripCount; ++i, ++s)
                    kernels.blurStrip(line, strips.get() + s * stripBytes, tile.get() + i * kBoxStep,
                                      kTileBytes);
                auto copyOut = [&](size_t bytes) {
                    for (int32_t y = 0; y < height; ++y)
                        std::memcpy(out + y * outRowBytes + t * kTileBytes, &tile[y * kTileBytes], bytes);
                };
                // The last tile may be partly filled: 18 pixels are 72 bytes, so the second tile
                // copies only 8.
                const int32_t left = outBytes - t * kTileBytes;
                left >= kTileBytes ? copyOut(kTileBytes) : copyOut(left);  // a known size is copied in line
            }
        });
}
