/*
 * Parses a frame header in two stages: plain bits first, then fields coded with the arithmetic
 * decoder, which starts at the next byte. That decoder is returned standing behind the last header
 * field. Fields that a frame does not state keep their values, so inter frames need the object
 * that went through the key frame before them.
 */
#include "media/video/vp6/header.h"

#include "media/bit_reader.h"

namespace vp6 {
namespace {

constexpr int kLatestVersion = 8;  // which brought filter selections, and filter fields in inter frames
constexpr unsigned kEvenOdds = 128;

void readFilterChoice(BoolDecoder& bools, int version, FilterChoice& filter) {
    if (bools.read(kEvenOdds)) {
        filter.mode = FilterChoice::Mode::kByBlock;
        // Older versions state the threshold in steps of 32: 3 read there means 96.
        filter.varianceThreshold = unsigned(bools.readBits(5)) << (version < kLatestVersion ? 5 : 0);
        filter.lengthExponent = bools.readBits(3);
    } else {
        filter.mode = bools.read(kEvenOdds) ? FilterChoice::Mode::kBicubic : FilterChoice::Mode::kBilinear;
    }
    filter.selection = version < kLatestVersion ? kDefaultFilterSelection : bools.readBits(4);
}

bool readKeyFields(BoolDecoder& bools, FrameHeader& header) {
    // Rows come before columns in the data, and declarators are evaluated in this order.
    const int rows = bools.readBits(8), columns = bools.readBits(8);
    bools.readBits(8 + 8 + 2);  // the size to display and how to scale to it
    if (rows != header.rows || columns != header.columns) {
        if (!rows || !columns) return false;
        header.rows = rows;
        header.columns = columns;
    }
    if (!header.isSimple()) readFilterChoice(bools, header.version, header.filter);
    return true;
}

void readInterFields(BoolDecoder& bools, FrameHeader& header) {
    header.refreshesGolden = bools.read(kEvenOdds);
    if (header.isSimple()) return;
    header.filtersReference = bools.read(kEvenOdds);
    // The bit must still be taken, or every later field would be read out of step.
    if (header.filtersReference) bools.read(kEvenOdds);  // has no meaning
    if (header.version >= kLatestVersion && bools.read(kEvenOdds))
        readFilterChoice(bools, header.version, header.filter);
}

}  // namespace

std::optional<BoolDecoder> FrameHeader::read(std::span<const uint8_t> frame) {
    CodecBitReader bits(frame);
    isKeyFrame = !bits.flag();
    quantiser = int(bits.read(6));
    const bool tokensApart = bits.flag();
    if (isKeyFrame) {
        version = int(bits.read(5));
        profile = int(bits.read(2));
        const bool interlaced = bits.flag();
        if (version > kLatestVersion || interlaced) return std::nullopt;
    } else if (!columns) {
        return std::nullopt;
    }
    tokenPartition.reset();
    // An inter frame does not state its profile, so isSimple() here goes by the last key frame.
    if (tokensApart || isSimple()) tokenPartition = bits.read(16);

    // The plain fields fill whole bytes, so the division is exact: a key frame with an offset has
    // 8 + 8 + 16 bits, and the decoder starts at byte 4.
    BoolDecoder bools(partitionAt(frame, bits.bitPosition() / 8));
    if (!isKeyFrame) {
        readInterFields(bools, *this);
    } else if (!readKeyFields(bools, *this)) {
        return std::nullopt;
    }
    usesHuffman = bools.read(kEvenOdds);
    return bools;
}

}  // namespace vp6
