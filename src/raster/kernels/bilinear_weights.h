#pragma once

#include <array>
#include <cstdint>

// Weights of a texel, its right, its lower and its lower right neighbour for fractions in eighths. Each set
// adds up to 8: what rounding leaves over goes to the largest weight.
using BilinearWeights = std::array<uint8_t, 4>;

constexpr auto makeBilinearWeights() {
    std::array<std::array<BilinearWeights, 8>, 8> table{};
    for (int i = 0; i < 8; ++i) {
        for (int j = 0; j < 8; ++j) {
            const int exact[4] = {(8 - i) * (8 - j), i * (8 - j), (8 - i) * j, i * j};
            BilinearWeights& w = table[i][j];
            int sum = 0, largest = 0;
            for (int k = 0; k < 4; ++k) {
                w[k] = static_cast<uint8_t>((exact[k] + 4) >> 3);
                sum += w[k];
                if (w[k] > w[largest]) largest = k;
            }
            w[largest] = static_cast<uint8_t>(w[largest] + 8 - sum);
        }
    }
    return table;
}

constexpr auto kBilinearWeights = makeBilinearWeights();  // by the fraction of x, then of y
