/*
 * Turns the filter's settings into a BoxBlur run: applyRect() chooses the picture to blur,
 * supplies its rows through a callback and restores alpha in an opaque destination.
 */
#include "bitmap/filters/blur_filter.h"

#include "bitmap/data/pixel.h"
#include "bitmap/filters/box_blur.h"
#include "bitmap/filters/kernels/kernels.h"

int64_t BlurFilter::reach(double blur, double scale) const {
    // Half the widened box, rounded: blur 4 at scale 1 gives 5 >> 1 = 2 with quality 1, and 9 >> 1
    // = 4 with quality 2.
    return roundToInt(boxSize(blur, scale) * blurQualityFactor(quality) + 1) >> 1;
}

Rect BlurFilter::generateFilterRect(const Rect&, const Rect& source, int32_t unit, FilterScale scale) const {
    return grown(source, reach(blurX, scale.x) * unit, reach(blurY, scale.y) * unit);
}

// Uses the full extent of the passes, which can exceed reach(): blur 4 with quality 4 spreads 8
// pixels, while reach() gives 6.
Rect BlurFilter::influence(const Rect& changed, FilterScale scale) const {
    return grown(changed, Box::mostReach(boxSize(blurX, scale.x), quality),
                 Box::mostReach(boxSize(blurY, scale.y), quality));
}

bool BlurFilter::applyRect(const FilterJob& job, const Area& area) const {
    BoxBlur blur{area.visible, 4,          boxSize(blurX, job.scale.x), boxSize(blurY, job.scale.y),
                 quality,      job.workers};
    // A result that fills the destination is blurred as the picture that it is there, so its sides do not
    // fade. Any other has the source around it, and nothing beyond that.
    const bool fillsDestination =
        area.visible.width() == job.destBounds.width() && area.visible.height() == job.destBounds.height();
    const bool boxFits =
        blur.sizeX <= area.covered.width() / 2.0 && blur.sizeY <= area.covered.height() / 2.0;
    // From version 10 on, the box must also fit in half the covered area: a box of 60 over a width
    // of 100 is not blurred in place.
    const bool inPlace = fillsDestination && (job.movieVersion < 10 || boxFits);
    if (!inPlace)
        blur.picture = grown(area.covered, reach(blurX, job.scale.x) + 1, reach(blurY, job.scale.y) + 1);

    // In an opaque destination a transparent source first covers what is there.
    const bool opaque = !isTransparent(*job.destination);
    const bool covers = opaque && inPlace && isTransparent(*job.source);
    const BoxBlur::RowReader read = [&](int32_t x, int32_t y, int32_t count, uint8_t* out) {
        auto* pixels = reinterpret_cast<uint32_t*>(out);
        readRow(*job.source, job.sourceBounds, x, y, count, pixels);
        if (!covers) return;
        const uint32_t* below = pixelAddress(*job.destination, x + area.shift.x, y + area.shift.y);
        for (int32_t i = 0; i < count; ++i) {
            // Outside the source's bounds nothing is laid over the destination, so its pixels do
            // not enter the blur there.
            const bool isInside = job.sourceBounds.contains({x + i, x + i + 1, y, y + 1});
            if (isInside) pixels[i] = pixelOver(pixels[i], below[i]);
        }
    };
    // run() reads all its rows before it writes, so `read` may use destination pixels that are
    // about to be replaced.
    blur.run(read, area.wanted, reinterpret_cast<uint8_t*>(area.destRow(job, area.wanted.ymin)),
             job.destination->rowBytes());
    for (int32_t y = area.wanted.ymin; opaque && y < area.wanted.ymax; ++y)
        filterKernels().makeOpaque(area.destRow(job, y), area.wanted.width());
    return true;
}
