#include "media/video/common/kernels.h"
#include "media/video/vp6/header.h"
#include "media/video/vp6/vp6.h"
#include "tests/media/video/stream_file.h"

// The input is a stream as in ../vp6/streams. Its length chooses the kernels and the post-processing, and
// whether every other frame goes to a decoder of alpha.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    constexpr int kMostMacroblocks = 200;  // larger frames only take longer
    setKernelSet(KernelSet(size % 3));
    const std::unique_ptr<Vp6DecoderHandle> handles[] = {vp6DecoderCreate(), vp6DecoderCreate()};
    size_t turn = 0;
    for (const auto& frame : splitFrames({data, size})) {
        vp6::FrameHeader header;
        if (header.read(frame) && header.columns * header.rows > kMostMacroblocks) continue;
        const bool isAlpha = size % 7 == 0 && turn++ % 2;
        Vp6DecoderHandle& handle = *handles[isAlpha];
        vp6DecoderSetPostProcessing(handle, int32_t(1 + size % 5));

        int32_t width = 16, height = 16;
        if (vp6DecoderParseHeader(handle, frame, width, height) != Vp6Result::kOk || frame.size() % 32) {
            vp6DecoderDecode(handle, frame);
        }
        std::vector<uint32_t> pixels(size_t(width * height));
        const BitmapDescriptor bitmap = {RgbFormat::kArgb32, width, height, 4 * width, pixels.data()};
        vp6DecoderGetFrame(handle, isAlpha ? nullptr : &bitmap, width - int32_t(size % 2), height);
        if (isAlpha) vp6DecoderAttachAlpha(*handles[0], handle);
        yuvConvertFrame(*handles[0], &bitmap);
    }
    return 0;
}
