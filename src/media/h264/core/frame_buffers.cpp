#include "media/h264/core/frame_buffers.h"

#include <cstring>

#include "media/h264/kernels/tables.h"
#include "media/video/common/host.h"

namespace {

// An odd number of cache lines, so that the rows of a block do not push each other out of the cache.
size_t strideFor(size_t bytes) {
    constexpr size_t kCacheLine = 64;
    return ((bytes + kH264RowSpare + kCacheLine - 1) / kCacheLine | 1) * kCacheLine;
}

// The three pictures look at the frame's planes: fields at every second line.
void linkPictures(H264FrameStore& store, uint8_t* const planes[3], const size_t strides[3]) {
    int macroblocks = store.widthInMbs * store.heightInMbs;
    for (int structure = 0; structure < 3; structure++) {
        H264PictureRecord& picture = store.pictures[structure];
        bool field = structure != H264Frame, bottom = structure == H264BottomField;
        picture.store = &store;
        picture.structure = H264Structure(structure);
        picture.id = uint8_t(store.index * 4 + structure);
        for (int plane = 0; plane < 3; plane++) {
            picture.planes[plane] = planes[plane] + (bottom ? strides[plane] : 0);
            picture.strides[plane] = ptrdiff_t(strides[plane] << field);
        }
        picture.widthInMbs = store.widthInMbs;
        picture.heightInMbs = store.heightInMbs >> field;
        picture.motion = store.motion + (bottom ? macroblocks / 2 : 0);
    }
}

}  // namespace

bool h264AllocateBuffers(H264FrameStore& store, const H264SeqParamSet& sps) {
    int width = int(sps.widthInMbs), height = int(sps.heightInMbs());
    if (store.samples && store.hasFormatOf(sps)) return true;
    h264FreeBuffers(store);
    store.widthInMbs = width;
    store.heightInMbs = height;
    store.chromaFormat = uint8_t(sps.chromaFormatIdc);
    store.bitDepthLuma = uint8_t(sps.bitDepthLuma);
    store.bitDepthChroma = uint8_t(sps.bitDepthChroma);

    // Monochrome pictures carry 4:2:0 planes of 128 for those who show them.
    size_t lumaBytes = sps.bitDepthLuma > 8 ? 2 : 1;
    size_t chromaBytes = sps.bitDepthChroma > 8 && sps.chromaFormatIdc ? 2 : 1;
    size_t strides[3] = {strideFor(width * 16 * lumaBytes), strideFor(width * 8 * chromaBytes), 0};
    strides[2] = strides[1];
    size_t lumaSize = strides[0] * height * 16;
    size_t chromaSize = strides[1] * height * (sps.chromaFormatIdc == 2 ? 16 : 8);
    store.sampleBytes = lumaSize + 2 * chromaSize;
    size_t motionBytes = size_t(width) * height * sizeof(H264MotionBlock);
    store.samples = static_cast<uint8_t*>(codecAllocate(1, store.sampleBytes + motionBytes));
    if (!store.samples) return false;
    store.motion = reinterpret_cast<H264MotionBlock*>(store.samples + store.sampleBytes);
    if (chromaBytes == 1) memset(store.samples + lumaSize, 128, 2 * chromaSize);
    uint8_t* planes[3] = {store.samples, store.samples + lumaSize, store.samples + lumaSize + chromaSize};
    linkPictures(store, planes, strides);
    return true;
}

void h264FreeBuffers(H264FrameStore& store) {
    codecFree(store.samples);
    store.samples = nullptr;
    store.motion = nullptr;
}

void h264FillGrey(H264FrameStore& store) {
    const H264PictureRecord& frame = store.pictures[H264Frame];
    int chromaHeight = store.chromaFormat == 2 ? 16 : 8;
    for (int plane = 0; plane < 3; plane++) {
        size_t lines = size_t(store.heightInMbs) * size_t(plane ? chromaHeight : 16);
        memset(frame.planes[plane], 128, size_t(frame.strides[plane]) * lines);
    }
    for (int i = 0; i < store.widthInMbs * store.heightInMbs; i++) store.motion[i].forget();
}
