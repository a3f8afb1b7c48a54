#pragma once

#include <cstdint>

enum class H264BlockKind { kLumaDc, kLumaAc, kLuma4x4, kChromaDc, kChromaAc, kLuma8x8 };

// Where the levels of a block go.
struct H264BlockTarget {
    int32_t* to;
    const uint8_t* scan;   // scan index to position
    const int32_t* scale;  // by position

    // Valid streams stay far inside 32 bits. What is left of others after the shift cannot make the
    // transforms overflow.
    template <H264BlockKind kKind>
    void put(unsigned scanIndex, int level) const {
        constexpr int kShift = kKind == H264BlockKind::kLuma8x8 ? 6 : 4;
        unsigned position = scan[scanIndex];
        if constexpr (kKind == H264BlockKind::kLumaDc || kKind == H264BlockKind::kChromaDc) {
            to[position] = level;
        } else {
            to[position] =
                int32_t(uint32_t(level) * uint32_t(scale[position]) + (1 << (kShift - 1))) >> kShift;
        }
    }
};

// `tall`: chroma is 4:2:2.
constexpr unsigned h264BlockCapacity(H264BlockKind kind, bool tall) {
    constexpr unsigned kCapacities[] = {16, 15, 16, 4, 15, 64};
    return kCapacities[unsigned(kind)] << (tall && kind == H264BlockKind::kChromaDc);
}
