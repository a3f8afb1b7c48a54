/*
 * Moves pixels by distances read from two channels of a map bitmap. `applyRect` fetches the map at
 * the job's scale and splits the wanted area: beside the map the source is copied and its
 * surroundings filled with the colour, and under the map the kernel displaces row by row.
 * `generateFilterRect` instead needs the largest distance the map can cause, which `measureMap`
 * finds by scanning it and then keeps. That measurement holds until `mapChanged`, so a change of
 * the map or of its components must be followed by that call.
 */
#include "bitmap/filters/displacement_map_filter.h"

#include <algorithm>
#include <cstdlib>
#include <tuple>

#include "bitmap/data/bitmap_data.h"
#include "bitmap/data/for_rows.h"
#include "bitmap/data/pixel.h"
#include "bitmap/data/pixel_ops.h"
#include "bitmap/filters/kernels/kernels.h"
#include "foundation/strings/byte_text.h"

namespace {

constexpr const char* kModeNames[] = {"wrap", "clamp", "ignore", "color"};
constexpr int kNoChannel = -1;

// Takes one component at a time: 3, red and green together, gives kNoChannel.
int channelShiftForComponent(int32_t component) {
    return component == 1 ? 16 : component == 2 ? 8 : component == 4 ? 0 : component == 8 ? 24 : kNoChannel;
}

DisplacementAxis axisOf(int32_t component, double pixels, int32_t size) {
    const int shift = channelShiftForComponent(component);
    if (shift == kNoChannel) return {0, 0, size};
    constexpr double kMost = 65535;  // the product with a channel stays within 32 bits
    // The scale is in 256ths of a pixel. At the greatest distance from 128 the product is 65535 *
    // 256 * 128 = 2147450880, just below 2^31. NaN is tested first because std::clamp would let it
    // through.
    return {shift, isNaN(pixels) ? 0 : truncToInt(std::clamp(pixels, -kMost, kMost) * 256), size};
}

}  // namespace

const char* displacementModeToString(DisplacementMode mode) {
    // The cast turns a negative mode into a huge number, so one test covers both ends.
    return uint32_t(mode) < std::size(kModeNames) ? kModeNames[mode] : "unknown";
}

DisplacementMode displacementModeFromString(const char* name) {
    for (DisplacementMode mode : {kDisplaceClamp, kDisplaceIgnore, kDisplaceColor}) {
        if (equalsNoCase(name, kModeNames[mode])) return mode;
    }
    return kDisplaceWrap;
}

bool DisplacementMapFilter::operator==(const DisplacementMapFilter& other) const {
    // Maps count as equal only if they are the same bitmap object, whatever their pixels.
    // `maxDeviation_` is left out, being derived from the others. A new property must be added
    // here.
    auto values = [](const DisplacementMapFilter& f) {
        return std::tie(f.mapBitmap, f.mapPoint, f.componentX, f.componentY, f.scaleX, f.scaleY, f.mode,
                        f.color);
    };
    return values(*this) == values(other);
}

std::unique_ptr<BitmapFilter> DisplacementMapFilter::clone() const {
    auto copy = std::make_unique<DisplacementMapFilter>(*this);
    // The copy shares the bitmap and has just taken over the old measurement with it.
    copy->mapChanged();  // its pixels may be others by now
    return copy;
}

Point DisplacementMapFilter::measureMap() const {
    const RasterTarget* map = mapBitmap ? mapBitmap->target() : nullptr;
    if (!map) return {};
    if (maxDeviation_) return *maxDeviation_;
    const int shiftX = channelShiftForComponent(componentX), shiftY = channelShiftForComponent(componentY);
    auto deviation = [](uint32_t pixel, int shift) {
        // A channel at 0 gives the largest distance, 128; one at 255 gives 127.
        return shift == kNoChannel ? 0 : std::abs(int32_t(pixel >> shift & 255) - 128);
    };
    Point most;
    for (int32_t y = 0; y < map->height(); ++y) {
        const uint32_t* row = pixelAddress(*map, 0, y);
        for (int32_t x = 0; x < map->width(); ++x) {
            const uint32_t pixel = unmultiplyPixel(row[x]);
            most = {std::max(most.x, deviation(pixel, shiftX)), std::max(most.y, deviation(pixel, shiftY))};
        }
    }
    return maxDeviation_.emplace(most);
}

Rect DisplacementMapFilter::generateFilterRect(const Rect& bounds, const Rect& source, int32_t unit,
                                               FilterScale scale) const {
    // Growing the whole bounds and then cutting back to them would give the same rectangle, so the
    // map need not be measured.
    if (mode != kDisplaceColor && source == bounds) return source;
    const Point most = measureMap();
    auto reach = [&](double pixels, int32_t deviation) {
        // A scale of 64 and a deviation of 128 reach 32 pixels, times `unit`.
        return std::abs(int64_t{truncToInt(pixels * deviation / 256)}) * unit;
    };
    Rect out = grown(source, reach(scaleX * scale.x, most.x), reach(scaleY * scale.y, most.y));
    if (mode != kDisplaceColor) out.intersect(bounds, &out);
    return out;
}

// Pixels may wrap round, and the map may have changed since the rest was made.
Rect DisplacementMapFilter::influence(const Rect&, FilterScale) const {
    Rect all;
    all.setHuge();
    return all;
}

const RasterTarget* DisplacementMapFilter::mapAt(FilterScale scale) const {
    const RasterTarget* map = mapBitmap ? mapBitmap->target() : nullptr;
    if (!map) return nullptr;
    // Sizes round up unless the fraction is below about 0.01: 10 pixels at 1.25 give 13, at 1 they
    // stay 10.
    const int32_t width = truncToInt(map->width() * scale.x + 0.99),
                  height = truncToInt(map->height() * scale.y + 0.99);
    if (width == map->width() && height == map->height()) return map;
    return width > 0 && height > 0 ? mapBitmap->scaledCopy(width, height, false) : nullptr;
}

bool DisplacementMapFilter::applyRect(const FilterJob& job, const Area& area) const {
    const RasterTarget* map = mapAt(job.scale);
    std::unique_ptr<RasterTarget> mapCopy;
    // The map is read while the destination is written, so if they are one target, later rows
    // would be displaced by finished pixels.
    if (map == job.destination) {
        mapCopy = copyOfArea(*map, boundsOf(*map));
        if (!(map = mapCopy.get())) return false;
    }
    const Point mapCorner{truncToInt(mapPoint.x * job.scale.x), truncToInt(mapPoint.y * job.scale.y)};
    Rect displaced;
    if (map) area.wanted.intersect(rectAt(mapCorner, boundsOf(*map)), &displaced);

    // Beside the map: the source as it is, and the colour around it.
    const uint32_t outside = premultiplyPixel(color), opaque = isTransparent(*job.destination) ? 0 : kOpaque;
    Rect beside[4], beyond[4];
    // Without a map `displaced` stays as constructed, and the wanted area is handled here.
    // `beside` and `beyond` are in the source's pixels, so a fill must be shifted to the
    // destination first.
    for (int i = subtractRect(displaced, area.wanted, beside); i-- > 0;) {
        for (int j = subtractRect(job.sourceBounds, beside[i], beyond); j-- > 0;) {
            beyond[j].offset(area.shift.x, area.shift.y);
            job.destination->fillRect(beyond[j], outside | opaque);
        }
        copySource(job, beside[i], area.shift);
    }

    const Displacement displacement{pixelAddress(*job.source, 0, 0),
                                    job.source->rowBytes() / 4,
                                    axisOf(componentX, scaleX * job.scale.x, job.sourceBounds.xmax),
                                    axisOf(componentY, scaleY * job.scale.y, job.sourceBounds.ymax),
                                    mode,
                                    outside};
    const FilterKernels& kernels = filterKernels();
    const int32_t x = displaced.xmin, width = displaced.width();
    forRows(job.workers, displaced.height(), int64_t{width} * 8, [&](int32_t first, int32_t end) {
        for (int32_t y = displaced.ymin + first; y < displaced.ymin + end; ++y) {
            // With the map's corner at (10, 5), the pixel (12, 5) takes its distances from (2, 0)
            // of the map. `out` skips the wanted columns to the left of the map.
            uint32_t* out = area.destRow(job, y) + (x - area.wanted.xmin);
            kernels.displace(displacement, pixelAddress(*map, x - mapCorner.x, y - mapCorner.y), x, y, out,
                             width);
            if (opaque) kernels.makeOpaque(out, width);
        }
    });
    return true;
}
