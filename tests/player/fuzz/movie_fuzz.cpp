// Any bytes as a movie: they are loaded in pieces, played for some frames and looked through. The last byte
// chooses the pieces' size.
#include <algorithm>
#include <cstdint>
#include <vector>

#include "display/display_list.h"
#include "display/display_object.h"
#include "display/page_view.h"
#include "foundation/player_globals.h"
#include "memory/script_thread.h"
#include "platform/headless/headless.h"
#include "platform/shell/file_system.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "player/movie/movie.h"
#include "player/movie/shape_reader.h"
#include "tests/support/movie_mutation.h"

namespace {

void lookThrough(Movie& movie) {
    for (int id = 0; id < 256; ++id) {
        Character* c = movie.dictionary.find(static_cast<uint16_t>(id));
        if (!c) continue;
        if (c->kind == kShapeKind || c->kind == kMorphShapeKind) {
            ShapeReader reader(*c, 12345);
            while (reader.next()) {
            }
        }
        if (auto* bitmap = c->as<BitmapCharacter>()) bitmap->surface();
    }
    movie.findFrameLabel("x", 0, false);
    movie.currentFrameLabel(1);
    movie.findExport("x");
}

void playMovie(const uint8_t* data, size_t size) {
    constexpr int kPatience = 20;     // ms that a script may take, whatever the movie asks for
    static PlatformFileSystem files;  // scripts may open some
    static PlayerGlobals globals;
    static const bool isReady = (globals.init(files), true);
    if (!isReady) return;
    Player player(&globals);
    Movie& movie = *player.rootMovie;
    const size_t piece = size ? 1 + data[size - 1] * 7 : 1;
    movie.setTotalBytes(static_cast<int32_t>(size));
    for (size_t at = 0; at < size; at += piece) {
        const size_t count = std::min(piece, size - at);
        const std::vector<uint8_t> copy(data + at, data + at + count);  // ends where the piece ends
        player.scriptRun.scriptTimeout = kPatience;
        movie.pushData(copy.data(), static_cast<uint32_t>(count));
        movie.step();
        player.playback.badContent =
            false;  // damage ends a movie in the player's next step; here it goes on, to see more
    }
    movie.loadComplete(true);
    for (int i = 0; i < 5; ++i) {
        player.playback.badContent = false;
        SafeList<Timeline>::Iterator all(player.displayList.timelines);
        while (Timeline* timeline = all.next()) timeline->step();
    }
    player.playback.badContent = false;
    movie.seekFrame(0);
    PageView page(movie);
    page.show(3);
    lookThrough(movie);
}

}  // namespace

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t maxSize, unsigned seed) {
    return mutateMovie(data, size, maxSize, seed, [](int) { return true; });
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    host::useRealClock(true);
    runOnScriptThread([=] { playMovie(data, size); });
    return 0;
}
