/*
 * Looks up the limits for the edge filters by two indexes and scales them from 8 bits to the depth
 * of the samples.
 */
#include "media/h264/kernels/edge_filter.h"

namespace {

// Zero below index 16, as in the next table. The filters ask for differences smaller than the
// limit, so nothing is changed there.
constexpr uint8_t kAlpha[52] = {0,  0,  0,  0,   0,   0,   0,   0,   0,   0,   0,   0,   0,
                                0,  0,  0,  4,   4,   5,   6,   7,   8,   9,   10,  12,  13,
                                15, 17, 20, 22,  25,  28,  32,  36,  40,  45,  50,  56,  63,
                                71, 80, 90, 101, 113, 127, 144, 162, 182, 203, 226, 255, 255};

constexpr uint8_t kBeta[52] = {0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0, 2,  2,
                               2,  3,  3,  3,  3,  4,  4,  4,  6,  6,  7,  7,  8,  8,  9,  9, 10, 10,
                               11, 11, 12, 12, 13, 13, 14, 14, 15, 15, 16, 16, 17, 17, 18, 18};

// By index and strength 1 to 3; all 0 below 17.
constexpr uint8_t kClipping[35][3] = {
    {0, 0, 1},  {0, 0, 1},   {0, 0, 1},   {0, 0, 1},   {0, 1, 1},    {0, 1, 1},    {1, 1, 1},
    {1, 1, 1},  {1, 1, 1},   {1, 1, 1},   {1, 1, 2},   {1, 1, 2},    {1, 1, 2},    {1, 1, 2},
    {1, 2, 3},  {1, 2, 3},   {2, 2, 3},   {2, 2, 4},   {2, 3, 4},    {2, 3, 4},    {3, 3, 5},
    {3, 4, 6},  {3, 4, 6},   {4, 5, 7},   {4, 5, 8},   {4, 6, 9},    {5, 7, 10},   {6, 8, 11},
    {6, 8, 13}, {7, 10, 14}, {8, 11, 16}, {9, 12, 18}, {10, 13, 20}, {11, 15, 23}, {13, 17, 25}};

}  // namespace

H264EdgeThresholds h264EdgeThresholds(int indexA, int indexB, unsigned bitDepth) {
    indexA = std::clamp(indexA, 0, 51);
    indexB = std::clamp(indexB, 0, 51);
    // At 10 bits a limit of 255 becomes 1020.
    auto scaled = [&](int value) { return int16_t(value << (bitDepth - 8)); };
    // The largest sample comes from the same scaling: 256 becomes 1024 at 10 bits, less 1 is 1023.
    H264EdgeThresholds limits{scaled(kAlpha[indexA]), scaled(kBeta[indexB]), {-1}, int16_t(scaled(256) - 1)};
    // Row 0 belongs to index 17 and row 34 to index 51, where strength 3 gives 25. Below 17 the
    // entries are left as initialised.
    for (int strength = 1; strength < 4 && indexA >= 17; strength++)
        limits.clipping[strength] = scaled(kClipping[indexA - 17][strength - 1]);
    return limits;
}
