#pragma once

#include <cstdint>

// The constant tables of both entropy coders.

constexpr unsigned kH264CabacContexts = 460;

struct H264CabacStart {
    int8_t slope, offset;
};
extern const H264CabacStart kH264CabacStart[4][kH264CabacContexts];  // I slices; cabac_init_idc 0 to 2

// States are pStateIdx * 2 + valMPS. A word holds the less probable part of the four kinds of ranges in 16
// bits each, so that the table can be read before the range is known: the part of kind 0 from bit 55 on.
struct H264CabacLpsTable {
    uint64_t sizes[128];
};
extern const H264CabacLpsTable kH264CabacLps;

struct H264CabacNext {
    uint8_t states[256];  // by state * 2 + 1 for the less probable bin
};
extern const H264CabacNext kH264CabacNext;
extern const uint8_t kH264Significance8x8[2][63];  // context increments: frame, field
extern const uint8_t kH264Last8x8[63];

extern const uint8_t kH264ScanChromaDc[2][8];  // 4:2:0, 4:2:2; row by row, 2 columns

// Block numbers of the bit stream (four to an 8x8 block) to row-by-row numbers.
constexpr uint8_t kH264BlockOrder[16] = {0, 1, 4, 5, 2, 3, 6, 7, 8, 9, 12, 13, 10, 11, 14, 15};

// coded_block_pattern by code number: without chroma, with chroma; inter, intra.
extern const uint8_t kH264CodedBlockPattern[2][2][48];

// A prefix code, found by the zeros before its first 1 and the five bits behind that.
struct H264Vlc {
    static constexpr unsigned kTailBits = 5;
    static constexpr uint8_t kNoCode = 255;  // a value that is too large wherever it is used

    struct Entry {
        uint8_t length = 0, value = kNoCode;
    } entries[16 << kTailBits];

    Entry find(uint32_t nextBits) const {
        // No code needs more than 15 zeros, but some consist of zeros alone.
        unsigned zeros = unsigned(__builtin_clz(nextBits | 0x10000));
        return entries[(zeros << kTailBits) + (nextBits << zeros << 1 >> (32 - kTailBits))];
    }
};

// coeff_token (value: TotalCoeff * 4 + TrailingOnes) for nC 0 and 1, 2 and 3, 4 to 7, 8 and more, and for the
// chroma DC blocks of 4:2:0 and 4:2:2; total_zeros for 4x4 blocks and both kinds of chroma DC, by TotalCoeff;
// run_before by zerosLeft, where 7 stands for all above 6; with none left, 0 takes no bits.
struct H264VlcTables {
    H264Vlc coeffToken[6];
    H264Vlc totalZeros[3][16];
    H264Vlc runBefore[8];
};
extern const H264VlcTables kH264Vlc;
