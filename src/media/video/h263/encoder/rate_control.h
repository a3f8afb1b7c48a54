#pragma once

#include <cstdint>

#include "media/video/h263/codes.h"

namespace h263 {

// Chooses quantisers: one for all if there is no budget, else so that the pictures keep to it. Bits that a
// picture leaves or overdraws go into a bucket for the next ones; after each row of an inter picture the
// quantiser is aimed anew, and the macroblocks move towards that by the steps that the syntax has.
class RateControl {
  public:
    struct Settings {
        int64_t budget = 0;  // bits for each picture
        int macroblocks = 0;
        int quality = 0;
        bool keysHaveOwnQuantiser = true;
    };

    static int quantiserOfQuality(int quality);

    void setCoarsest(int quantiser) { coarsest_ = quantiser; }
    void configure(const Settings& settings) { settings_ = settings; }
    bool dropsFrame();  // whose budget then goes into the bucket

    // In the order of their use. `spent` counts the bits of the picture so far.
    void startFrame(bool isInter);
    int quantiser() const { return quantiser_; }
    int wantedChange() const;
    void endMacroblock(int change);
    void endRow(int64_t spent);
    void endFrame(int64_t spent);

  private:
    static constexpr int kFirstQuantiser = 5;

    int allowed(int quantiser) const;
    int corrected(float quantiser, float excess) const;

    Settings settings_;
    int coarsest_ = kCoarsestQuantiser;
    int64_t bucket_ = 0;
    int keyQuantiser_ = kFirstQuantiser, interQuantiser_ = kFirstQuantiser;  // to start with
    bool hadKey_ = false;                                                    // with a budget
    bool isInter_ = true, wasInter_ = true;

    int64_t frameTarget_ = 0;
    int quantiser_ = kFirstQuantiser, aim_ = kFirstQuantiser;
    int macroblocksDone_ = 0, quantiserSum_ = 0;
};

}  // namespace h263
