// Painting what a raster has collected: in bands on several threads, and in turns with a graphics card.

#include <algorithm>

#include "foundation/worker_pool.h"
#include "memory/gc.h"
#include "memory/gc_observer.h"
#include "raster/gpu_card.h"
#include "raster/raster.h"
#include "raster/scan/band_painter.h"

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

// Sharing has a cost of its own, which two shares do not make up for.
int Raster::countHelpers(const Rect& pixels) {
    if (!workers_ || pixels.xmin >= pixels.xmax) return 0;
    table_.findChangedRows();
    const int64_t shares = table_.estimateWork(pixels) / workPerThread;
    return shares < 3 ? 0
                      : workers_->dispatch(int(std::min<int64_t>(shares - 1, WorkerPool::kMaxWorkers)),
                                           nullptr, false);
}

// Bands get smaller and smaller, so that all threads are done at about the same time although rows differ in
// cost. Copied rows cost nearly nothing. Each band begins with a block of the edge table.
std::vector<int32_t> Raster::bandBorders(int threads) const {
    const Rect area = paintedArea();
    std::vector<int32_t> borders = {area.ymin};
    const int endBlock = table_.blockOf(area.ymax - 1) + 1, shares = threads == 1 ? 1 : 2 * threads;
    auto costOf = [this](int block) { return std::max(table_.changedRowsIn(block), 1); };
    int block = table_.blockOf(area.ymin), left = 0;
    for (int i = block; i < endBlock; ++i) left += costOf(i);
    while (block < endBlock) {
        for (const int next = left - (left + shares - 1) / shares; left > next; ++block)
            left -= costOf(block);
        borders.push_back(std::min(table_.firstRowOf(block), area.ymax));
    }
    return borders;
}

void Raster::paintThreaded() {
    if (isEmpty_) return;
    target_->sync();
    fileOpenOutlines();
    const bool hasSamples = scale_ == FillSamples::kScale && pixelFormat_ != kPixels15;
    table_.prepare(hasSamples ? RowKind::kOpaque : RowKind::kAny);

    const Rect pixels = paintedPixels();
    if (pixels.ymin >= pixels.ymax) return;
    const int helpers = countHelpers(pixels);
    while (int(painters_.size()) <= helpers) painters_.push_back(std::make_unique<BandPainter>(*this));

    const std::vector<int32_t> borders = bandBorders(helpers + 1);
    GCWorkHook* const hook = client->workHook();
    auto paintBand = [&](int band, int thread) {
        BandPainter& painter = *painters_[thread];
        if (!painter.hasBegun()) painter.begin(helpers == 0, thread == 0 ? hook : nullptr);
        painter.paintBand(borders[band], borders[band + 1]);
    };
    if (hook) hook->enter("[render]");
    if (helpers) {
        workers_->share(int(borders.size()) - 1, helpers, paintBand);
    } else {
        paintBand(0, 0);
    }
    if (hook) hook->leave();
    for (const auto& painter : painters_) painter->end();
}

void Raster::resetAfterPaint() {
    if (hasEdges_) destinationPainted = true;
    reset();
}

void Raster::flush() {
    if (GpuCard::of(target_)) return paint();
    paintThreaded();
    resetAfterPaint();
}

void Raster::paint() {
    const Rect pixels = paintedPixels();
    const bool isBesideClip = pixels.xmin >= pixels.xmax || pixels.ymin >= pixels.ymax;
    if (isEmpty_ || isBesideClip) return resetAfterPaint();
    if (gpuPass_) {
        flushToGpuSurface();
    } else {
        destinationPainted = false;
        paintThreaded();
        target_->gpuTarget()->blitSoftwareRect(pixels);
    }
    resetAfterPaint();
}

// Most shapes only cover what lies below: they are painted over nothing, and the card puts them there. All
// others need its picture.
void Raster::beginGpuPass() {
    gpuPass_ = GpuCard::of(target_);
}

void Raster::flushToGpuSurface() {
    GpuCard& card = *GpuCard::of(target_);
    const Rect pixels = paintedPixels();
    card.beginSoftwarePass(pixels);
    destinationPainted = true;
    paintThreaded();
    card.endSoftwarePass(pixels);
}
