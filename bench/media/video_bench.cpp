/*
 * Runs each case with the AVX2 kernels and with the scalar ones and prints the two times side by
 * side. VP6 frames are read from a file, H.263 pictures are encoded from a generated scene and the
 * result is then decoded, and the conversion works on computed planes. All of them pass through
 * measure, which chooses the kernel set before each round.
 */
#include <algorithm>
#include <cmath>
#include <ctime>
#include <functional>

#include "bench/measure.h"
#include "media/video/common/kernels.h"
#include "media/video/h263/h263.h"
#include "media/video/vp6/vp6.h"
#include "tests/media/video/h263/scene.h"
#include "tests/media/video/stream_file.h"

// Milliseconds of processor time for a picture of VP6, of H.263 and for its conversion to RGB: with the
// vector kernels (AVX2) and with the scalar ones, which are the formulas.

namespace {

using Bytes = std::vector<uint8_t>;

// The two sets take turns, nine rounds each, so a slow spell of the machine is likely to fall on
// both. The last round is a scalar one, so that set stays chosen when measure returns.
void measure(const char* name, size_t pictures, const std::function<void()>& work) {
    constexpr int kRounds = 9;
    constexpr KernelSet kSets[] = {KernelSet::kAvx2, KernelSet::kScalar};
    double least[] = {INFINITY, INFINITY};
    for (int round = 0; round < 2 * kRounds; round++) {
        setKernelSet(kSets[round % 2]);
        const clock_t start = clock();
        work();
        least[round % 2] =
            std::min(least[round % 2], double(clock() - start) * 1000 / CLOCKS_PER_SEC / double(pictures));
    }
    printRatio(name, least[0], least[1]);
}

void measureVp6() {
    const Frames frames = readFrames(VIDEO_TESTS "/vp6/streams/speed.vp6");
    for (int level = 0; level <= 4; level++) {
        const auto handle = vp6DecoderCreate();
        // The printed level is one less than the value set here: the line for level 0 sets 1.
        vp6DecoderSetPostProcessing(*handle, level + 1);
        measure(("VP6 640 x 360, post-processing " + std::to_string(level)).c_str(), frames.size(), [&] {
            for (const Bytes& frame : frames) {
                vp6DecoderDecode(*handle, frame);
                vp6DecoderGetFrame(*handle, nullptr, 640, 360);
            }
        });
    }
}

void measureH263() {
    constexpr int kWidth = 640, kHeight = 480, kPictures = 20, kBudget = 8000;
    Scene scene(kWidth, kHeight);
    SourcePicture source;
    Frames sources, stream(kPictures);
    for (int time = 0; time < kPictures; time++) {
        source = scene.at(2 * time);
        // The pixels are copied out for each time. source itself keeps the stride and other fields
        // of the last picture, and the encoding loop only points its pixels at one of the copies.
        sources.emplace_back(source.pixels, source.pixels + source.stride * kHeight);
    }
    Bytes output(kWidth * kHeight * 4);
    // The order matters: the encoder with search runs last, so its pictures are the ones left in
    // stream for the decoder below.
    for (const bool fast : {true, false}) {
        measure(fast ? "H.263 640 x 480 encoded without search" : "H.263 640 x 480 encoded with search",
                kPictures, [&] {
                    const auto encoder = h263EncoderCreate(kWidth, kHeight);
                    h263EncoderSetParams(*encoder, {.fastMode = fast});
                    for (int time = 0; time < kPictures; time++) {
                        H263CodedFrame coded;
                        source.pixels = sources[time].data();
                        h263EncoderEncode(*encoder, source, {false, kBudget, 0, 25}, output, coded);
                        stream[time].assign(output.data(), output.data() + coded.size);
                    }
                });
    }
    // The rate in the name follows from the budget: 8000 bytes * 8 bits * 25 pictures = 1.6
    // Mbit/s.
    const auto decoder = h263DecoderCreate(kWidth, kHeight);
    for (const bool filters : {false, true}) {
        h263DecoderSetOption(*decoder,
                             {.postFilter = filters ? H263PostFilter::kAlways : H263PostFilter::kNever});
        measure(filters ? "H.263 640 x 480 decoded and deblocked" : "H.263 640 x 480 decoded, 1.6 Mbit/s",
                kPictures, [&] {
                    for (const Bytes& picture : stream) h263DecoderDecode(*decoder, picture, nullptr);
                });
    }
}

void measureConversion() {
    constexpr int kWidth = 1920, kHeight = 1080, kPictures = 5;
    // Luma comes first, then alpha of the same size, then from 2 * kWidth * kHeight two chroma
    // planes of a quarter each. That uses 2.5 of the 3 parts.
    Bytes samples(kWidth * kHeight * 3);
    // The product binds before the shift, so byte 100 is 10000 / 512 = 19; the cast keeps the low
    // 8 bits.
    for (size_t i = 0; i < samples.size(); i++) samples[i] = uint8_t(i * i >> 9);
    std::vector<uint32_t> pixels(kWidth * kHeight);
    CodecHandle handle;
    handle.width = handle.lumaStride = handle.alphaStride = kWidth;
    handle.height = kHeight;
    handle.chromaStride = kWidth / 2;
    const uint8_t* const chroma = &samples[2 * kWidth * kHeight];
    const BitmapDescriptor bitmap = {RgbFormat::kArgb32, kWidth, kHeight, 4 * kWidth, pixels.data()};
    for (const bool alpha : {false, true}) {
        handle.planes = {samples.data(), chroma, chroma + kWidth * kHeight / 4,
                         alpha ? &samples[kWidth * kHeight] : nullptr};
        measure(alpha ? "1920 x 1080 to RGB with alpha" : "1920 x 1080 to RGB", kPictures, [&] {
            for (int i = 0; i < kPictures; i++) yuvConvertFrame(handle, &bitmap);
        });
    }
}

}  // namespace

int main() {
    measureVp6();
    measureH263();
    measureConversion();
}
