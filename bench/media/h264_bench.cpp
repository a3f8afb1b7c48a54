/*
 * Reads a whole H.264 stream into memory and decodes it the given number of times in a row with
 * one decoder, counting each picture the decoder reports. Elapsed time and the process's own
 * resource use are read just before the first decode and after the last drain, so loading the file
 * and setting up the decoder stay out of the figures.
 */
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
    // The microsecond part may be negative: from 1.9 s to 2.1 s gives 1 - 0.8 = 0.2.
    return double(to.tv_sec - from.tv_sec) + double(to.tv_usec - from.tv_usec) / 1e6;
}

int main(int count, char** words) {
    if (count < 2) return 1;
    int threads = count > 2 ? atoi(words[2]) : 1, rounds = count > 3 ? atoi(words[3]) : 1;
    std::ifstream file(words[1], std::ios::binary);
    std::vector<uint8_t> stream{std::istreambuf_iterator<char>(file), {}};

    H264Decoder decoder;
    decoder.open();
    decoder.setThreadCount(unsigned(threads));
    decoder.configure();
    unsigned pictures = 0;
    auto collect = [&] {
        if (!(decoder.takeStatus() & H264Decoder::kDecoded)) return;
        H264PlaneSet planes;  // taken in place, as the player does
        decoder.planesToShow(&planes);
        pictures++;
    };
    rusage before, after;
    getrusage(RUSAGE_SELF, &before);
    int64_t start = codecMicroseconds();
    for (int round = 0; round < rounds; round++) {
        // decode returns how many bytes it took, so the loop ends only if each call takes at least
        // one.
        for (std::span<const uint8_t> rest = stream; !rest.empty(); collect())
            rest = rest.subspan(decoder.decode(rest));
    }
    while (decoder.drain()) collect();
    double seconds = double(codecMicroseconds() - start) / 1e6;
    getrusage(RUSAGE_SELF, &after);
    printf("%u pictures, %.1f a second, utime=%.3fs stime=%.3fs rtime=%.3fs\n", pictures, pictures / seconds,
           secondsBetween(before.ru_utime, after.ru_utime), secondsBetween(before.ru_stime, after.ru_stime),
           seconds);
}
