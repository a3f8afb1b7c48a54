#pragma once

#include <span>

namespace aac {

constexpr int kMostOutputChannels = 6;

// Makes `outputs` interleaved channels, no more than there are, of decoded ones. These stand in the order
// centre, left, right, pairs of surround, low frequencies. Into one or two outputs they are mixed; of more,
// those that are too many are dropped. Answers how many floats there was room for.
size_t writeOutput(std::span<const float* const> channels, int samples, int outputs, std::span<float> output);

}  // namespace aac
