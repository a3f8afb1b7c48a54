// Movies as chance puts them together, drawn by software and by a graphics card.
#include <random>
#include <sstream>

#include "tests/display/drawing/picture_test.h"

namespace {

constexpr int kWidth = 80, kHeight = 60, kCell = 10, kModes = 14;

// Triangles that share their sides, each a shape of its own, below ellipses and boxes; some objects are clips
// with several of them, perhaps on a rectangle that is the clip's own drawing. Any may be turned, faded,
// blended, kept as a picture, filtered, or mask those above.
class RandomScene {
  public:
    explicit RandomScene(unsigned seed) : random_(seed) {
        text_ << "#movie 10 " << kWidth << "x" << kHeight << "\n";
        // One offset for the whole scene, zero or up to 3.9 in tenths. As the triangles all shift
        // alike, shared sides stay shared even when they fall between pixels.
        const float jitter = pick(2) ? 0.1F * float(pick(40)) : 0;
        for (int i = 0; i < 8; ++i) {
            const float x = float(kCell * pick(7)) + jitter, y = float(kCell * pick(5)) + jitter;
            // Two triangles per cell share a side. For x = 20, y = 10 they are (20, 10), (30, 17),
            // (20, 20) and (30, 17), (30, 27), (20, 20). The last side, from (30, 27) to (20, 20),
            // is also the upper side of the cell below.
            shape("fill " + color() + "\nM " + at(x, y) + "L " + at(x + kCell, y + 7) + at(x, y + kCell) +
                  "Z\n");
            shape("fill " + color() + "\nM " + at(x + kCell, y + 7) + "L " + at(x + kCell, y + 17) +
                  at(x, y + kCell) + "Z\n");
        }
        for (int i = 0; i < 4; ++i) {
            shape("fill " + color() + "\nE " + at(float(pick(kWidth)), float(pick(kHeight))) +
                  at(3.3F + float(pick(20)), 4.7F + float(pick(15))) + "\n");
            text_ << "#box s" << shapes_++ << " " << 5 + pick(40) << " " << 5 + pick(30) << " " << color()
                  << "\n";
        }
        // Clip i may only pick from the i clips before it: c0 holds no clips, c2 may hold c0 and
        // c1. So a clip is defined before its use and can't contain itself.
        for (int i = 0; i < 3; ++i) {
            std::ostringstream clip;
            clip << "#clip c" << i << "\n" << (pick(3) ? panel() : "") << objects(2 + pick(4), i) << "#end\n";
            text_ << clip.str();
        }
        text_ << objects(6 + pick(8), 3);
    }
    std::string text() const { return text_.str(); }

  private:
    int pick(int count) { return int(random_() % unsigned(count)); }
    std::string at(float x, float y) const { return std::to_string(x) + " " + std::to_string(y) + " "; }
    std::string color() {
        // Six digits of colour, two of alpha and the closing zero fill the nine chars.
        char text[9];
        std::snprintf(text, sizeof text, "%06X%02X", pick(1 << 24), pick(3) ? 255 : 60 + pick(190));
        return text;
    }
    void shape(const std::string& drawing) {
        text_ << "#shape s" << shapes_++ << "\n" << drawing << "#end\n";
    }
    std::string panel() {
        std::ostringstream out;
        const int left = pick(20), top = pick(20), right = left + 5 + pick(40), bottom = top + 5 + pick(30);
        out << "beginFill(" << pick(1 << 24) << ", " << (pick(2) ? 100 : 20 + pick(80)) << ");\nmoveTo("
            << left << ", " << top << ");\nlineTo(" << right << ", " << top << ");\nlineTo(" << right << ", "
            << bottom << ");\nlineTo(" << left << ", " << bottom << ");\nendFill();\n";
        return out.str();
    }
    std::string objects(int count, int clips) {
        std::ostringstream out;
        for (int depth = 1; depth <= count; ++depth) {
            // Without clips to choose from, the first operand decides, so pick isn't called with
            // 0, which would divide by zero.
            const bool isClip = clips && pick(3) == 0;
            out << "#place " << (isClip ? "c" : "s") << pick(isClip ? clips : shapes_) << " - " << depth
                << " " << (pick(2) ? pick(30) : 0) << " " << (pick(2) ? 0.3F * float(pick(60)) : 0);
            if (pick(4) == 0) out << " rotate=" << pick(360);
            // 20 to 99 has two digits in each case, so this reads 0.20 to 0.99.
            if (pick(4) == 0) out << " alpha=0." << 20 + pick(80);
            if (pick(4) == 0) out << " blend=" << kBlendModes[pick(kModes)];
            if (pick(4) == 0) out << " cache=1";
            if (pick(8) == 0) out << " filter=blur:3,3,1";
            // A mask reaches one to three depths up, from depth 4 to 5, 6 or 7, even past the last
            // object.
            if (pick(8) == 0) out << " clip=" << depth + 1 + pick(3);
            out << "\n";
        }
        return out.str();
    }

    static constexpr const char* kBlendModes[kModes] = {
        "normal", "layer",    "multiply", "screen", "lighten", "darken",  "difference",
        "add",    "subtract", "invert",   "alpha",  "erase",   "overlay", "hardlight"};

    std::mt19937 random_;
    std::ostringstream text_;
    int shapes_ = 0;
};

class CardScenes : public PictureTest {};

TEST_F(CardScenes, LookAsInSoftware) {
    for (unsigned seed = 0; seed < 60 && !HasFailure(); ++seed) {
        const std::string movie = RandomScene(seed).text();
        SCOPED_TRACE(movie);
        // A new player for each movie, so nothing of the last scene remains. show has to come
        // first: expectSameOnCard compares with the player's own surface and returns without a
        // check if there is none.
        player.reset(new PicturePlayer(&globals));
        show(movie);
        expectSameOnCard(*player);
    }
}

}  // namespace
