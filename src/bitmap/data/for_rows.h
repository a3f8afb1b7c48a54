#pragma once

#include <cstdint>
#include <functional>

class WorkerPool;

// Calls work(first, end) for bands that together are the rows 0 to count - 1, side by side on idle workers
// and this thread, and returns when all are done. `rowPixels` says how much work one row is, in pixels of a
// simple operation: small jobs are one call. How the rows are split must not show in the result.
//
// False: that takes too long (patience.h), and rows are left out. It never happens to what is done in a
// moment.
bool forRows(WorkerPool* workers, int32_t count, int64_t rowPixels,
             const std::function<void(int32_t first, int32_t end)>& work);
