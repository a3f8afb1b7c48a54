#include "bitmap/data/for_rows.h"

#include <algorithm>

#include "foundation/worker_pool.h"

namespace {

// Waking a worker takes about as long as so many pixels.
constexpr int64_t kPixelsForEachThread = 50000;

}  // namespace

void forRows(WorkerPool* workers, int32_t count, int64_t rowPixels,
             const std::function<void(int32_t first, int32_t end)>& work) {
    if (count <= 0) return;
    const int64_t worthwhile = std::min<int64_t>(count, count * rowPixels / kPixelsForEachThread);
    if (!workers || worthwhile < 2) return work(0, count);
    const int bands = 1 + workers->dispatch(int(worthwhile - 1), nullptr, false);
    auto border = [&](int band) { return int32_t(int64_t{count} * band / bands); };
    workers->share(bands, bands - 1, [&](int band, int) { work(border(band), border(band + 1)); });
}
