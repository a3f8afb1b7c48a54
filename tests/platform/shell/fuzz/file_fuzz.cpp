// Files as people open them: the program shows each in a window and plays some frames, while the mouse moves
// and clicks.
#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <fstream>

#include "memory/region.h"
#include "memory/script_thread.h"
#include "platform/headless/headless.h"
#include "platform/host/clock.h"
#include "platform/shell/application.h"
#include "platform/shell/standalone_player.h"
#include "player/core/script_run.h"
#include "player/movie/movie.h"
#include "tests/support/movie_mutation.h"

namespace {

// A movie without anything, whose window the others play in.
constexpr uint8_t kEmptyMovie[] = {'V', 'M',  'Z',  8, 23, 0, 0, 0,    0x60, 0, 0x3E, 0x80,
                                   0,   0x3E, 0x80, 0, 50, 1, 0, 0x40, 0,    0, 0};
std::string emptyMoviePath;

// The clock goes on by itself while a frame is drawn, and then the next one is due at once.
void playFor(int ms) {
    const uint64_t end = host::microseconds() + uint64_t(ms) * 1000;
    while (host::microseconds() < end) host::step(1);
}

void playFile(const uint8_t* data, size_t size) {
    using Kind = host::MouseInput::Kind;
    constexpr int kPatience = 100;  // ms that a script may take
    Application application;
    application.globals.config.scriptStuckTimeout = kPatience;
    StandalonePlayer* const player = application.open(emptyMoviePath.c_str());
    Movie* const movie = player->openLevel(0);
    player->scriptRun.scriptTimeout = kPatience;
    player->url.set(("file://" + emptyMoviePath).c_str());
    movie->url = movie->initialUrl = player->url;
    movie->setTotalBytes(int32_t(size));
    movie->pushData(data, uint32_t(size));
    movie->loadComplete(true);
    for (const Kind kind : {Kind::kMove, Kind::kDown, Kind::kUp, Kind::kMove}) {
        if (!host::window(0)) return;                 // a script may have closed it
        player->scriptRun.scriptTimeout = kPatience;  // the movie may have asked for more
        host::sendMouse(host::window(0), {.kind = kind, .x = 50, .y = 40, .button = 1});
        playFor(std::clamp(int(player->rootMovie->framePeriod), 1, 100));
    }
}

// The desktop notes down what the user would hear and see, until somebody asks: a second of sound is 170 KB.
void forgetOutput() {
    host::heard();
    host::shown();
    host::printed();
    host::browsed();
}

}  // namespace

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t maxSize, unsigned seed) {
    return mutateMovie(data, size, maxSize, seed, [](int) { return true; });
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    playFile(data, size);
    forgetOutput();
    return 0;
}

// The whole fuzzer runs on the script thread: starting that takes longer than many inputs do.
extern "C" int __real_main(int argc, char** argv);
extern "C" int __wrap_main(int argc, char** argv) {
    emptyMoviePath = std::filesystem::temp_directory_path() / ("file_fuzz" + std::to_string(getpid()));
    std::ofstream(emptyMoviePath, std::ios::binary)
        .write(reinterpret_cast<const char*>(kEmptyMovie), sizeof kEmptyMovie);
    host::useRealClock(true);
    constexpr uint32_t kScriptMemory = 256 << 20;  // or one endless script looks like a leak
    region::limitCollectedPages(kScriptMemory / region::kPageSize);
    int status = 0;
    runOnScriptThread([&] { status = __real_main(argc, argv); });
    std::filesystem::remove(emptyMoviePath);
    return status;
}
