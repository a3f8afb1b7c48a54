#include <cstddef>
#include <vector>

#include "media/h264/h264.h"

// Decodes any bytes as a stream; the last one chooses between one thread and two.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (!size) return 0;
    H264DecoderInterface* decoder = createH264Decoder();
    auto control = [&](uint32_t code, int32_t argument, void* pointer = nullptr, uint32_t bytes = 0) {
        return decoder->control(decoder, argument, code, pointer, bytes);
    };
    control(H264Open, 0);
    control(H264SetThreadCount, 2);
    control(H264SetThreadingMode, data[size - 1] & 1 ? 2 : 0);
    auto show = [&] {
        std::vector<uint8_t> samples(3 * 256 * 256);
        H264PlaneSet planes{};
        planes.widthLimit = planes.heightLimit = 256;
        for (int i = 0; i < 3; i++) {
            planes.planes[i] = samples.data() + i * 256 * 256;
            planes.strides[i] = 256;
        }
        control(H264CopyPicture, 0, &planes);
        void* pointer;
        for (uint32_t code : {H264FullFormat, H264FullPictureInfo, H264GetPayloads})
            control(code, 0, &pointer);
        control(H264TakeStatus, 0);
    };
    for (size_t position = 0; position < size; show()) {
        position += size_t(decoder->decode(decoder, data + position, int32_t(size - position)));
    }
    while (decoder->decode(decoder, nullptr, 0)) show();
    releaseH264Decoder(decoder);
    return 0;
}
