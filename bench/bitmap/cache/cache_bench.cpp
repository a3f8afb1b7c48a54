// Milliseconds for a frame of 800 by 600 pixels in which 300 clips with a glow move, turn or fade, beside the
// same clips without one: their pictures are kept. And for cards in space that have their drawing in
// themselves, beside those that have it in a child.
#include <chrono>
#include <string>

#include "bench/measure.h"
#include "bitmap/cache/cached_picture.h"
#include "display/display_object.h"
#include "foundation/player_globals.h"
#include "memory/script_thread.h"
#include "odc/odc.h"
#include "player/core/lifetime.h"
#include "player/core/player.h"
#include "player/movie/movie.h"

namespace {

// Gives the movie a window of fixed size and draws it into plain memory, so that no display takes
// part in the time.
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

// Serves both as the number of timed steps and as the length of the clips' movement, so that the
// clips are still changing in the last step measured.
constexpr int kFrames = 40;

// Plays a movie built from the text and returns the mean time of a step. The data is pushed whole
// and declared complete before the layout, so no loading falls into the measured part. The step
// gets the player and a number from 0 to kFrames.
template <class Step>
double milliseconds(const std::string& text, Step step) {
    const odc::Bytes movie = odc::buildMovie(text).bytes;
    PlayerGlobals globals;
    MemoryPlayer player(&globals);
    player.rootMovie->pushData(movie.data(), uint32_t(movie.size()));
    player.rootMovie->loadComplete(true);
    player.recalcLayout();
    // Step 0 stays outside the clock: it bears the cost of the first drawing, when no picture has
    // been kept yet.
    step(player, 0);
    const auto start = std::chrono::steady_clock::now();
    for (int frame = 1; frame <= kFrames; ++frame) step(player, frame);
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    return time.count() / kFrames;
}

// The options are appended to each line that places a clip, and the change to each line that moves
// one. Two calls that differ in their options alone thus give the same movement.
double ofClips(const std::string& change, const std::string& options) {
    constexpr int kClips = 300;
    std::string text =
        "#movie 8 800x600\n#shape ball\nfill 2060C0\nE 0 0 30 20\n#end\n#clip Ball\n#place ball - 1\n#end\n";
    for (int depth = 1; depth <= kClips; ++depth) {
        // Scatters the clips without chance, so that each run sees the same picture. The products
        // are taken before the remainders: depth 6 gives x = 40 + 786 % 720 = 106 and y = 40 + 426
        // % 520 = 466. x stays within 40 to 759 and y within 40 to 559, inside the window.
        text += "#place Ball - " + std::to_string(depth) + " " + std::to_string(40 + depth * 131 % 720) +
                " " + std::to_string(40 + depth * 71 % 520) + options + "\n";
    }
    text += "#frame\n";
    for (int depth = 1; depth <= kClips; ++depth)
        text += "#move " + std::to_string(depth) + " " + change + " over=" + std::to_string(kFrames) + "\n";
    text += "#frame +" + std::to_string(kFrames) + "\n";
    return milliseconds(text, [](Player& player, int frame) {
        // At step 0 the movie stays where it is and is only drawn. Steps 1 to 40 then go through
        // the frames of the movement.
        if (frame) player.rootMovie->gotoFrame(frame);
        player.updateWindow();
    });
}

// A badge stands out of each.
const std::string kCards = R"(
var cards:Array = [], n:int;
function addCard(i:int):void {
    var card:Sprite = new Sprite(), badge:Shape = new Shape(), inner:Shape = new Shape();
    var g:Graphics = inChild ? inner.graphics : card.graphics;
    for (var k:int = 0; k < 400; k++) { g.beginFill(k * 0x10203); g.drawCircle(20 + k % 17 * 5, 15 + k / 4, 6); }
    badge.graphics.beginFill(0xFF4000); badge.graphics.drawCircle(100, 20, 12);
    card.addChild(inner); card.addChild(badge); badge.z = -20;
    card.x = 20 + i % 6 * 125; card.y = 60 + int(i / 6) * 230; card.rotationY = 30;
    card.filters = [new DropShadowFilter()];
    addChild(card); cards.push(card);
}
for (var i:int = 0; i < 12; i++) addCard(i);
addEventListener("enterFrame", function(e:Event):void { n++; for each (var card:Sprite in cards) change(card); });
)";

// The script is put together from three parts: the variable that addCard() reads to choose where
// it draws, the common text, and the function change(), which the enterFrame listener calls for
// each card.
double ofCards(const std::string& change, bool inChild) {
    const std::string text =
        "#movie 10 800x600 12 od3\nvar inChild:Boolean = " + std::string(inChild ? "true" : "false") + ";\n" +
        kCards + "function change(card:Sprite):void { " + change + " }\n";
    return milliseconds(text, [](Player& player, int) {
        // The steps follow each other at once, not at the movie's own pace, so the due time is
        // reset before each frame.
        player.lifetime.frameDue = 0;
        player.playFrame();
    });
}

// The cards that hold their drawing themselves come first, so a ratio below 1 means that they are
// the cheaper ones.
void measureCards(const char* name, const std::string& change) {
    printRatio(name, ofCards(change, false), ofCards(change, true));
}

// Near 1, the ratio says that the glow costs next to nothing once its picture is kept.
void measure(const char* name, const std::string& change) {
    printRatio(name, ofClips(change, " filter=glow:FF8000FF,8,8,2,34"), ofClips(change, ""));
}

}  // namespace

int main() {
    runOnScriptThread([] {
        measure("moving with a glow, without", "x=400");
        measure("fading with a glow, without", "alpha=0.2");
        measure("turning with a glow, without", "rotate=170");
        measureCards("cards that turn, with their drawing in a child", "card.rotationY = n * 3;");
        // The alpha goes from 0.5 to 0.95 in steps of 0.05 and starts again every ten frames.
        measureCards("cards that fade, the same", "card.alpha = 0.5 + n % 10 / 20;");
        // Each card in turn goes to the top. After all twelve the order is the old one, so each
        // frame does the same work.
        measureCards("cards that are sorted, the same", "removeChild(card); addChild(card);");
    });
}
