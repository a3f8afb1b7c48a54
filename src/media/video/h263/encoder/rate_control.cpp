/*
 * Steers the quantiser by comparing the bits spent with those allowed. startFrame sets a target
 * and a first quantiser, endRow moves the aim in inter pictures, and wantedChange and
 * endMacroblock walk towards it. endFrame settles the bucket and picks the quantisers for the next
 * pictures.
 */
#include "media/video/h263/encoder/rate_control.h"

#include <algorithm>

namespace h263 {

constexpr int kBestQuality = 100;
constexpr int kLargestChange = 2;
constexpr float kCorrectionGain = 1.2f;

int RateControl::quantiserOfQuality(int quality) {
    const int loss = kBestQuality - std::clamp(quality, 0, kBestQuality);
    // Rounded to the nearest: over the H.263 range of 1 to 31, quality 80 gives 650 / 100 + 1 = 7.
    return (loss * (kCoarsestQuantiser - kFinestQuantiser) + kBestQuality / 2) / kBestQuality +
           kFinestQuantiser;
}

bool RateControl::dropsFrame() {
    // With a budget of 8000, a bucket of -5000 drops the picture and rises to 3000.
    if (!settings_.budget || bucket_ >= -(settings_.budget / 2)) return false;
    bucket_ += settings_.budget;
    return true;
}

void RateControl::startFrame(bool isInter) {
    wasInter_ = isInter_;
    isInter_ = isInter;
    if (!settings_.budget) {
        quantiser_ = quantiserOfQuality(settings_.quality);
    } else if (isInter) {
        // The floor of half a budget keeps a deep debt from starving the picture, and corrected()
        // from dividing by zero.
        frameTarget_ = std::max(settings_.budget + bucket_, settings_.budget / 2);
        quantiser_ = interQuantiser_;
    } else {
        if (!hadKey_) keyQuantiser_ = interQuantiser_ = kFirstQuantiser;
        hadKey_ = true;
        frameTarget_ = settings_.budget;
        quantiser_ = settings_.keysHaveOwnQuantiser ? keyQuantiser_ : interQuantiser_;
    }
    aim_ = quantiser_ = allowed(quantiser_);
    macroblocksDone_ = quantiserSum_ = 0;
}

int RateControl::wantedChange() const {
    return std::clamp(aim_ - quantiser_, -kLargestChange, kLargestChange);
}

void RateControl::endMacroblock(int change) {
    // Added first, since the macroblock was already coded with the changed quantiser.
    quantiser_ += change;
    quantiserSum_ += quantiser_;
    macroblocksDone_++;
}

void RateControl::endRow(int64_t spent) {
    if (!settings_.budget || !isInter_) return;
    const float expected = float(macroblocksDone_) / float(settings_.macroblocks) * float(frameTarget_);
    // With a quarter of the macroblocks done and a target of 8000, 2000 bits are expected. If 2800
    // are spent at a mean of 10, the aim is 10 * (800 * 1.2 / 8000 + 1) = 11.2, rounded to 11.
    aim_ = allowed(corrected(float(quantiserSum_) / float(macroblocksDone_), float(spent) - expected));
}

void RateControl::endFrame(int64_t spent) {
    if (!settings_.budget) {
        keyQuantiser_ = quantiser_;
        return;
    }
    bucket_ += settings_.budget - spent;
    const float mean = float(quantiserSum_) / float(settings_.macroblocks);
    keyQuantiser_ = interQuantiser_ = int(mean + 0.5f);
    if (isInter_) {
        // A key picture after inter ones gets about half their quantiser: 9 becomes 5.
        keyQuantiser_ = (interQuantiser_ + 1) / 2;
    } else if (!wasInter_) {
        keyQuantiser_ = corrected(mean, float(spent - frameTarget_));
    }
}

int RateControl::allowed(int quantiser) const {
    return std::clamp(quantiser, kFinestQuantiser, coarsest_);
}

// The quantiser that should have been used in place of one that spent `excess` bits too many.
int RateControl::corrected(float quantiser, float excess) const {
    const float better = quantiser * (excess * kCorrectionGain / float(frameTarget_) + 1);
    return int(std::clamp<float>(better + 0.5f, kFinestQuantiser, kCoarsestQuantiser));
}

}  // namespace h263
