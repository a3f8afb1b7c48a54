/*
 * Gives the contexts their starting states from a table and the clamped qp, and assembles the
 * coder's last words bytewise.
 */
#include "media/h264/entropy/cabac_engine.h"

#include <algorithm>

void H264CabacEngine::startContexts(int table, int qp) {
    qp = std::clamp(qp, 0, 51);
    for (unsigned i = 0; i < kH264CabacContexts; i++) {
        H264CabacStart start = kH264CabacStart[table][i];
        int state = std::clamp((start.slope * qp >> 4) + start.offset, 1, 126);
        states[i] = uint8_t(state < 64 ? (63 - state) * 2 : (state - 64) * 2 + 1);
    }
}

uint64_t H264CabacCoder::lastWord(const uint8_t* from, ptrdiff_t count) {
    uint64_t word = 0;
    // A count of zero or less reads no byte and gives 0.
    for (int i = 0; i < 8; i++) word = word << 8 | (i < count ? from[i] : 0);
    return word;
}
