#pragma once

#include <array>

namespace vp6 {

enum class PostLevel {
    kNone,
    kDeblock,       // block edges, two samples deep; from here on with noise
    kSmooth,        // block edges, four samples deep where the picture is flat
    kDering,        // and inside the blocks that are busy
    kStrongDering,  // the busiest several times
};

// Holds the level of post-processing, or chooses for each frame the highest one for which there is time.
// Times are in seconds.
class LevelChoice {
  public:
    void fix(PostLevel level);
    void automate();
    void restart();  // for frames of another size

    void noteDecoding(double time);
    PostLevel choose();
    void noteProcessing(double time);  // at the level chosen

  private:
    static constexpr int kLevels = int(PostLevel::kStrongDering) + 1;

    PostLevel highestBelow(double limit, double spent) const;

    PostLevel level_ = PostLevel::kNone;
    bool isFixed_ = false;
    double lastDecoding_ = 0, decoding_ = 0;
    std::array<double, kLevels> processing_ = {};  // 0: not known yet
};

}  // namespace vp6
