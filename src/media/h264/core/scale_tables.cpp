/*
 * Works out the dequantisation factors of H.264 for each scaling list, qp and coefficient
 * position. The lists start flat, are replaced by those of the sequence set if it has any, and
 * then by those of the picture set, which may fall back on the former. Each weight is then
 * multiplied by a norm factor that depends on qp % 6 and the position, and shifted left by qp / 6.
 */
#include "media/h264/core/scale_tables.h"

#include <algorithm>
#include <cstring>

#include "media/h264/syntax/scan_tables.h"

namespace {

// Default scaling lists, intra and inter, in zig-zag order.
constexpr uint8_t kDefault4x4[2][16] = {{6, 13, 13, 20, 20, 20, 28, 28, 28, 28, 32, 32, 32, 37, 37, 42},
                                        {10, 14, 14, 20, 20, 20, 24, 24, 24, 24, 27, 27, 27, 30, 30, 34}};
constexpr uint8_t kDefault8x8[2][64] = {
    {6,  10, 10, 13, 11, 13, 16, 16, 16, 16, 18, 18, 18, 18, 18, 23, 23, 23, 23, 23, 23, 25,
     25, 25, 25, 25, 25, 25, 27, 27, 27, 27, 27, 27, 27, 27, 29, 29, 29, 29, 29, 29, 29, 31,
     31, 31, 31, 31, 31, 33, 33, 33, 33, 33, 36, 36, 36, 36, 38, 38, 38, 40, 40, 42},
    {9,  13, 13, 15, 13, 15, 17, 17, 17, 17, 19, 19, 19, 19, 19, 21, 21, 21, 21, 21, 21, 22,
     22, 22, 22, 22, 22, 22, 24, 24, 24, 24, 24, 24, 24, 24, 25, 25, 25, 25, 25, 25, 25, 27,
     27, 27, 27, 27, 27, 28, 28, 28, 28, 28, 30, 30, 30, 30, 32, 32, 32, 33, 33, 35}};

// One row per qp % 6; the columns are for positions with both coordinates even, both odd, and
// mixed.
constexpr uint8_t kNorm4x4[6][3] = {{10, 16, 13}, {11, 18, 14}, {13, 20, 16},
                                    {14, 23, 18}, {16, 25, 20}, {18, 29, 23}};
constexpr uint8_t kNorm8x8[6][6] = {{20, 18, 32, 19, 25, 24}, {22, 19, 35, 21, 28, 26},
                                    {26, 23, 42, 24, 33, 31}, {28, 25, 45, 26, 35, 33},
                                    {32, 28, 51, 30, 40, 38}, {36, 32, 58, 34, 46, 43}};

int norm4x4(int remainder, int position) {
    int x = position & 1, y = position >> 2 & 1;
    // Position 5 is (1, 1) and takes column 1; position 1 is (1, 0) and takes column 2.
    return kNorm4x4[remainder][x == y ? x : 2];
}

int norm8x8(int remainder, int position) {
    // By column and row modulo 4, where 1 and 3 are alike.
    static constexpr uint8_t kClass[3][3] = {{0, 3, 4}, {3, 1, 5}, {4, 5, 2}};
    int x = position & 3, y = position >> 3 & 3;
    // Position 3 has x = 3, which counts as 1, and y = 0: class 3, so 19 for remainder 0.
    return kNorm8x8[remainder][kClass[y == 3 ? 1 : y][x == 3 ? 1 : x]];
}

struct Matrices {
    uint8_t lists4x4[6][16];
    uint8_t lists8x8[2][64];
};

void takeDefault(Matrices& matrices, int list) {
    if (list < 6) {
        // The defaults are moved from zig-zag order to block positions. Coded lists are copied as
        // they are in resolve, so they must be in position order already.
        for (int i = 0; i < 16; i++) matrices.lists4x4[list][kH264ZigZag4x4[i]] = kDefault4x4[list / 3][i];
    } else {
        for (int i = 0; i < 64; i++)
            matrices.lists8x8[list - 6][kH264ZigZag8x8[i]] = kDefault8x8[list - 6][i];
    }
}

// Lists that are not coded repeat the one before of their kind; the first of a kind comes from `fallback`, or
// is the default without one.
Matrices resolve(const H264ScalingLists& coded, const Matrices* fallback) {
    Matrices result;
    // Ascending order matters, as list - 1 must be resolved before it is repeated. If list 0 alone
    // is coded, 1 and 2 repeat it, 3 comes from the fallback or the default, and 4 and 5 repeat 3.
    // Lists 6 and 7 are each the first of their kind.
    for (int list = 0; list < 8; list++) {
        if (coded.present[list] && !coded.useDefault[list]) {
            if (list < 6) {
                memcpy(result.lists4x4[list], coded.lists4x4[list], 16);
            } else {
                memcpy(result.lists8x8[list - 6], coded.lists8x8[list - 6], 64);
            }
        } else if (!coded.present[list] && list < 6 && list % 3) {
            memcpy(result.lists4x4[list], result.lists4x4[list - 1], 16);
        } else if (!coded.present[list] && fallback) {
            if (list < 6) {
                memcpy(result.lists4x4[list], fallback->lists4x4[list], 16);
            } else {
                memcpy(result.lists8x8[list - 6], fallback->lists8x8[list - 6], 64);
            }
        } else {
            // Also reached by a list that is present but asks for the default, whatever the
            // fallback holds.
            takeDefault(result, list);
        }
    }
    return result;
}

}  // namespace

void h264BuildScaleTables(const H264SeqParamSet& sps, const H264PicParamSet& pps, H264ScaleTables& tables) {
    Matrices matrices;
    // Sets each weight to 16, which stays if neither parameter set brings a matrix.
    memset(&matrices, 16, sizeof matrices);
    if (sps.scalingMatrixPresent) matrices = resolve(sps.scaling, nullptr);
    // Without a sequence matrix the fallback is null, so uncoded lists become the defaults and not
    // the flat 16. Passing `matrices` while assigning to it works because resolve fills a separate
    // result.
    if (pps.scalingMatrixPresent)
        matrices = resolve(pps.scaling, sps.scalingMatrixPresent ? &matrices : nullptr);
    for (int qp = 0; qp < 88; qp++) {
        for (int list = 0; list < 6; list++) {
            for (int i = 0; i < 16; i++) {
                // The product is formed before the shift. At qp 28, weight 16 and position 0 this
                // is 16 * 16 << 4 = 4096; six steps of qp double the factor.
                tables.scale4x4[list][qp][i] = matrices.lists4x4[list][i] * norm4x4(qp % 6, i) << qp / 6;
            }
        }
        for (int list = 0; list < 2; list++) {
            for (int i = 0; i < 64; i++) {
                tables.scale8x8[list][qp][i] = matrices.lists8x8[list][i] * norm8x8(qp % 6, i) << qp / 6;
            }
        }
    }
}
