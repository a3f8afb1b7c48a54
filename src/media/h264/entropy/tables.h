#pragma once

#include <cstdint>

// The constant tables of both entropy coders.

constexpr unsigned kH264CabacContexts = 460;

struct H264CabacStart {
    int8_t slope, offset;
};
extern const H264CabacStart kH264CabacStart[4][kH264CabacContexts];  // I slices; cabac_init_idc 0 to 2

// The less probable part of a range, by pStateIdx and the range's upper bits.
struct H264CabacLps {
    uint8_t size, shift;
    uint16_t range;  // size << shift: the range that follows
};
struct H264CabacLpsTable {
    H264CabacLps entries[64][4];
};
extern const H264CabacLpsTable kH264CabacLps;

struct H264CabacNext {
    uint8_t states[2][128];  // pStateIdx * 2 + valMPS, after the more and the less probable bin
};
extern const H264CabacNext kH264CabacNext;
extern const uint8_t kH264Significance8x8[2][63];  // context increments: frame, field
extern const uint8_t kH264Last8x8[63];

extern const uint8_t kH264ScanChromaDc[2][8];  // 4:2:0, 4:2:2; row by row, 2 columns

// Block numbers of the bit stream (four to an 8x8 block) to row-by-row numbers.
constexpr uint8_t kH264BlockOrder[16] = {0, 1, 4, 5, 2, 3, 6, 7, 8, 9, 12, 13, 10, 11, 14, 15};

// coded_block_pattern by code number: without chroma, with chroma; inter, intra.
extern const uint8_t kH264CodedBlockPattern[2][2][48];

// A prefix code, found by the zeros before its first 1 and the three bits behind that.
struct H264Vlc {
    struct Entry {
        uint8_t length, value;  // length 0: no code
    } entries[128];
};

// coeff_token (value: TotalCoeff * 4 + TrailingOnes) for nC 0 and 1, 2 and 3, 4 to 7, and for the chroma DC
// blocks of 4:2:0 and 4:2:2; total_zeros for 4x4 blocks and both kinds of chroma DC, by TotalCoeff;
// run_before by zerosLeft, where 7 stands for all above 6.
struct H264VlcTables {
    H264Vlc coeffToken[5];
    H264Vlc totalZeros[3][16];
    H264Vlc runBefore[8];
};
extern const H264VlcTables& kH264Vlc;
