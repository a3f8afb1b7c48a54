#pragma once

#include <gtest/gtest.h>

#include "media/video/common/kernels.h"

// Runs `test` with the scalar kernels and then with each set of vector kernels, the best one last.
template <class Test>
void withEveryKernelSet(const Test& test) {
    for (const KernelSet set : {KernelSet::kScalar, KernelSet::kSse2, KernelSet::kAvx2}) {
        SCOPED_TRACE(testing::Message() << "kernel set " << int(set));
        setKernelSet(set);
        test();
    }
}
