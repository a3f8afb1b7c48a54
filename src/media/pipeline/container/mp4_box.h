#pragma once

#include <optional>

#include "foundation/big_endian.h"

class MediaDataSource;

// An MP4 file is boxes in boxes. Each begins with its size and four letters for its type.

using FourCc = uint32_t;

constexpr FourCc fourCc(const char (&letters)[5]) {
    FourCc code = 0;
    for (int i = 0; i < 4; ++i) code = code << 8 | uint8_t(letters[i]);
    return code;
}

struct Mp4Box {
    FourCc type;
    BigEndianReader body;
};

// The next box of those in memory, cut to what is there. Nothing at the end of the list, which a size of 0
// and an impossible one are too.
std::optional<Mp4Box> readBox(BigEndianReader& boxes);

// A box at the top of a file.
struct Mp4FileBox {
    enum class State { kFound, kNeedsData, kNoMore };
    static Mp4FileBox at(MediaDataSource& source, uint64_t position);

    uint64_t end() const { return bodyOffset + bodySize; }

    State state;
    FourCc type = 0;
    uint64_t bodyOffset = 0, bodySize = 0;
};
