#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

#include "bitmap/data/transfer.h"

// Operations that compute each pixel of a rectangle anew from a source pixel. They write transfer.area().

enum Channel : int32_t { kRedChannel = 1, kGreenChannel = 2, kBlueChannel = 4, kAlphaChannel = 8 };

// Any other source channel reads as 0; any other destination channel takes nothing.
void copyChannel(const Transfer& transfer, int32_t sourceChannel, int32_t destChannel);

// How much of the source goes into each straight channel; 256: all of it.
struct MergeMultipliers {
    uint32_t red, green, blue, alpha;
};
void merge(const Transfer& transfer, const MergeMultipliers& multipliers);

// A pixel becomes the sum of four entries, one for each of its straight channels. Starts as the identity.
struct PaletteMap {
    using Table = std::array<uint32_t, 256>;
    PaletteMap();

    Table red, green, blue, alpha;
};
void paletteMap(const Transfer& transfer, const PaletteMap& map);

// Compares stored pixels, as unsigned words.
struct ThresholdTest {
    enum Operation { kLess, kGreater, kEqual, kNotEqual, kLessOrEqual, kGreaterOrEqual };
    static std::optional<Operation> operationNamed(std::string_view sign);  // "<", "==" and so on

    Operation operation = kEqual;
    uint32_t threshold = 0, mask = 0xFFFFFFFF;  // the mask applies to both sides
    uint32_t color = 0;                         // as it is to be stored where the test holds
    bool copySource = false;                    // elsewhere
};
int32_t threshold(const Transfer& transfer, const ThresholdTest& test);  // for how many pixels it held

// --- Targets of one size

bool haveSamePixels(const RasterTarget& first, const RasterTarget& second);
// Where colours differ `out` gets their difference, where only alphas do white with theirs.
void compare(const RasterTarget& first, const RasterTarget& second, RasterTarget& out);
