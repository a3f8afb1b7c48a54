#include <sys/resource.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <vector>

#include "media/h264/h264.h"
#include "media/video/common/host.h"

// h264_bench STREAM [threads] [rounds]: decodes a stream and prints pictures per second, and the user, system
// and elapsed time that h264_bench.py reads.

static double secondsBetween(timeval from, timeval to) {
    return double(to.tv_sec - from.tv_sec) + double(to.tv_usec - from.tv_usec) / 1e6;
}

int main(int count, char** words) {
    if (count < 2) return 1;
    int threads = count > 2 ? atoi(words[2]) : 1, rounds = count > 3 ? atoi(words[3]) : 1;
    std::ifstream file(words[1], std::ios::binary);
    std::vector<uint8_t> stream{std::istreambuf_iterator<char>(file), {}};

    H264DecoderInterface* decoder = createH264Decoder();
    auto control = [&](uint32_t code, int32_t argument) {
        return decoder->control(decoder, argument, code, nullptr, 0);
    };
    control(H264Open, 0);
    control(H264SetThreadCount, threads);
    control(H264Configure, 0);
    unsigned pictures = 0;
    auto collect = [&] {
        if (!(control(H264TakeStatus, 0) & H264StatusDecoded)) return;
        H264PlaneSet planes;  // taken in place, as the player does
        decoder->control(decoder, 0, H264DirectPlanes, &planes, sizeof planes);
        pictures++;
    };
    rusage before, after;
    getrusage(RUSAGE_SELF, &before);
    int64_t start = codecMicroseconds();
    for (int round = 0; round < rounds; round++) {
        for (size_t position = 0; position < stream.size(); collect()) {
            position +=
                size_t(decoder->decode(decoder, stream.data() + position, int32_t(stream.size() - position)));
        }
    }
    while (decoder->decode(decoder, nullptr, 0)) collect();
    double seconds = double(codecMicroseconds() - start) / 1e6;
    getrusage(RUSAGE_SELF, &after);
    printf("%u pictures, %.1f a second, utime=%.3fs stime=%.3fs rtime=%.3fs\n", pictures, pictures / seconds,
           secondsBetween(before.ru_utime, after.ru_utime), secondsBetween(before.ru_stime, after.ru_stime),
           seconds);
    releaseH264Decoder(decoder);
}
