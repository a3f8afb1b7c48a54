/*
 * Feeds each picture of a fuzzed stream to two decoders, one on scalar and one on vector kernels,
 * and aborts when their pixels differ. Each decoder keeps its own reference picture across the
 * input, so an early difference can also surface in a later picture. A custom mutator sometimes
 * replaces the input with freshly encoded pictures in the same length-prefixed layout.
 */
#include <cstdlib>
#include <cstring>

#include "media/video/common/kernels.h"
#include "media/video/h263/h263.h"
#include "tests/media/video/h263/scene.h"
#include "tests/media/video/stream_file.h"

// The input is pictures, each behind its length. They are decoded with the scalar kernels and with vector
// ones, which must agree.

namespace {

constexpr int kMostPixels = 128 * 128;  // larger pictures only take longer

struct Stream {
    std::vector<uint32_t> show(const std::vector<uint8_t>& picture, const H263PictureInfo& info) {
        std::vector<uint32_t> pixels(size_t(info.width * info.height));
        const BitmapDescriptor bitmap = {RgbFormat::kArgb32, info.width, info.height, 4 * info.width,
                                         pixels.data()};
        // A change of size replaces the decoder, and its reference with it, and the picture is
        // decoded again. Other results are ignored, so what a failed decode leaves in the pixels
        // is compared too.
        if (h263DecoderDecode(*handle, picture, &bitmap) == H263Result::kOtherSize) {
            handle = h263DecoderCreate(info.width, info.height);
            h263DecoderDecode(*handle, picture, &bitmap);
        }
        return pixels;
    }

    std::unique_ptr<H263DecoderHandle> handle = h263DecoderCreate(16, 16);
};

}  // namespace

extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t room);

// Now and then starts anew from a sound stream, which chance would never find.
extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t room, unsigned seed) {
    if (seed % 200) return LLVMFuzzerMutate(data, size, room);
    const int width = 1 + int(seed / 200 % 50), height = 1 + int(seed / 10000 % 40);
    Scene scene(width, height);
    const auto encoder = h263EncoderCreate(width, height);
    h263EncoderSetParams(*encoder, {.disposableCount = width % 2, .deblocking = height % 2 == 0});
    size = 0;
    // Goes on only while a length still fits; the length itself is filled in once the encoder has
    // told it.
    for (int time = 0; time < 4 && size + sizeof(uint32_t) < room; time++) {
        const std::span<uint8_t> rest(data + size + sizeof(uint32_t), data + room);
        H263CodedFrame coded;
        if (h263EncoderEncode(*encoder, scene.at(2 * time), {false, width * 2, 0, 10}, rest, coded) !=
            H263Result::kOk)
            break;
        memcpy(data + size, &coded.size, sizeof(uint32_t));
        size += sizeof(uint32_t) + coded.size;
    }
    return size;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    Stream scalar, vector;
    for (const auto& picture : splitFrames({data, size})) {
        H263PictureInfo info;
        h263DecoderParseHeader(picture, info);
        // The 15 allows for rounding up to whole macroblocks, and the 64 bits for sides near
        // 65535, whose product overflows an int. Skipping here, ahead of both decoders, keeps them
        // in step.
        if (int64_t(info.width + 15) * (info.height + 15) > kMostPixels) continue;
        setKernelSet(KernelSet::kScalar);
        const std::vector<uint32_t> expected = scalar.show(picture, info);
        setKernelSet(size % 2 ? KernelSet::kSse2 : KernelSet::kAvx2);
        if (vector.show(picture, info) != expected) abort();
    }
    return 0;
}
