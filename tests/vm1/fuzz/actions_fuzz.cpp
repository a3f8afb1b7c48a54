// Movies with scripts, played for some frames. Most mutations change the code of one script and leave the
// movie around it whole.
#include <sanitizer/asan_interface.h>

#include <cstdint>

#include "bitmap/cache/cached_picture.h"
#include "foundation/player_globals.h"
#include "media/sound/mixer/media_state.h"
#include "memory/script_thread.h"
#include "platform/headless/headless.h"
#include "platform/shell/file_system.h"
#include "player/core/lifetime.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "player/movie/movie.h"
#include "tests/support/movie_mutation.h"
#include "vm1/ork1_machine.h"

namespace {

// Code may jump anywhere in its movie, but not a byte out of it. A movie lies in a region of its own, so the
// sanitizer does not know where it ends.
class MovieBounds {
  public:
    explicit MovieBounds(const MovieBytes& bytes)
        : region_(bytes.holdCode()), start_(bytes.data()), end_(start_ + bytes.size()) {
        ASAN_POISON_MEMORY_REGION(start_ - kBefore, kBefore);
        ASAN_POISON_MEMORY_REGION(end_, restOfPage());
    }
    ~MovieBounds() {
        ASAN_UNPOISON_MEMORY_REGION(start_ - kBefore, kBefore);
        ASAN_UNPOISON_MEMORY_REGION(end_, restOfPage());
    }

  private:
    static constexpr size_t kBefore = 8, kPage = 4096;
    size_t restOfPage() const { return kPage - reinterpret_cast<uintptr_t>(end_) % kPage; }

    const std::shared_ptr<const void> region_;
    const uint8_t *const start_, *const end_;
};

void playMovie(const uint8_t* data, uint32_t size) {
    static PlatformFileSystem files;  // for stored objects
    static PlayerGlobals globals;
    static const bool isReady = (globals.init(files), true);
    if (!isReady) return;
    Player player(&globals);
    Movie* movie = player.openLevel(0);
    player.scriptRun.scriptTimeout =
        -1;  // the first look at the clock ends the scripts, which is after 8192 actions
    player.ork1->actionTicks = 0xE000;
    movie->setTotalBytes(int32_t(size));
    movie->pushData(data, size);
    movie->loadComplete(true);
    if (!movie->bytes) return;  // no movie
    const MovieBounds bounds(*movie->bytes);
    for (int step = 0; step < 4; ++step) {
        player.ork1->actionTicks = 0xE000;
        player.lifetime.frameDue = 0;
        player.mouseMove(50, 40);
        step % 2 ? player.mouseUp(50, 40) : player.mouseDown(50, 40);
        player.playFrame();
    }
}

}  // namespace

// Code of clip events is left to the mutations of whole files.
extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t maxSize, unsigned seed) {
    return mutateMovie(data, size, maxSize, seed, [](int tag) { return tag == kTagDoAction; });
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    host::useRealClock(true);
    if (size) runOnScriptThread([=] { playMovie(data, uint32_t(size)); });
    return 0;
}
