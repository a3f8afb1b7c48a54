/*
 * Times two pieces of media code by clock(). The screen video decoder runs on one generated frame,
 * and zlib then inflates the same blocks alone, so the ratio shows what the decoder adds. After
 * that each file named on the command line is loaded and opened as a container.
 */
#include <algorithm>
#include <cstdio>
#include <ctime>
#include <random>

#include "bench/measure.h"
#include "media/pipeline/container/container.h"
#include "media/video/screen/screen_video_codec.h"
#include "tests/media/pipeline/media_files.h"

// Prints milliseconds of processor time, the least of five runs: for screen video beside zlib alone, and for
// opening each MP4 file that is named. Time `ffprobe -show_entries format=duration` on the same files.

namespace {

template <class Body>
double measure(Body body) {
    double least = 1e9;
    for (int run = 0; run < 5; ++run) {
        const clock_t start = clock();
        body();
        least = std::min(least, double(clock() - start) * 1000 / CLOCKS_PER_SEC);
    }
    return least;
}

void screenVideo() {
    constexpr size_t kHeaderSize = 5;
    std::minstd_rand random(1);
    // In 10 of every 16 rows about a quarter of the pixels are dark, like lines of text on a page.
    auto likeText = [&](int, int y) { return y % 16 < 10 && random() % 4 == 0 ? 0x202020u : 0xF0F0E8u; };
    const std::string frame = screenFrame(1280, 720, likeText, 64);
    ScreenVideoCodec codec;
    const double ours = measure([&] { codec.decode(asBytes(frame)); });
    const double zlib = measure([&] {
        uint8_t block[64 * 64 * 3];
        // After the 5 header bytes each block is a 16-bit length and that many bytes of zlib data.
        for (BigEndianReader in(asBytes(frame).subspan(kHeaderSize)); in.remaining();) {
            const std::span<const uint8_t> data = in.readBytes(in.readU16());
            // uncompress overwrites length with the size it made, so the room is set anew for each
            // block.
            uLongf length = sizeof block;
            uncompress(block, &length, data.data(), data.size());
        }
    });
    printRatio("screen video, 1280 x 720, all blocks new; zlib", ours, zlib, 1.3);
}

void openMp4(const char* path) {
    std::ifstream file(path, std::ios::binary);
    MediaMemorySource source;
    source.append(asBytes(std::string(std::istreambuf_iterator<char>(file), {})));
    source.finish();
    Container::Opening opening;
    // The source is complete before the clock starts, so reading the file is not timed.
    const double time = measure([&] { Container::open(source, {}, opening); });
    if (opening == Container::Opening::kOpen) std::printf("%s, parsed and listed: %.1f ms\n", path, time);
}

}  // namespace

int main(int argc, char** argv) {
    screenVideo();
    for (int i = 1; i < argc; ++i) openMp4(argv[i]);
}
