/*
 * Gives drawing targets their memory and plain fills. allocate() drops the old pixels first and
 * sets pixels_ only once the new memory is there and zeroed, so isValid() stays false after a
 * failure. The surface owns the block, and its deleter finds the real start through a pointer kept
 * just below it.
 */
#include "raster/raster_target.h"

#include <algorithm>
#include <cstring>

#include "memory/plain_blocks.h"
#include "memory/plain_heap.h"
#include "raster/bitmap_surface.h"
#include "raster/scan/destination.h"

namespace {

constexpr size_t kPageSize = 4096, kMaxBytes = 0x3FFFFFFF;
constexpr size_t kFresh = 32 * kPageSize;  // smaller blocks have mostly been in use before

// The start of the memory is kept below the block.
uint8_t* allocAligned(size_t size) {
    constexpr size_t kCacheLine = 64;
    const size_t alignment = size < kFresh ? kCacheLine : kPageSize;
    char* const start = allocBytes(size + alignment + sizeof start);
    if (!start) return nullptr;
    // The pointer's 8 bytes are added before rounding, which leaves room for it below the block:
    // with 64-byte alignment a start of 1000 gives 1071, hence 1024.
    const uintptr_t address = reinterpret_cast<uintptr_t>(start) + sizeof start + alignment - 1;
    auto** const block = reinterpret_cast<char**>(address / alignment * alignment);
    block[-1] = start;
    return reinterpret_cast<uint8_t*>(block);
}

}  // namespace

void RasterTarget::describePixels(BitmapSurface* header) {
    header->format = kSurface32;
    header->lockedPixels = pixels_;
    header->rowBytes = rowBytes_;
}

void RasterTarget::fillRect(const Rect& area, uint32_t value) {
    if (!pixels_ || pixelFormat_ == kPixels15) return;
    const int32_t x0 = std::max(area.xmin, 0), x1 = std::min(area.xmax, width_);
    // An area wholly beside the target would give a negative count.
    if (x0 >= x1) return;
    for (int32_t y = std::max(area.ymin, 0); y < std::min(area.ymax, height_); ++y)
        fillPixels(reinterpret_cast<uint32_t*>(pixels_ + ptrdiff_t(y) * rowBytes_) + x0, x1 - x0, value);
}

bool SoftwareSurface::allocate() {
    block_.reset();
    pixels_ = nullptr;
    if (width_ <= 0 || height_ <= 0) return false;
    // Rows are padded to 16 pixels: 100 pixels of 4 bytes take 448 bytes, not 400.
    const int64_t rowSize = ((int64_t(width_) + 15) & ~15) * (pixelFormat_ == kPixels15 ? 2 : 4);
    const uint64_t size = (uint64_t(rowSize) * height_ + kPageSize - 1) / kPageSize * kPageSize;
    if (size > kMaxBytes) return false;
    block_.reset(allocAligned(size));
    if (!block_) return false;
    touchPages(block_.get(), size);
    std::memset(block_.get(), 0, size);
    pixels_ = block_.get();
    rowBytes_ = int32_t(rowSize);
    return true;
}

void SoftwareSurface::Free::operator()(uint8_t* block) const {
    ::operator delete[](reinterpret_cast<char**>(block)[-1]);
}
