/*
 * Runs the steps that filters share around their own `applyRect`. `apply` turns away jobs that
 * cannot or need not run, works out the covered, visible and wanted areas in the source's pixels,
 * and copies the source if it is also the destination. Only then does it call the subclass, which
 * gets back to the destination through `Area::shift` and `destRow`. The helpers below let
 * subclasses grow rectangles and read or copy pixels past the sides of the source.
 */
#include "bitmap/filters/filter.h"

#include <algorithm>
#include <cstdlib>

#include "bitmap/data/pixel.h"
#include "bitmap/data/pixel_ops.h"
#include "foundation/patience.h"
#include "foundation/player_globals.h"
#include "player/core/player.h"

// The job keeps plain pointers, so both targets must outlive it. `wanted` starts as the whole
// destination; narrow it before `apply`.
FilterJob::FilterJob(const RasterTarget& source, const Rect& sourceRect, RasterTarget& destination,
                     Point destPoint)
    : source(&source),
      destination(&destination),
      sourceRect(sourceRect),
      destPoint(destPoint),
      sourceBounds(boundsOf(source)),
      destBounds(boundsOf(destination)),
      wanted(destBounds) {}

void FilterJob::setPlayer(Player& owner) {
    player = &owner;
    workers = &owner.globals->workerPool();
    movieVersion = owner.movieVersion();
}

const char* BitmapFilter::className() const {
    static constexpr const char* kNames[] = {"zindo.filters.DropShadowFilter",
                                             "zindo.filters.BlurFilter",
                                             "zindo.filters.GlowFilter",
                                             "zindo.filters.BevelFilter",
                                             "zindo.filters.GradientGlowFilter",
                                             "zindo.filters.ConvolutionFilter",
                                             "zindo.filters.ColorMatrixFilter",
                                             "zindo.filters.GradientBevelFilter",
                                             "zindo.filters.DisplacementMapFilter",
                                             "zindo.filters.ShaderFilter"};
    // This checks the number of names, not their order, which must be that of `Type`.
    static_assert(std::size(kNames) == kTypeCount);
    return kNames[type_];
}

bool BitmapFilter::apply(FilterJob job, Rect* written) const {
    // Emptied first, so that it stays empty on each return without a result.
    if (written) written->setEmpty();
    if (!worksOn(*job.destination)) return false;
    if (patience::lost) return true;
    // Far beyond every picture, and still far from where sums overflow.
    constexpr int32_t kFar = 1 << 24;
    Rect& rect = job.sourceRect;
    for (int64_t place : {rect.xmin, rect.ymin, job.destPoint.x, job.destPoint.y}) {
        if (std::abs(place) > kFar) return true;
    }
    rect.xmax = std::min(rect.xmax, 4 * kFar);
    rect.ymax = std::min(rect.ymax, 4 * kFar);
    rect.normalize();

    Area area;
    // With a source corner at x = 10 and a destination point at 100 the shift is 90: pixel 12
    // lands on 102, and a destination of 0 to 200 is -90 to 110 in the source's pixels.
    area.shift = {job.destPoint.x - rect.xmin, job.destPoint.y - rect.ymin};
    area.covered = generateFilterRect(job.sourceBounds, rect, 1, job.scale);
    auto clip = [&](const Rect& part, Rect inDestination) {
        inDestination.offset(-area.shift.x, -area.shift.y);
        part.intersect(inDestination, &inDestination);
        return inDestination;
    };
    area.visible = clip(area.covered, job.destBounds);
    area.wanted = clip(area.visible, job.wanted);
    if (area.wanted.width() == 0 || area.wanted.height() == 0) return true;

    std::unique_ptr<RasterTarget> copy;
    // Filters read neighbours of a pixel after writing others, so working in place would feed
    // results back in. `copy` must live until `applyRect` is done.
    if (job.source == job.destination) {
        copy = copyOfArea(*job.source, job.sourceBounds);
        if (!copy) return false;
        job.source = copy.get();
    }
    if (!applyRect(job, area)) return false;
    if (written) {
        *written = area.wanted;
        written->offset(area.shift.x, area.shift.y);
    }
    return true;
}

uint32_t* BitmapFilter::Area::destRow(const FilterJob& job, int32_t y) const {
    return pixelAddress(*job.destination, wanted.xmin + shift.x, y + shift.y);
}

Rect BitmapFilter::grown(const Rect& rect, int64_t left, int64_t right, int64_t top, int64_t bottom) {
    // An empty rectangle must stay empty and not gain an area by growing. Negative amounts shrink.
    if (rect.isEmpty()) return rect;
    return {saturateToInt32(rect.xmin - left), saturateToInt32(rect.xmax + right),
            saturateToInt32(rect.ymin - top), saturateToInt32(rect.ymax + bottom)};
}

void BitmapFilter::readRow(const RasterTarget& source, const Rect& inside, int32_t x, int32_t y,
                           int32_t count, uint32_t* out) {
    Rect part;
    inside.intersect({x, x + count, y, y + 1}, &part);
    // Reading 15 pixels from x = -3 where `inside` spans 0 to 10 gives `before` 3 and `end` 13:
    // three zeros, ten pixels, two zeros.
    const int32_t before = part.isEmpty() ? count : part.xmin - x, end = before + part.width();
    std::fill_n(out, before, 0);
    if (!part.isEmpty()) std::copy_n(pixelAddress(source, part.xmin, y), part.width(), out + before);
    std::fill(out + end, out + count, 0);
}

void BitmapFilter::copySource(const FilterJob& job, Rect part, Point shift) {
    // Where `part` leaves the source, the destination keeps its pixels.
    part.intersect(job.sourceBounds, &part);
    if (!part.isEmpty())
        copyPixels(*job.source, *job.destination, part, {part.xmin + shift.x, part.ymin + shift.y});
}
