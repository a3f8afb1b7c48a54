#pragma once

#include <cstdint>
#include <vector>

#include "platform/headless/headless.h"

// What a test's camera sees: four fields of one colour each.
inline constexpr uint32_t kQuarters[] = {0xD02020, 0x20D020, 0x2020D0, 0xD0D020};

inline void showQuarters(int width = 320, int height = 240) {
    std::vector<uint32_t> pixels;
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) pixels.push_back(kQuarters[y * 2 / height * 2 + x * 2 / width]);
    }
    host::feedCamera(pixels, width);
}

// Stripes that have moved a little at each step.
inline void showStripes(int step, int width = 160, int height = 120) {
    std::vector<uint32_t> pixels;
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) pixels.push_back((x + step * 5) / 10 % 2 ? 0xF0F0F0 : 0x101010);
    }
    host::feedCamera(pixels, width);
}
