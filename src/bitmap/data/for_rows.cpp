/*
 * Splits rows into bands to share among threads, and each band into steps between which the time
 * is checked. Whichever thread finds it used up clears a shared flag, and the others stop before
 * their next step.
 */
#include "bitmap/data/for_rows.h"

#include <algorithm>
#include <atomic>

#include "foundation/patience.h"
#include "foundation/worker_pool.h"

namespace {

// Waking a worker takes about as long as so many pixels.
constexpr int64_t kPixelsForEachThread = 50000;

constexpr int64_t kPixelsBetweenLooks = 1 << 24;  // at the clock

}  // namespace

bool forRows(WorkerPool* workers, int32_t count, int64_t rowPixels,
             const std::function<void(int32_t first, int32_t end)>& work) {
    if (count <= 0) return true;
    // At 2000 pixels a row, a step is 8388 rows. A band no longer than one step never checks the
    // time.
    const auto step =
        int32_t(std::clamp<int64_t>(kPixelsBetweenLooks / std::max<int64_t>(rowPixels, 1), 1, count));
    std::atomic<bool> isWhole = true;
    auto workOnBand = [&](int32_t first, int32_t end, bool isHelper) {
        while (end - first > step && isWhole) {
            work(first, first + step);
            first += step;
            if (isHelper ? patience::isOver() : patience::look()) isWhole = false;
        }
        if (isWhole) work(first, end);
    };
    // 400 rows of 500 pixels give 4, so 3 helpers are asked for; below 2, this thread does it
    // alone.
    const int64_t worthwhile = std::min<int64_t>(count, count * rowPixels / kPixelsForEachThread);
    if (!workers || worthwhile < 2) {
        workOnBand(0, count, false);
        return isWhole;
    }
    const int bands = 1 + workers->dispatch(int(worthwhile - 1), nullptr, false);
    auto border = [&](int band) { return int32_t(int64_t{count} * band / bands); };
    workers->share(bands, bands - 1,
                   [&](int band, int thread) { workOnBand(border(band), border(band + 1), thread); });
    return isWhole;
}
