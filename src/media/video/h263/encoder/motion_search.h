#pragma once

#include <cstdint>
#include <vector>

#include "media/video/h263/codes.h"
#include "media/video/h263/motion.h"

// What the encoder learns of a picture before it codes it, all by sums of absolute differences of luma.

namespace h263 {

struct MacroblockChoice {
    MacroblockType type = MacroblockType::kIntra;  // never one that changes the quantiser
    MacroblockMotion motion;
};

// The search is short: four pixels around the macroblock, one up and left for its blocks. With `fast` there
// is none. The reference has its borders.
MacroblockChoice chooseMacroblock(const FrameBuffer& source, const FrameBuffer& reference, int column,
                                  int row, bool fast);

// 100 for equal pictures, falling with the largest difference of any macroblock.
int measureActivity(const FrameBuffer& source, const FrameBuffer& earlier, bool isKeyFrame, float frameRate);

// Sees to it that every macroblock is coded intra now and then, and not all of them in the same picture.
class IntraRefresh {
  public:
    explicit IntraRefresh(int macroblocks) : ages_(size_t(macroblocks)) {}

    bool isDue(int macroblock) { return ++ages_[macroblock] >= kPeriod; }  // once for each inter picture
    void codedIntra(int macroblock) { ages_[macroblock] = 0; }
    void spread();  // gives those that were just coded intra a random age

  private:
    static constexpr int kPeriod = 132;

    std::vector<uint8_t> ages_;
    uint16_t random_ = 13381;
};

}  // namespace h263
