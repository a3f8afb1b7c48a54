/*
 * Gives frame stores their memory: one block holds the three planes and the motion blocks, and the
 * frame and both fields are views into it. Layout derives sizes and offsets from the store's
 * format, so the format must be set before linkPictures runs. h264AllocateBuffers takes blocks
 * from a pool when it can, and H264SpareBuffers swaps a store's block for an older one. A block
 * belongs to a store, the ring or the pool, one at a time, and its owner passes it on or frees it.
 */
#include "media/h264/core/frame_buffers.h"

#include <cstring>
#include <utility>

#include "media/h264/kernels/tables.h"
#include "media/video/common/host.h"

namespace {

// An odd number of cache lines, so that the rows of a block do not push each other out of the cache.
size_t strideFor(size_t bytes) {
    constexpr size_t kCacheLine = 64;
    // If row and spare bytes come to 1920, that is 30 lines; the | 1 makes it 31, or 1984 bytes.
    return ((bytes + kH264RowSpare + kCacheLine - 1) / kCacheLine | 1) * kCacheLine;
}

// The planes of a store's format, one behind the other, and then its motion blocks. Monochrome pictures carry
// 4:2:0 planes of 128 for those who show them.
struct Layout {
    // Chroma samples take two bytes only if the picture has chroma deeper than 8 bits, so the grey
    // planes of monochrome pictures stay at one byte.
    explicit Layout(const H264FrameStore& store)
        : isChromaWide(store.bitDepthChroma > 8 && store.chromaFormat),
          macroblocks(size_t(store.widthInMbs) * store.heightInMbs),
          lumaStride(strideFor(store.widthInMbs * 16 << (store.bitDepthLuma > 8))),
          chromaStride(strideFor(store.widthInMbs * 8 << isChromaWide)),
          lumaBytes(lumaStride * store.heightInMbs * 16),
          chromaBytes(chromaStride * store.heightInMbs * (store.chromaFormat == 2 ? 16 : 8)) {}

    size_t sampleBytes() const { return lumaBytes + 2 * chromaBytes; }
    size_t bytes() const { return sampleBytes() + macroblocks * sizeof(H264MotionBlock); }

    // Members are initialised in the order declared here: isChromaWide must precede chromaStride,
    // and the strides the byte counts.
    bool isChromaWide;
    size_t macroblocks, lumaStride, chromaStride, lumaBytes, chromaBytes;
};

// The three pictures look at the frame's planes: fields at every second line.
void linkPictures(H264FrameStore& store, uint8_t* samples) {
    Layout layout(store);
    store.samples = samples;
    store.sampleBytes = layout.sampleBytes();
    store.bufferBytes = layout.bytes();
    // The strides are multiples of 64, so the motion blocks start at a multiple of 64 within the
    // block.
    store.motion = reinterpret_cast<H264MotionBlock*>(samples + store.sampleBytes);
    for (int structure = 0; structure < 3; structure++) {
        H264PictureRecord& picture = store.pictures[structure];
        bool field = structure != kH264Frame, bottom = structure == kH264BottomField;
        picture.store = &store;
        picture.structure = H264Structure(structure);
        // Four ids are set aside for each store: index 3 uses 12 to 14.
        picture.id = uint8_t(store.index * 4 + structure);
        for (size_t plane = 0; plane < 3; plane++) {
            size_t start = plane ? layout.lumaBytes + (plane - 1) * layout.chromaBytes : 0;
            size_t stride = plane ? layout.chromaStride : layout.lumaStride;
            // The bottom field starts one line down. With a stride of 1984, both fields step by
            // 3968.
            picture.planes[plane] = samples + start + (bottom ? stride : 0);
            picture.strides[plane] = ptrdiff_t(stride << field);
        }
        picture.widthInMbs = store.widthInMbs;
        picture.heightInMbs = store.heightInMbs >> field;
        // The top field uses the first half of the frame's motion blocks, the bottom field the
        // second.
        picture.motion = store.motion + (bottom ? layout.macroblocks / 2 : 0);
    }
}

}  // namespace

H264MemoryPool::~H264MemoryPool() {
    clear();
}

void H264MemoryPool::clear() {
    for (uint8_t* block : std::exchange(blocks_, {})) codecFree(block);
}

void H264MemoryPool::put(uint8_t* block, size_t bytes) {
    if (!block) return;
    // The pool keeps blocks of one size only; a block of another size frees all the earlier ones.
    if (bytes != blockBytes_) clear();
    blockBytes_ = bytes;
    blocks_.push_back(block);
}

// Asking for another size empties the pool. On null the caller has to allocate.
uint8_t* H264MemoryPool::take(size_t bytes) {
    if (bytes != blockBytes_) clear();
    if (blocks_.empty()) return nullptr;
    uint8_t* block = blocks_.back();
    blocks_.pop_back();
    return block;
}

bool h264AllocateBuffers(H264FrameStore& store, const H264SeqParamSet& sps, H264MemoryPool& pool) {
    // The format alone is not enough: after a failed allocation the store has the new format but
    // no samples, and the next call must try again.
    if (store.samples && store.hasFormatOf(sps)) return true;
    h264FreeBuffers(store);
    store.widthInMbs = int(sps.widthInMbs);
    store.heightInMbs = int(sps.heightInMbs());
    store.chromaFormat = uint8_t(sps.chromaFormatIdc);
    store.bitDepthLuma = uint8_t(sps.bitDepthLuma);
    store.bitDepthChroma = uint8_t(sps.bitDepthChroma);

    Layout layout(store);
    uint8_t* samples = pool.take(layout.bytes());
    if (samples) {
        // Where a picture is damaged, no other stream shows through.
        memset(samples, 0, layout.sampleBytes());
    } else {
        samples = static_cast<uint8_t*>(codecAllocate(1, layout.bytes()));
    }
    if (!samples) return false;
    // A byte of 128 is mid-grey only for samples of one byte, so wide planes are left out.
    if (!layout.isChromaWide) memset(samples + layout.lumaBytes, 128, 2 * layout.chromaBytes);
    linkPictures(store, samples);
    return true;
}

H264SpareBuffers::~H264SpareBuffers() {
    for (Spare& spare : ring_) codecFree(spare.samples);
}

// The store's block goes to the back of the ring, with the sequence set that tells its format.
// With a count of 2, the first two calls leave the store without samples, and the third returns
// the block of the first. A block that no longer fits the store's format is freed, and the store
// again has none.
void H264SpareBuffers::exchange(H264FrameStore& store, size_t count) {
    ring_.push_back({store.samples, store.bufferBytes, store.sps});
    store.samples = nullptr;
    if (ring_.size() <= count) return;
    Spare oldest = std::move(ring_.front());
    ring_.pop_front();
    if (store.hasFormatOf(*oldest.sps)) return linkPictures(store, oldest.samples);
    codecFree(oldest.samples);
}

// Where sizes differ, only the last run of equal blocks survives, because put frees the others.
void H264SpareBuffers::moveTo(H264MemoryPool& pool) {
    for (const Spare& spare : std::exchange(ring_, {})) pool.put(spare.samples, spare.bytes);
}

// The motion blocks lie in the same block as the samples, so one call frees both.
void h264FreeBuffers(H264FrameStore& store) {
    codecFree(store.samples);
    store.samples = nullptr;
    store.motion = nullptr;
}

void h264FillGrey(H264FrameStore& store) {
    const H264PictureRecord& frame = store.pictures[kH264Frame];
    int chromaHeight = store.chromaFormat == 2 ? 16 : 8;
    for (int plane = 0; plane < 3; plane++) {
        size_t lines = size_t(store.heightInMbs) * size_t(plane ? chromaHeight : 16);
        // Covers whole strides, spare bytes included; the frame's view reaches the lines of both
        // fields.
        memset(frame.planes[plane], 128, size_t(frame.strides[plane]) * lines);
    }
    for (int i = 0; i < store.widthInMbs * store.heightInMbs; i++) store.motion[i].forget();
}
