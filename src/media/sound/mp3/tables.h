#pragma once

#include <cstdint>

// The tables of ISO/IEC 11172-3 and 13818-3 that no formula gives.
namespace mp3 {

// A Huffman table's symbols in ascending order of their codes: two hexadecimal digits (x, y), in tables 32
// and 33 one (v w x y). A capital letter gives the length of the codes that follow, A for 1 to S for 19. Each
// table is a complete code, so the codes follow from their lengths.
struct CodeList {
    int table;
    const char* symbols;
};
constexpr int kCodeListCount = 17;
extern const CodeList kCodeLists[kCodeListCount];

// Where the scale-factor bands begin and end: lines of a long block, and of one window of a short one.
struct BandEdges {
    uint16_t longs[23];
    uint16_t shorts[14];
};
const BandEdges& bandEdges(int sampleRate);

// The first half, times 65536. D[512 - i] is D[i] where i is a multiple of 64, else -D[i].
extern const int32_t kSynthesisWindow[257];

}  // namespace mp3
