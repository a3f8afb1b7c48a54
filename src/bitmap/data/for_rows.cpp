#include "bitmap/data/for_rows.h"

#include <algorithm>

#include "foundation/worker_pool.h"

namespace {

// Waking a worker takes about as long as so many pixels.
constexpr int64_t kPixelsForEachThread = 50000;

struct Band {
    const std::function<void(int32_t, int32_t)>* work;
    int32_t first, end;
};

void workOn(void* argument) {
    const auto& band = *static_cast<Band*>(argument);
    (*band.work)(band.first, band.end);
}

}  // namespace

void forRows(WorkerPool* workers, int32_t count, int64_t rowPixels,
             const std::function<void(int32_t first, int32_t end)>& work) {
    if (count <= 0) return;
    const int64_t worthwhile = std::min<int64_t>(count, count * rowPixels / kPixelsForEachThread);
    const int wanted = int(std::min<int64_t>(worthwhile - 1, WorkerPool::kMaxWorkers));
    WorkerThread* threads[WorkerPool::kMaxWorkers];
    const int helpers = workers && wanted > 0 ? workers->dispatch(wanted, threads, false) : 0;

    auto border = [&](int band) { return int32_t(int64_t{count} * band / (helpers + 1)); };
    Band bands[WorkerPool::kMaxWorkers];
    for (int i = 0; i < helpers; ++i) {
        bands[i] = {&work, border(i), border(i + 1)};
        threads[i]->post(workOn, &bands[i]);
    }
    work(border(helpers), count);
    for (int i = 0; i < helpers; ++i) threads[i]->waitDone();
}
