/*
 * Runs a shader program over the wanted area, one row at a time. The source is first copied into a
 * padded picture, which becomes the program's texture 0 beside the textures it brings itself. Rows
 * are shared among workers, which only read that copy and write separate rows.
 */
#include "bitmap/filters/shader_filter.h"

#include <algorithm>
#include <vector>

#include "bitmap/data/for_rows.h"
#include "bitmap/data/pixel.h"
#include "foundation/numbers.h"
#include "foundation/patience.h"
#include "shader/engine/program.h"

Rect ShaderFilter::generateFilterRect(const Rect&, const Rect& source, int32_t unit,
                                      FilterScale scale) const {
    const auto pixels = [unit](int32_t extension, double size) {
        // Extensions are scaled and rounded to whole pixels before `unit` applies: 3 at scale 2
        // and unit 20 gives 120.
        return roundToInt64(extension * size) * unit;
    };
    return grown(source, pixels(leftExtension, scale.x), pixels(rightExtension, scale.x),
                 pixels(topExtension, scale.y), pixels(bottomExtension, scale.y));
}

Rect ShaderFilter::influence(const Rect&, FilterScale) const {
    // A program may read its textures anywhere, so one changed pixel can alter any other.
    Rect all;
    all.setHuge();
    return all;
}

bool ShaderFilter::applyRect(const FilterJob& job, const Area& area) const {
    constexpr int64_t kPixelWork = 16;  // a guess at the steps of a program
    if (!program) return true;
    const Rect& bounds = job.sourceBounds;
    // What lies beyond the picture is read from the clear border.
    const int32_t width = bounds.width() + 2, height = bounds.height() + 2;
    // Starts as zeros; the picture is copied in one pixel from each edge, which leaves the clear
    // border.
    std::vector<uint32_t> padded(size_t(width) * height);
    for (int32_t y = 0; y < bounds.height(); ++y) {
        std::copy_n(pixelAddress(*job.source, bounds.xmin, bounds.ymin + y), bounds.width(),
                    &padded[size_t(y + 1) * width + 1]);
    }
    ShaderImage images[kMostShaderTextures];
    program->readTextures(images);
    const FilterScale& scale = job.scale;
    // Has to follow readTextures(), so that the source takes the first place.
    images[0] = {.pixels = padded.data(),
                 .width = width,
                 .height = height,
                 .rowBytes = width * 4,
                 .scaleX = float(scale.x),
                 .scaleY = float(scale.y),
                 .offset = 0.5f};

    const bool isOpaque = !isTransparent(*job.destination);
    const int32_t count = area.wanted.width();
    forRows(job.workers, area.wanted.height(), count * kPixelWork, [&](int32_t first, int32_t end) {
        // When patience runs out, the remaining rows keep what they had, and the result still
        // counts as done.
        for (int32_t i = first; i < end && !patience::isOver(); ++i) {  // a program may have a million steps
            const int32_t y = area.wanted.ymin + i;
            uint32_t* const row = area.destRow(job, y);
            const ShaderImage target{.pixels = row, .width = count, .height = 1};
            // Places are pixel centres divided by the scale: column 10 at scale 2 is 5.25, and the
            // next one is 0.5 further.
            program->renderSpan(target, images, float((area.wanted.xmin + 0.5) / scale.x),
                                float((y + 0.5) / scale.y), float(1 / scale.x), 0, count, 1);
            // The program may write any alpha, which a destination without transparency must not
            // receive.
            if (isOpaque) std::for_each(row, row + count, [](uint32_t& pixel) { pixel |= kOpaque; });
        }
    });
    return true;
}
