#pragma once

#include <vector>

#include "media/h264/kernels/tables.h"

struct VectorSet {
    const char* name;
    const H264Kernels& kernels;
};

// The sets of vector kernels that this processor can run.
inline std::vector<VectorSet> vectorSets() {
    std::vector<VectorSet> sets = {{"SSE2", h264KernelsSse2}};
    if (__builtin_cpu_supports("avx2")) sets.push_back({"AVX2", h264KernelsAvx2});
    return sets;
}
