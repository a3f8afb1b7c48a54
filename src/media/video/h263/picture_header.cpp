/*
 * Reads and writes the fields that open a picture, in the same order both ways. Reading stops with
 * no result at a wrong start code or at a version, size code or type that is not known. On success
 * the reader stands at the first macroblock, and the writer leaves off at the same place.
 */
#include "media/video/h263/picture_header.h"

#include <algorithm>
#include <tuple>

#include "media/video/h263/codes.h"

namespace h263 {
namespace {

constexpr int kStartCode = 1, kStartCodeBits = 17;
constexpr int kLatestVersion = 1;

// The size codes: two that spell the size out, then one for each common size.
constexpr int kByteSizes = 0, kWordSizes = 1, kFirstCommonSize = 2;
// The place in this list plus 2 is the size code, so 3 means 176 x 144. The order is part of the
// format.
constexpr std::pair<int32_t, int32_t> kCommonSizes[] = {
    {352, 288}, {176, 144}, {128, 96}, {320, 240}, {160, 120}};

constexpr int bitsOfSize(int code) {
    return code == kByteSizes ? 8 : 16;
}

}  // namespace

std::optional<PictureHeader> readPictureHeader(CodecBitReader& bits) {
    PictureHeader header;
    if (bits.read(kStartCodeBits) != kStartCode) return std::nullopt;
    header.version = int(bits.read(5));
    if (header.version > kLatestVersion) return std::nullopt;
    header.temporalReference = uint8_t(bits.read(8));

    const int sizeCode = int(bits.read(3));
    // Codes 2 to 6 name common sizes; 7 has no meaning here and is refused.
    if (sizeCode >= kFirstCommonSize + std::ssize(kCommonSizes)) return std::nullopt;
    if (sizeCode >= kFirstCommonSize) {
        std::tie(header.width, header.height) = kCommonSizes[sizeCode - kFirstCommonSize];
    } else {
        header.width = int32_t(bits.read(bitsOfSize(sizeCode)));
        header.height = int32_t(bits.read(bitsOfSize(sizeCode)));
    }

    header.type = H263PictureType(bits.read(2));
    // Two bits can also hold 3, which is no picture type.
    if (header.type > H263PictureType::kDisposable) return std::nullopt;
    header.deblocking = bits.flag();
    // A quantiser of 0 is raised to the finest one.
    header.quantiser = std::max(int(bits.read(5)), kFinestQuantiser);
    while (bits.flag()) bits.skip(8);  // extra information
    return header;
}

void writePictureHeader(BitWriter& bits, const PictureHeader& header) {
    bits.put(kStartCode, kStartCodeBits);
    bits.put(header.version, 5);
    bits.put(header.temporalReference, 8);

    const auto* common = std::ranges::find(kCommonSizes, std::pair(header.width, header.height));
    if (common != std::end(kCommonSizes)) {
        bits.put(kFirstCommonSize + uint32_t(common - kCommonSizes), 3);
    } else {
        // Both sides share one width of field, so the larger decides: 200 x 100 takes 8 bits each,
        // 300 x 200 takes 16.
        const int sizeCode = std::max(header.width, header.height) <= UINT8_MAX ? kByteSizes : kWordSizes;
        bits.put(sizeCode, 3);
        bits.put(header.width, bitsOfSize(sizeCode));
        bits.put(header.height, bitsOfSize(sizeCode));
    }

    bits.put(uint32_t(header.type), 2);
    bits.put(header.deblocking, 1);
    bits.put(header.quantiser, 5);
    // No extra information follows.
    bits.put(0, 1);
}

}  // namespace h263
