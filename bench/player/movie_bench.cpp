// How fast a large movie of small tags loads, and what it needs: 100 MB, fed in pieces as a file or a network
// stream gives them. The goal is 200 MB of the movie in a second of CPU time.
#include <time.h>
#include <zlib.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <vector>

#include "bench/measure.h"
#include "foundation/player_globals.h"
#include "memory/script_thread.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "player/movie/movie.h"

namespace {

// Makes a movie in memory, plain and compressed with zlib, and feeds each to the root movie of a
// new Player in pieces of 16384 bytes. measure takes the median CPU time of the runs and the
// growth of resident memory, and sets both against the size of the uncompressed movie. The loading
// has to happen on the thread that calls measure, since cpuSeconds counts that thread alone.
constexpr uint32_t kSize = 100'000'000;

class Writer {
  public:
    std::vector<uint8_t> bytes;

    void tag(int code, std::initializer_list<uint8_t> body) {
        // The length takes the low six bits, so a body must stay below 64 bytes. Code 26 with 8
        // bytes gives 0x0688, written as 88 06.
        auto header = static_cast<uint16_t>(code << 6 | body.size());
        bytes.push_back(static_cast<uint8_t>(header));
        bytes.push_back(static_cast<uint8_t>(header >> 8));
        bytes.insert(bytes.end(), body);
    }
};

// Shapes as long as there are ids for them, then frames of placements, removals and actions: 10 bytes a tag.
std::vector<uint8_t> makeMovie() {
    Writer w;
    w.bytes.reserve(kSize + 100);
    w.bytes = {'V', 'M', 'Z', 6, 0, 0, 0, 0, 0x08, 0x00, 0, 12, 0xFF, 0xFF};
    for (uint32_t id = 1; id < 65500; ++id) {
        auto low = static_cast<uint8_t>(id), high = static_cast<uint8_t>(id >> 8);
        w.tag(2, {low, high, 0x10, 0x88, 1, 0, 255, 0, 0, 0, 0x10, 0x15, 0x4C, 0x00});
    }
    const size_t perFrame = (kSize - w.bytes.size()) / 65535;
    for (int frame = 0; frame < 65535; ++frame) {
        // The 12 is about half of the 23 bytes that one round adds. With 1509 bytes a frame, 66
        // rounds make 1518 bytes, and the closing tag 2 more; the movie thus ends a little above
        // kSize, and main passes on its real size.
        const size_t end = w.bytes.size() + perFrame - 12;
        for (uint8_t i = 0; w.bytes.size() < end; ++i) {
            w.tag(26, {0x06, i, 0, 1, 0, 0x0A, 0x88, 0x40});
            w.tag(12, {0x96, 2, 0, 8, i, 0x17, 0});
            w.tag(28, {i, 0});
        }
        w.tag(1, {});
    }
    w.tag(0, {});
    // The length is known only now; its four bytes go in with the lowest first.
    for (int i = 0; i < 4; ++i) w.bytes[4 + i] = static_cast<uint8_t>(w.bytes.size() >> 8 * i);
    // A member is not moved by itself on return; without this the whole movie would be copied.
    return std::move(w.bytes);
}

std::vector<uint8_t> compressed(const std::vector<uint8_t>& movie) {
    // The first 8 bytes stay plain, with the length of the uncompressed movie among them.
    std::vector<uint8_t> out(movie.begin(), movie.begin() + 8);
    out[0] = 'C';
    uLongf length = compressBound(movie.size());
    out.resize(8 + length);
    // length holds the room on entry and the bytes written on return.
    compress2(out.data() + 8, &length, movie.data() + 8, movie.size() - 8, 6);
    out.resize(8 + length);
    return out;
}

double cpuSeconds() {
    timespec now;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
    return now.tv_sec + now.tv_nsec / 1e9;
}

long residentKilobytes() {
    long pages = 0, resident = 0;
    if (FILE* file = std::fopen("/proc/self/statm", "r")) {
        if (std::fscanf(file, "%ld %ld", &pages, &resident) != 2) resident = 0;
        std::fclose(file);
    }
    // resident counts pages, taken here as 4 KB each.
    return resident * 4;
}

void measure(const char* name, const std::vector<uint8_t>& file, uint32_t movieSize) {
    constexpr int kRuns = 7;
    constexpr uint32_t kPiece = 16384;
    std::vector<double> seconds;
    double memory = 0;
    for (int run = 0; run < kRuns; ++run) {
        PlayerGlobals globals;
        auto player = std::make_unique<Player>(&globals);
        Movie& movie = *player->rootMovie;
        // Taken once the player exists, so that its own memory is left out.
        const long before = residentKilobytes();
        const double start = cpuSeconds();
        movie.setTotalBytes(static_cast<int32_t>(file.size()));
        for (size_t at = 0; at < file.size(); at += kPiece) {
            movie.pushData(file.data() + at,
                           static_cast<uint32_t>(std::min<size_t>(kPiece, file.size() - at)));
        }
        movie.endData();
        seconds.push_back(cpuSeconds() - start);
        memory = (residentKilobytes() - before) * 1024.0 / movieSize;
        if (movie.framesLoaded() != 65535 || player->playback.badContent) std::puts("the movie was not read");
    }
    std::sort(seconds.begin(), seconds.end());
    constexpr double kGoal = 200e6;
    printRatio(name + std::string(", ms, a reader of 200 MB/s"), seconds[kRuns / 2] * 1000,
               movieSize / kGoal * 1000, 1);
    printRatio(name + std::string(", memory in MB, the movie's size"), memory * movieSize / 1e6,
               movieSize / 1e6, 2);
}

}  // namespace

int main() {
    runOnScriptThread([] {
        const std::vector<uint8_t> movie = makeMovie();
        measure("plain", movie, static_cast<uint32_t>(movie.size()));
        measure("compressed", compressed(movie), static_cast<uint32_t>(movie.size()));
    });
}
