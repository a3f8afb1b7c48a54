// Milliseconds of the processor's time for a frame of 800 by 600 pixels, put together by software and by a
// graphics card, for which Mesa's renderer on the same processor stands in.
#include <cstdio>
#include <ctime>
#include <string>

#include "bench/measure.h"
#include "display/display_list.h"
#include "foundation/player_globals.h"
#include "memory/script_thread.h"
#include "odc/odc.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "shader/present/gpu_surface.h"

namespace {

constexpr int kWidth = 800, kHeight = 600, kFrames = 40;

class BenchPlayer : public Player {
  public:
    BenchPlayer(PlayerGlobals* globals, std::shared_ptr<GlContext> card)
        : Player(globals), card_(std::move(card)) {}
    Rect windowRect() const override { return {0, kWidth, 0, kHeight}; }
    // A software surface is made in either case and deleted again when there is a card. The card's
    // surface is also kept in onCard_, so that showFrame can read from it, and whichever surface
    // is chosen is allocated before it is returned.
    RasterTarget* choosePresentationSurface(int32_t width, int32_t height) override {
        RasterTarget* surface = new SoftwareSurface(width, height, kPixels32);
        if (card_) {
            delete surface;
            surface = onCard_ =
                new GpuBlendWindowSurface(width, height, *this, {card_, [] { return WindowPlace(); }});
        }
        surface->allocate();
        return surface;
    }
    void showFrame(int frame) {
        rootMovie->gotoFrame(frame);
        updateWindow();
        // The copy back to memory is part of the card's time, so both ways end with the frame's
        // pixels in memory.
        if (onCard_) onCard_->readPixels({0, kWidth, 0, kHeight}, onCard_->pixels(), onCard_->rowBytes());
    }

  private:
    std::shared_ptr<GlContext> card_;
    GpuBlendWindowSurface* onCard_ = nullptr;
};

double milliseconds(const odc::Bytes& movie, std::shared_ptr<GlContext> card) {
    PlayerGlobals globals;
    BenchPlayer player(&globals, std::move(card));
    player.rootMovie->pushData(movie.data(), uint32_t(movie.size()));
    player.rootMovie->loadComplete(true);
    player.recalcLayout();
    // Frame 0 is shown before the clock starts, which keeps loading and layout out of the result.
    player.showFrame(0);
    // std::clock adds up the processor time of the whole process, so work on other threads counts
    // too. Two seconds over 40 frames would give 50 ms.
    const std::clock_t start = std::clock();
    for (int frame = 1; frame <= kFrames; ++frame) player.showFrame(frame);
    return double(std::clock() - start) * 1000 / CLOCKS_PER_SEC / kFrames;
}

// Clips that move over a background, each placed with the same options.
void measure(const char* name, int clips, const std::string& options) {
    std::string text = "#movie 10 800x600\n#box back 800 600 E0E8F0\n#place back - 1\n";
    text += "#shape ball\nfill radial 0 0 90 FFFFFF 2060C0 00002000\nE 0 0 90 70\n#end\n";
    text += "#clip Ball\n#place ball - 1\n#end\n";
    // The background has number 1, so clips count from 2. For i = 6, x is 40 + 786 % 720 = 106 and
    // y is 40 + 426 % 520 = 466; the remainders keep x below 760 and y below 560.
    for (int i = 0; i < clips; ++i)
        text += "#place Ball - " + std::to_string(i + 2) + " " + std::to_string(40 + i * 131 % 720) + " " +
                std::to_string(40 + i * 71 % 520) + " " + options + "\n";
    text += "#frame\n";
    // A clip would start at x = 400 only from i = 360 on, so with at most 300 clips each one has
    // some way to move.
    for (int i = 0; i < clips; ++i)
        text += "#move " + std::to_string(i + 2) + " x=400 over=" + std::to_string(kFrames) + "\n";
    text += "#frame +" + std::to_string(kFrames) + "\n";
    const odc::Bytes movie = odc::buildMovie(text).bytes;
    const std::shared_ptr<GlContext> card = GlContext::make(kWidth, kHeight, true);
    if (!card) return void(std::puts("there is no OpenGL"));
    const double software = milliseconds(movie, nullptr), onCard = milliseconds(movie, card);
    printRatio(name + std::string(" on the card, software"), onCard, software);
}

}  // namespace

int main() {
    runOnScriptThread([] {
        measure("300 cached pictures", 300, "cache=1");
        measure("300 filtered pictures", 300, "filter=glow:FF8000FF,8,8,2,34");
        measure("100 blended pictures", 100, "cache=1 blend=add");
        measure("100 shapes", 100, "");
    });
}
