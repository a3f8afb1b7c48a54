#pragma once

// Which instructions the sample kernels of the codecs use. All sets give the same samples.

enum class KernelSet { Scalar, Sse2, Avx2 };

KernelSet kernelSet();         // the best of this processor, unless set
void setKernelSet(KernelSet);  // for tests and measurements; cut to what the processor has
