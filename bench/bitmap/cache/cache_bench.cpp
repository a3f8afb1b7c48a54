// Milliseconds for a frame of 800 by 600 pixels in which 300 clips with a glow move, turn or fade, beside the
// same clips without one: their pictures are kept.
#include <chrono>
#include <string>

#include "bench/measure.h"
#include "bitmap/cache/cached_picture.h"
#include "display/display_object.h"
#include "foundation/player_globals.h"
#include "memory/script_thread.h"
#include "odc/odc.h"
#include "player/core/player.h"
#include "player/movie/movie_thread.h"

namespace {

class MemoryPlayer : public Player {
  public:
    using Player::Player;
    Rect windowRect() const override { return {0, 800, 0, 600}; }
    RasterTarget* choosePresentationSurface(int32_t width, int32_t height) override {
        auto* surface = new SoftwareSurface(width, height, kPixels32);
        surface->allocate();
        return surface;
    }
};

double milliseconds(const std::string& change, const std::string& options) {
    constexpr int kClips = 300, kFrames = 40;
    std::string text =
        "#movie 8 800x600\n#shape ball\nfill 2060C0\nE 0 0 30 20\n#end\n#clip Ball\n#place ball - 1\n#end\n";
    for (int depth = 1; depth <= kClips; ++depth) {
        text += "#place Ball - " + std::to_string(depth) + " " + std::to_string(40 + depth * 131 % 720) +
                " " + std::to_string(40 + depth * 71 % 520) + options + "\n";
    }
    text += "#frame\n";
    for (int depth = 1; depth <= kClips; ++depth)
        text += "#move " + std::to_string(depth) + " " + change + " over=" + std::to_string(kFrames) + "\n";
    text += "#frame +" + std::to_string(kFrames) + "\n";
    const odc::Bytes movie = odc::buildMovie(text).bytes;

    PlayerGlobals globals;
    MemoryPlayer player(&globals);
    player.rootMovie->pushData(movie.data(), uint32_t(movie.size()));
    player.rootMovie->loadComplete(true);
    player.recalcLayout();
    player.updateWindow();
    const auto start = std::chrono::steady_clock::now();
    for (int frame = 1; frame <= kFrames; ++frame) {
        player.rootMovie->gotoFrame(frame);
        player.updateWindow();
    }
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    return time.count() / kFrames;
}

void measure(const char* name, const std::string& change) {
    printRatio(name, milliseconds(change, " filter=glow:FF8000FF,8,8,2,34"), milliseconds(change, ""));
}

}  // namespace

int main() {
    runOnScriptThread([] {
        measure("moving with a glow, without", "x=400");
        measure("fading with a glow, without", "alpha=0.2");
        measure("turning with a glow, without", "rotate=170");
    });
}
