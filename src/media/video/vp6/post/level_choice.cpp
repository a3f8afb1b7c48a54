#include "media/video/vp6/post/level_choice.h"

namespace vp6 {
namespace {

// What a frame may take, and the range in which the level is left as it is.
constexpr double kLimit = 0.021, kSteadyBelow = 0.0196, kSteadyAbove = 0.0182;

// What a level is thought to take until it has been measured, as a share of the decoding.
constexpr double kGuesses[] = {0, 0.125, 0.25, 0.5, 0.5};

void smooth(double& average, double time) {
    average = average == 0 ? time : (time + 7 * average) / 8;
}

}  // namespace

void LevelChoice::fix(PostLevel level) {
    level_ = level;
    isFixed_ = true;
}

void LevelChoice::automate() {
    isFixed_ = false;
    restart();
}

void LevelChoice::restart() {
    if (!isFixed_) level_ = PostLevel::kNone;
}

void LevelChoice::noteDecoding(double time) {
    lastDecoding_ = time;
    smooth(decoding_, time);
}

void LevelChoice::noteProcessing(double time) {
    smooth(processing_[int(level_)], time);
}

PostLevel LevelChoice::choose() {
    const double spent = lastDecoding_ + processing_[int(PostLevel::kDeblock)];
    const double whole = spent + processing_[int(level_)];
    for (int level = 0; level < kLevels; level++) {
        if (processing_[level] == 0) processing_[level] = decoding_ * kGuesses[level];
    }
    if (isFixed_) return level_;

    if (whole > kLimit) {
        decoding_ = lastDecoding_;
        level_ = highestBelow(kLimit, spent);
    } else if (whole >= kSteadyBelow || whole <= kSteadyAbove) {
        level_ = highestBelow(kSteadyAbove, decoding_);
    }
    return level_;
}

PostLevel LevelChoice::highestBelow(double limit, double spent) const {
    int level = kLevels - 1;
    while (level > 0 && spent + processing_[level] >= limit) level--;
    return PostLevel(level);
}

}  // namespace vp6
