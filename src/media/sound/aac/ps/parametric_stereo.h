#pragma once

#include <array>
#include <optional>

#include "media/sound/aac/ps/decorrelator.h"

namespace aac {

// Makes two channels of one, in the subbands: each is a mix of the signal and of a decorrelated copy, by
// weights that glide from one envelope of the parameters to the next.
class ParametricStereo {
  public:
    void read(const CodecBitReader& bits) { parameters_.read(bits); }  // at most once for a frame

    // `frame` becomes the left channel. Answers the slots of the right one, which hold until the next call.
    const QmfSlot* split(QmfFrame& frame);

  private:
    // Left and right of the signal, then of the copy.
    using Weights = Float4;
    using Image = std::array<Weights, kManyStereoBands>;

    void useLayout(const HybridLayout& layout);
    Image imageOf(const StereoParameters::Envelope& envelope) const;
    void glide(const Image& target, int firstSlot, int endSlot, QmfFrame& left);

    StereoParameters parameters_;
    const HybridLayout* layout_ = nullptr;
    HybridAnalysis analysis_;
    std::optional<Decorrelator> decorrelator_;
    HybridSlot hybrid_[Decorrelator::kLongestDelay + kSlots] = {};
    Image image_ = {};  // as last reached
    QmfSlot right_[kSlots] = {};
};

}  // namespace aac
