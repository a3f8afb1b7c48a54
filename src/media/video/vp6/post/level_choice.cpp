#include "media/video/vp6/post/level_choice.h"

namespace vp6 {
namespace {

// For a budget of 100: what a frame may take, and the range in which the level is left as it is.
constexpr double kLimit = 0.03, kSteadyBelow = 0.028, kSteadyAbove = 0.026;

// What a level is thought to take until it has been measured, as a share of the decoding.
constexpr double kGuesses[] = {0, 0.125, 0.25, 0.5, 0.5};

void smooth(double& average, double time) {
    average = average == 0 ? time : (time + 7 * average) / 8;
}

}  // namespace

void LevelChoice::fix(PostLevel level) {
    level_ = level;
    budget_ = 0;
}

void LevelChoice::automate(int budget) {
    budget_ = budget;
    restart();
}

void LevelChoice::restart() {
    if (budget_) level_ = PostLevel::kNone;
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
    if (!budget_) return level_;

    const double share = budget_ / 100.0;
    if (whole > share * kLimit) {
        decoding_ = lastDecoding_;
        level_ = highestBelow(share * kLimit, spent);
    } else if (whole >= share * kSteadyBelow || whole <= share * kSteadyAbove) {
        level_ = highestBelow(share * kSteadyAbove, decoding_);
    }
    return level_;
}

PostLevel LevelChoice::highestBelow(double limit, double spent) const {
    int level = kLevels - 1;
    while (level > 0 && spent + processing_[level] >= limit) level--;
    return PostLevel(level);
}

}  // namespace vp6
