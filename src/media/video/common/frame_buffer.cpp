/*
 * Lays out three bordered planes in one block of memory and keeps their borders filled. create()
 * sizes all planes before it allocates, then turns the offsets into pointers. The frame owns the
 * block, and its planes merely point into it.
 */
#include "media/video/common/frame_buffer.h"

#include <cstring>

#include "media/video/common/host.h"

constexpr int kRowAlignment = 16, kSpareBytes = 64;

void Plane::copyRows(const Plane& from, int first, int count) const {
    for (int y = first; y < first + count; y++) memcpy(row(y), from.row(y), size_t(width));
}

// The sides come first, because the rows above and below are copied with their side borders; that
// fills the corners too.
void Plane::extendRows(int first, int count) const {
    for (int y = first; y < first + count; y++) {
        uint8_t* const samples = row(y);
        memset(samples - border, samples[0], size_t(border));
        memset(samples + width, samples[width - 1], size_t(border));
    }
    const size_t whole = size_t(width + 2 * border);
    if (first == 0) {
        for (int y = -border; y < 0; y++) memcpy(row(y) - border, row(0) - border, whole);
    }
    if (first + count == height) {
        for (int y = height; y < height + border; y++)
            memcpy(row(y) - border, row(height - 1) - border, whole);
    }
}

std::unique_ptr<FrameBuffer> FrameBuffer::create(int columns, int rows, int lumaBorder, int chromaBorder,
                                                 uint8_t fill) {
    std::unique_ptr<FrameBuffer> frame(new FrameBuffer);
    size_t bytes = kSpareBytes, origins[kPlanes];
    for (int i = 0; i < kPlanes; i++) {
        Plane& plane = frame->planes_[i];
        const int side = i ? kBlockSide : kMacroblockSide;
        plane.width = columns * side;
        plane.height = rows * side;
        plane.border = i ? chromaBorder : lumaBorder;
        // Rounded up to a multiple of 16: a width of 176 with borders of 16 gives a stride of 208.
        plane.stride = (plane.width + 2 * plane.border + kRowAlignment - 1) & -kRowAlignment;
        // The first sample lies `border` rows down and `border` bytes in. In that example it is at
        // 64 + 16 * 209 = 3408.
        origins[i] = bytes + size_t(plane.border * (plane.stride + 1));
        bytes += size_t((plane.height + 2 * plane.border) * plane.stride);
    }
    bytes += kSpareBytes;
    frame->memory_ = codecAllocate(bytes, 1);
    if (!frame->memory_) return nullptr;
    // The memory comes zeroed, so a fill of 0 needs no pass.
    if (fill) memset(frame->memory_, fill, bytes);
    for (int i = 0; i < kPlanes; i++)
        frame->planes_[i].origin = static_cast<uint8_t*>(frame->memory_) + origins[i];
    return frame;
}

FrameBuffer::~FrameBuffer() {
    codecFree(memory_);
}

void FrameBuffer::extendBorders(int planeCount) {
    for (int i = 0; i < planeCount; i++) planes_[i].extendRows(0, planes_[i].height);
}

void FrameBuffer::copy(const FrameBuffer& from, int planeCount) {
    for (int i = 0; i < planeCount; i++) planes_[i].copyRows(from.planes_[i], 0, planes_[i].height);
}

// The handle borrows the planes, so this frame must outlive its use there. One chroma stride
// serves both planes, as create() gives them equal widths and borders.
void FrameBuffer::showIn(CodecHandle& handle) const {
    handle.planes = {planes_[0].origin, planes_[1].origin, planes_[2].origin, handle.planes.a};
    handle.lumaStride = int32_t(planes_[0].stride);
    handle.chromaStride = int32_t(planes_[1].stride);
}
