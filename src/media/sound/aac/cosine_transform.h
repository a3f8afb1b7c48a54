#pragma once

namespace aac {

// The discrete cosine transform of type IV, which is the heart of the filter bank and of SBR's:
// output[m] = the sum of input[k] * cos(pi / kSize * (m + 1/2) * (k + 1/2)). The two may be the same array.
// kSize is 32, 64, 128 or 1024.
template <int kSize>
void cosineTransform(const float* input, float* output);

}  // namespace aac
