#pragma once

#include <algorithm>
#include <cstdint>

// Where the levels of a block go.
struct H264BlockTarget {
    int32_t* to;
    const uint8_t* scan;   // scan index to position
    const int32_t* scale;  // by position; null: levels are kept as they are
    int shift;             // of scaled levels: 4, in 8x8 blocks 6

    void put(int scanIndex, int level) const {
        // Valid streams stay far inside these bounds; beyond them the transforms would overflow.
        unsigned position = scan[scanIndex];
        if (!scale) {
            to[position] = std::clamp(level, -(1 << 20), 1 << 20);
            return;
        }
        int64_t value = (int64_t(level) * scale[position] + (1 << (shift - 1))) >> shift;
        to[position] = int32_t(std::clamp<int64_t>(value, -(1 << 22), 1 << 22));
    }
};

enum class H264BlockKind { LumaDc, LumaAc, Luma4x4, ChromaDc, ChromaAc, Luma8x8 };
