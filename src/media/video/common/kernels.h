#pragma once

#include <cstdint>

// Which instructions the sample kernels of the codecs use. All sets give the same samples.

enum class KernelSet { kScalar, kSse2, kAvx2 };

KernelSet kernelSet();         // the best of this processor, unless set
void setKernelSet(KernelSet);  // for tests and measurements; cut to what the processor has

template <class Kernels>
const Kernels& chosenKernels(const Kernels& scalar, const Kernels& sse2, const Kernels& avx2) {
    const KernelSet set = kernelSet();
    return set == KernelSet::kAvx2 ? avx2 : set == KernelSet::kSse2 ? sse2 : scalar;
}

inline uint8_t clampToByte(int value) {
    return uint8_t(value < 0 ? 0 : value > 255 ? 255 : value);
}
