// Painting what a raster has collected: in bands on several threads, and in turns with a graphics card.

#include <algorithm>
#include <utility>

#include "foundation/worker_pool.h"
#include "memory/gc.h"
#include "raster/band_painter.h"
#include "raster/raster.h"

namespace {

// A quarter of a megapixel is not needed: 16384 pixels, such as a square of 128 by 128, are
// already enough to share.
constexpr int64_t kPixelsToShare = 128 * 128;  // with fewer, waking other threads takes longer than painting

}  // namespace

// The collected bounds grown to whole pixels, then cut to the clip. The mask needs a scale that is
// a power of two: at scale 4 it clears two bits, so 5 to 9 becomes 4 to 12.
Rect Raster::paintedArea() const {
    const int32_t mask = -scale_;
    return {std::max(bounds_.xmin & mask, clipSub_.xmin),
            std::min((bounds_.xmax + scale_ - 1) & mask, clipSub_.xmax),
            std::max(bounds_.ymin & mask, clipSub_.ymin),
            std::min((bounds_.ymax + scale_ - 1) & mask, clipSub_.ymax)};
}

Rect Raster::paintedPixels() const {
    Rect area = paintedArea();
    scaleRectToPixels(&area);
    return area;
}

void Raster::paintThreaded() {
    if (isEmpty_) return;
    target_->sync();
    table_.prepare();
    const bool startsTransparent = !destinationPainted && target_->gpuTarget();
    if (startsTransparent) erasesTarget = false;

    const Rect area = paintedArea();
    WorkerThread* threads[WorkerPool::kMaxWorkers];
    const Rect pixels = paintedPixels();
    const bool isLarge = int64_t(pixels.width()) * pixels.height() >= kPixelsToShare;
    const int helpers = workers_ && isLarge ? workers_->dispatch(WorkerPool::kMaxWorkers, threads, false) : 0;
    // Bands are whole pixel rows, so no two threads share one. Rows 0 to 100 at scale 4 with two
    // helpers give 100 / 12 = 8 pixel rows, or 32 sub-rows, to each; the calling thread takes the
    // rest, 64 to 100. An inverted area gives 0.
    const int32_t height = std::max((area.ymax - area.ymin) / ((helpers + 1) * scale_), 0) * scale_;
    while (int(painters_.size()) <= helpers)
        painters_.push_back(std::make_unique<BandPainter>(*this, int(painters_.size()) - 1));

    for (int i = 0; i < helpers; ++i) {
        BandPainter& painter = *painters_[i + 1];
        painter.setBand(area.ymin, area.ymin + i * height, area.ymin + (i + 1) * height, false);
        threads[i]->post([](void* p) { static_cast<BandPainter*>(p)->paint(); }, &painter);
    }
    painters_[0]->setBand(area.ymin, area.ymin + helpers * height, area.ymax, helpers == 0);
    GCWorkHook* const hook = client->workHook();
    if (hook) hook->enter("[render]");
    painters_[0]->paint();
    if (hook) hook->leave();
    // The callers reset the raster next, so no helper may still be painting from it.
    for (int i = 0; i < helpers; ++i) threads[i]->waitDone();
}

void Raster::resetAfterPaint() {
    if (hasEdges_) destinationPainted = true;
    reset();
}

void Raster::flush() {
    // The first flush of a pass fills the whole clip with 0 before painting into it.
    if (gpuPass_ && flushesInGpuPass_ == 0) target_->fillRect(clipPx_, 0);
    ++flushesInGpuPass_;
    paintThreaded();
    resetAfterPaint();
}

void Raster::paint() {
    GpuRenderTarget* gpu = target_ ? target_->gpuTarget() : nullptr;
    // Without a card nothing is reset, so what was collected stays.
    if (!gpu) return;
    if (!isEmpty_) {
        // Makes paintThreaded() see an unpainted destination; resetAfterPaint() sets it again if
        // there were edges.
        destinationPainted = false;
        paintThreaded();
        // Has to come before the reset, which wipes the bounds that paintedPixels() reads.
        gpu->blitSoftwareRect(paintedPixels(), gpuDrawState);
    }
    resetAfterPaint();
}

void Raster::beginGpuPass() {
    gpuPass_ = target_->gpuTarget();
    if (!gpuPass_) return;
    flushesInGpuPass_ = 0;
    ++gpuPass_->disable3DCount;
}

void Raster::flushToGpuSurface() {
    GpuRenderTarget* gpu = std::exchange(gpuPass_, nullptr);
    if (!gpu) return;
    if (flushesInGpuPass_ == 0) {
        --gpu->disable3DCount;
        return paint();
    }
    flush();
    --gpu->disable3DCount;
    gpu->blitSoftwareRect(clipPx_, gpuDrawState);
}
