#pragma once

#include <cstddef>
#include <cstdint>

#include "shader/engine/image.h"
#include "shader/engine/op_list.h"

// A program runs over strips of neighbouring pixels, one step for all of them before the next. A cell holds
// its value for every pixel of the strip, and work on a whole cell is a short loop of vector instructions.
// They come in two sets with equal results, but for the last bits of the math library's functions.

constexpr int kMostStripLanes = 64;

// A block that is open: the pixels that came to it, and those for which its condition holds.
struct StripBlock {
    uint64_t outer, condition;
};

// Generated code reads what stands first.
struct Strip {
    // --- Of all strips of a run
    char* cells = nullptr;  // aligned to 64
    uint32_t cellBytes = 0;
    uint32_t usedBytes = 0;  // of each cell: whole vectors. What lies behind the last pixel is of no account
    uint64_t on = 0;         // the pixels that take part, a bit for each
    bool isFast = false;     // functions need not be right at the ends of their range
    const ShaderImage* target = nullptr;
    const ShaderImage* inputs = nullptr;
    StripBlock* blocks = nullptr;  // that are open; there is room for the deepest

    // --- Of this one
    uint64_t all = 0;
    int lanes = 0;
    int column = 0, row = 0;
    float x = 0, y = 0, dx = 0, dy = 0;  // of the row's first pixel; from one pixel to the next

    alignas(64) uint32_t mask[kMostStripLanes];  // `on`, 0 or all bits for each

    template <class Value = float>
    Value* cell(uint32_t index) const {
        return reinterpret_cast<Value*>(cells + size_t{index} * cellBytes);
    }
};

struct StripKernels {
    using Step = void (*)(Strip& strip, const ShaderOpRecord& record);

    Step steps[64];  // by ShaderOpCode
    void (*fill)(Strip& strip, uint32_t cell, uint32_t value);
    int vectorBytes;
};

extern const StripKernels sse2Strips, avx2Strips;
const StripKernels& stripKernels();  // the faster set that this processor runs
