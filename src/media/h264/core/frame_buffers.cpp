#include "media/h264/core/frame_buffers.h"

#include <cstring>

#include "media/video/common/host.h"

namespace {

constexpr size_t kRowAlignment = 64;

size_t alignUp(size_t value) {
    return (value + kRowAlignment - 1) / kRowAlignment * kRowAlignment;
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
        picture.macroblocks = store.macroblocks + (bottom ? macroblocks / 2 : 0);
        picture.motion = store.motion + (bottom ? macroblocks / 2 : 0);
    }
}

}  // namespace

bool h264AllocateBuffers(H264FrameStore& store, const H264SeqParamSet& sps) {
    int width = int(sps.widthInMbs), height = int(sps.heightInMbs());
    if (store.samples && store.widthInMbs == width && store.heightInMbs == height &&
        store.chromaFormat == sps.chromaFormatIdc && store.bitDepthLuma == sps.bitDepthLuma &&
        store.bitDepthChroma == sps.bitDepthChroma) {
        return true;
    }
    h264FreeBuffers(store);
    store.widthInMbs = width;
    store.heightInMbs = height;
    store.chromaFormat = uint8_t(sps.chromaFormatIdc);
    store.bitDepthLuma = uint8_t(sps.bitDepthLuma);
    store.bitDepthChroma = uint8_t(sps.bitDepthChroma);

    // Monochrome pictures carry 4:2:0 planes of 128 for those who show them.
    size_t lumaBytes = sps.bitDepthLuma > 8 ? 2 : 1;
    size_t chromaBytes = sps.bitDepthChroma > 8 && sps.chromaFormatIdc ? 2 : 1;
    size_t strides[3] = {alignUp(width * 16 * lumaBytes), alignUp(width * 8 * chromaBytes), 0};
    strides[2] = strides[1];
    size_t lumaSize = strides[0] * height * 16;
    size_t chromaSize = strides[1] * height * (sps.chromaFormatIdc == 2 ? 16 : 8);
    size_t macroblocks = size_t(width) * height;
    store.sampleBytes = lumaSize + 2 * chromaSize;
    store.samples = static_cast<uint8_t*>(codecAllocate(1, store.sampleBytes));
    store.macroblocks =
        static_cast<H264MacroblockRecord*>(codecAllocate(macroblocks, sizeof(H264MacroblockRecord)));
    store.motion = static_cast<H264MotionBlock*>(codecAllocate(macroblocks, sizeof(H264MotionBlock)));
    if (!store.samples || !store.macroblocks || !store.motion) {
        h264FreeBuffers(store);
        return false;
    }
    if (chromaBytes == 1) memset(store.samples + lumaSize, 128, 2 * chromaSize);
    uint8_t* planes[3] = {store.samples, store.samples + lumaSize, store.samples + lumaSize + chromaSize};
    linkPictures(store, planes, strides);
    return true;
}

void h264FreeBuffers(H264FrameStore& store) {
    codecFree(store.samples);
    codecFree(store.macroblocks);
    codecFree(store.motion);
    store.samples = nullptr;
    store.macroblocks = nullptr;
    store.motion = nullptr;
}

void h264ForgetMotion(H264MotionBlock& motion) {
    memset(motion.mv, 0, sizeof motion.mv);
    memset(motion.refIdx, -1, sizeof motion.refIdx);
    memset(motion.refPicture, kH264NoPicture, sizeof motion.refPicture);
}

void h264FillGrey(H264FrameStore& store) {
    const H264PictureRecord& frame = store.pictures[H264Frame];
    int chromaHeight = store.chromaFormat == 2 ? 16 : 8;
    for (int plane = 0; plane < 3; plane++) {
        size_t lines = size_t(store.heightInMbs) * size_t(plane ? chromaHeight : 16);
        memset(frame.planes[plane], 128, size_t(frame.strides[plane]) * lines);
    }
    for (int i = 0; i < store.widthInMbs * store.heightInMbs; i++) {
        store.macroblocks[i] = {};
        store.macroblocks[i].slice = kH264NotDecoded;
        h264ForgetMotion(store.motion[i]);
    }
}
