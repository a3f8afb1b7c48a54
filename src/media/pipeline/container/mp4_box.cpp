/*
 * Reads box headers, from bytes in memory or from a file that may still be arriving, through one
 * header reader. In memory the reader moves on past each box; in a file a position is asked for,
 * and bytes still to come are told apart from the end.
 */
#include "media/pipeline/container/mp4_box.h"

#include "media/pipeline/container/data_source.h"

namespace {

constexpr uint32_t kShortHeader = 8, kLongHeader = 16;

struct Header {
    FourCc type;
    uint64_t bodySize;
};

std::optional<Header> readHeader(BigEndianReader& in) {
    constexpr uint32_t kSizeFollows = 1;
    const uint32_t shortSize = in.readU32();
    const FourCc type = in.readU32();
    const uint64_t size = shortSize == kSizeFollows ? in.readU64() : shortSize;
    const uint32_t headerSize = shortSize == kSizeFollows ? kLongHeader : kShortHeader;
    // The size counts the header too, so a size of 0 fails here like any other that is smaller
    // than its header.
    if (in.failed() || size < headerSize || size > INT64_MAX) return std::nullopt;
    return Header{type, size - headerSize};
}

}  // namespace

std::optional<Mp4Box> readBox(BigEndianReader& boxes) {
    const std::optional<Header> header = readHeader(boxes);
    if (!header) return std::nullopt;
    return Mp4Box{header->type, BigEndianReader(boxes.readUpTo(header->bodySize))};
}

Mp4FileBox Mp4FileBox::at(MediaDataSource& source, uint64_t position) {
    uint8_t bytes[kLongHeader];
    // Eight bytes are tried first. A size field of 1 makes the header read past them and fail, and
    // only then are sixteen asked for.
    for (const uint32_t size : {kShortHeader, kLongHeader}) {
        if (!source.holds(position, size))
            return {source.willHold(position, size) ? State::kNeedsData : State::kNoMore};
        if (!source.read(position, {bytes, size})) break;
        BigEndianReader in({bytes, size});
        if (const auto header = readHeader(in))
            return {State::kFound, header->type, position + size, header->bodySize};
        if (!in.failed()) break;
    }
    return {State::kNoMore};
}
