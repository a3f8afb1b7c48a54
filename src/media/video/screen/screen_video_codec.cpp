/*
 * Decodes two versions of a screen codec that splits the picture into blocks and packs each with
 * zlib. A frame updates the blocks it has data for, and the others keep their pixels from earlier
 * frames. In the second version a block may be sent whole, which also makes it the base for later
 * updates, or as a change that builds on that base and may use it as a dictionary. Pixels are
 * stored as blue, green, red with the bottom row first, and fetchRow turns them into opaque 32-bit
 * rows from the top.
 */
#include "media/video/screen/screen_video_codec.h"

#define ZLIB_CONST
#include <zlib.h>

#include <algorithm>
#include <optional>

#include "foundation/big_endian.h"
#include "media/video/video_format.h"

namespace {

constexpr uint32_t kOpaque = 0xFF000000;

// Colours are 0xRRGGBB. There are 128 because an index has seven bits; the eighth marks a colour
// that is spelt out.
constexpr std::array<uint32_t, 128> kDefaultPalette = {
    0x000000, 0x333333, 0x666666, 0x999999, 0xCCCCCC, 0xFFFFFF, 0x330000, 0x660000, 0x990000, 0xCC0000,
    0xFF0000, 0x003300, 0x006600, 0x009900, 0x00CC00, 0x00FF00, 0x000033, 0x000066, 0x000099, 0x0000CC,
    0x0000FF, 0x333300, 0x666600, 0x999900, 0xCCCC00, 0xFFFF00, 0x003333, 0x006666, 0x009999, 0x00CCCC,
    0x00FFFF, 0x330033, 0x660066, 0x990099, 0xCC00CC, 0xFF00FF, 0xFFFF33, 0xFFFF66, 0xFFFF99, 0xFFFFCC,
    0xFF33FF, 0xFF66FF, 0xFF99FF, 0xFFCCFF, 0x33FFFF, 0x66FFFF, 0x99FFFF, 0xCCFFFF, 0xCCCC33, 0xCCCC66,
    0xCCCC99, 0xCCCCFF, 0xCC33CC, 0xCC66CC, 0xCC99CC, 0xCCFFCC, 0x33CCCC, 0x66CCCC, 0x99CCCC, 0xFFCCCC,
    0x999933, 0x999966, 0x9999CC, 0x9999FF, 0x993399, 0x996699, 0x99CC99, 0x99FF99, 0x339999, 0x669999,
    0xCC9999, 0xFF9999, 0x666633, 0x666699, 0x6666CC, 0x6666FF, 0x663366, 0x669966, 0x66CC66, 0x66FF66,
    0x336666, 0x996666, 0xCC6666, 0xFF6666, 0x333366, 0x333399, 0x3333CC, 0x3333FF, 0x336633, 0x339933,
    0x33CC33, 0x33FF33, 0x663333, 0x993333, 0xCC3333, 0xFF3333, 0x003366, 0x336600, 0x660033, 0x006633,
    0x330066, 0x663300, 0x336699, 0x669933, 0x993366, 0x339966, 0x663399, 0x996633, 0x6699CC, 0x99CC66,
    0xCC6699, 0x66CC99, 0x9966CC, 0xCC9966, 0x99CCFF, 0xCCFF99, 0xFF99CC, 0x99FFCC, 0xCC99FF, 0xFFCC99,
    0x111111, 0x222222, 0x444444, 0x555555, 0xAAAAAA, 0xBBBBBB, 0xDDDDDD, 0xEEEEEE,
};

// Answers how many bytes a whole zlib stream gave.
std::optional<size_t> decompress(std::span<const uint8_t> data, std::span<uint8_t> out) {
    // Goes in as the room in `out` and comes back as the bytes written.
    uLongf length = out.size();
    // Empty data are no fault, but a result of 0 bytes.
    if (data.empty()) return 0;
    if (uncompress(out.data(), &length, data.data(), data.size()) != Z_OK) return std::nullopt;
    return length;
}

// As much as the data give and `out` takes; nothing when they are damaged. With a dictionary they are raw
// deflate data.
size_t inflateSome(std::span<const uint8_t> data, std::span<const uint8_t> dictionary,
                   std::span<uint8_t> out) {
    z_stream stream{};
    if (inflateInit2(&stream, dictionary.empty() ? MAX_WBITS : -MAX_WBITS) != Z_OK) return 0;
    // Raw deflate data carry no header that could ask for a dictionary, so it is set before any
    // input is read.
    if (!dictionary.empty()) inflateSetDictionary(&stream, dictionary.data(), uInt(dictionary.size()));
    stream.next_in = data.data();
    stream.avail_in = uInt(data.size());
    stream.next_out = out.data();
    stream.avail_out = uInt(out.size());
    // Z_OK is enough, so a stream that stops before its end still gives what it holds.
    const int result = inflate(&stream, Z_SYNC_FLUSH);
    inflateEnd(&stream);
    // After an error `out` may be partly written, yet 0 is returned, so that callers clear all of
    // it.
    return result == Z_OK || result == Z_STREAM_END ? out.size() - stream.avail_out : 0;
}

// A start behind the end clears nothing.
void clearFrom(std::span<uint8_t> bytes, size_t start) {
    std::ranges::fill(bytes.subspan(std::min(start, bytes.size())), 0);
}

}  // namespace

// The first byte of a second-version record: bit 0 asks for a dictionary, bit 2 announces a range
// of rows, bits 3 and 4 give the depth. A block is whole when the lowest three bits are all 0. So
// 0x10 is a whole palette block, and 0x15 a primed band of depth 2.
struct ScreenVideoCodec::BlockFormat {
    enum Depth { kTrueColor = 0, kPalette = 2 };

    bool isPrimed() const { return word & 1; }
    bool isBand() const { return word & 4; }
    bool isWhole() const { return !(word & 7); }
    int depth() const { return word >> 3 & 3; }

    uint8_t word;
};

ScreenVideoCodec::ScreenVideoCodec() : palette_(kDefaultPalette) {}

bool ScreenVideoCodec::decode(std::span<const uint8_t> frame) {
    enum Flag : uint8_t { kHasPalette = 1, kHasSecondImage = 2 };
    constexpr size_t kShortestFrame = 7;
    BigEndianReader in(frame);
    const VideoFormat format{in.readU8()};
    const int across = in.readU16(), up = in.readU16();
    // The low 12 bits are the picture's side, the top 4 the block's in steps of 16, less one:
    // 0x3280 means 640 pixels in blocks of 64.
    const Grid grid{((across >> 12) + 1) * 16, across & 0xFFF, ((up >> 12) + 1) * 16, up & 0xFFF};
    if (frame.size() < kShortestFrame || format.frameType() == VideoFormat::kNoFrame || !grid.width ||
        !grid.height)
        return false;
    // Only a new grid discards the blocks; otherwise their pixels must survive, since frames leave
    // out what has not changed.
    if (grid != grid_) rebuild(grid);

    if (format.codec() != VideoCodec::kScreen2) return readBlocks(in, false);
    const uint8_t flags = in.readU8();
    if (flags & kHasPalette) readPalette(in);
    if (!readBlocks(in, true)) return false;
    // The second image is a further pass over the same blocks, on top of the first. It may be
    // announced and yet be absent.
    return !(flags & kHasSecondImage) || !in.remaining() || readBlocks(in, true);
}

void ScreenVideoCodec::rebuild(const Grid& grid) {
    grid_ = grid;
    blocks_.clear();
    for (int y = 0; y < grid.height; y += grid.blockHeight) {
        for (int x = 0; x < grid.width; x += grid.blockWidth) {
            Block& block = blocks_.emplace_back();
            // The last block of a row or column is cut to the picture: 100 pixels in blocks of 64
            // give 64 and 36.
            block.width = std::min(grid.blockWidth, grid.width - x);
            block.height = std::min(grid.blockHeight, grid.height - y);
        }
    }
    // Sized for a full block of three-byte pixels with some to spare: 64 x 64 gives 12832 bytes
    // for 12288. The smallest block, 16 x 16, gives 848, which also holds the 384 bytes of a
    // palette.
    scratch_.resize(size_t(grid.blockWidth * grid.blockHeight * 312 / 100 + 64) & ~15);
}

void ScreenVideoCodec::readPalette(BigEndianReader& in) {
    const uint16_t length = in.readU16();
    // Anything but exactly 384 unpacked bytes leaves the former palette in force, and the frame
    // goes on.
    if (length > in.remaining() || decompress(in.readBytes(length), scratch_) != 3 * palette_.size()) return;
    BigEndianReader colors(scratch_);
    for (uint32_t& color : palette_) color = colors.readU24();
}

bool ScreenVideoCodec::readBlocks(BigEndianReader& in, bool isVersion2) {
    for (Block& block : blocks_) {
        // There is a record for every block, in the order of blocks_; a length of 0 leaves the
        // block as it is. On a failure, blocks already decoded keep their new pixels.
        const std::span<const uint8_t> record = in.readBytes(in.readU16());
        if (in.failed()) return false;
        if (record.empty()) continue;
        if (!(isVersion2 ? decodeVersion2(block, record) : decodeWhole(block, record, false, false)))
            return false;
    }
    return true;
}

bool ScreenVideoCodec::decodeVersion2(Block& block, std::span<const uint8_t> record) {
    BigEndianReader in(record);
    const BlockFormat format{in.readU8()};
    const int firstRow = format.isBand() ? in.readU8() : 0;
    const int rowCount = format.isBand() ? in.readU8() : block.height;
    const bool usesPalette = format.depth() == BlockFormat::kPalette;
    if (in.failed() || (!usesPalette && format.depth() != BlockFormat::kTrueColor)) return false;
    if (format.isWhole()) return decodeWhole(block, in.readRest(), usesPalette, true);

    // A change needs a whole block to build on, and its rows must lie inside the block. With no
    // rows, the first row does not matter.
    if (block.wholePixels.empty() || (rowCount && firstRow + rowCount > block.height)) return false;
    // A band replaces rows of the last whole block, not of what is shown now, so the rows outside
    // it go back to that block. A band without rows does just this.
    if (format.isBand()) block.pixels = block.wholePixels;
    if (!rowCount || !in.remaining()) return true;
    const auto band =
        std::span(block.pixels).subspan(firstRow * block.rowBytes(), rowCount * block.rowBytes());
    decodePrimed(block, in.readRest(), format, band);
    return true;
}

bool ScreenVideoCodec::decodeWhole(Block& block, std::span<const uint8_t> data, bool usesPalette,
                                   bool keepsCopy) {
    const std::optional<size_t> length = decompress(data, scratch_);
    // Damaged data fail the frame, while empty data succeed and change nothing.
    if (!length || !*length) return length.has_value();
    const std::span<const uint8_t> unpacked = std::span(scratch_).first(*length);
    if (!usesPalette) block.pixels.assign(unpacked.begin(), unpacked.end());
    // Brings the block to its full size: true-colour data that fall short are filled up with 0,
    // and any excess is cut off.
    block.pixels.resize(block.rowBytes() * block.height);
    if (usesPalette) {
        // Later palette changes are primed with these packed indices, not with the pixels made
        // from them.
        block.wholePaletteData.assign(unpacked.begin(), unpacked.end());
        expandPalette(unpacked, block.pixels);
    }
    // Only the second version has changes that need the base.
    if (keepsCopy) block.wholePixels = block.pixels;
    return true;
}

// What damaged data do not give is black.
void ScreenVideoCodec::decodePrimed(Block& block, std::span<const uint8_t> data, BlockFormat format,
                                    std::span<uint8_t> band) {
    const bool usesPalette = format.depth() == BlockFormat::kPalette;
    std::span<const uint8_t> dictionary;
    if (format.isPrimed()) {
        // Palette data are primed with palette data where there are some, and with the pixels
        // otherwise.
        dictionary =
            usesPalette && !block.wholePaletteData.empty() ? block.wholePaletteData : block.wholePixels;
    }
    if (usesPalette) {
        // Palette data need a step between, so they are unpacked to scratch_; true colour goes
        // straight into the band.
        expandPalette(std::span(scratch_).first(inflateSome(data, dictionary, scratch_)), band);
    } else {
        clearFrom(band, inflateSome(data, dictionary, band));
    }
}

// A byte is an index; with its top bit set, it and the next hold five bits of each colour.
void ScreenVideoCodec::expandPalette(std::span<const uint8_t> data, std::span<uint8_t> pixels) const {
    BigEndianReader in(data);
    size_t written = 0;
    while (in.remaining() && written < pixels.size()) {
        // With the top bit set `bits` cannot be 0, so 0 is free to mean an index. The bytes 0xFC
        // 0x00 give 0x7C00 << 9 = 0xF80000, a red.
        const uint32_t first = in.readU8(), bits = first & 0x80 ? first << 8 | in.readU8() : 0;
        const uint32_t color =
            bits ? (bits & 0x7C00) << 9 | (bits & 0x3E0) << 6 | (bits & 0x1F) << 3 : palette_[first];
        // Writes blue, green, red. Room is checked once per pixel, so the size of `pixels` must be
        // a multiple of three.
        for (const int shift : {0, 8, 16}) pixels[written++] = uint8_t(color >> shift);
    }
    clearFrom(pixels, written);
}

void ScreenVideoCodec::fetchRow(int x, int y, int count, uint32_t* pixels) const {
    // `y` counts from the top, blocks and their rows from the bottom. With a height of 100 and
    // blocks of 64, row 0 is 99 from the bottom: row 35 of the second row of blocks.
    const int fromBottom = grid_.height - 1 - y;
    const Block* block = &blocks_[fromBottom / grid_.blockHeight * grid_.columns() + x / grid_.blockWidth];
    // Only the first block is entered part way; the following ones start at their left edge. The
    // caller must keep x + count within the picture, or the walk goes on into the next row of
    // blocks.
    for (int inBlock = x % grid_.blockWidth; count; ++block, inBlock = 0) {
        const int run = std::min(count, block->width - inBlock);
        // Blocks that have never had data show as black.
        if (block->pixels.empty()) {
            std::fill_n(pixels, run, kOpaque);
        } else {
            const uint8_t* from =
                &block->pixels[fromBottom % grid_.blockHeight * block->rowBytes() + inBlock * 3];
            for (int i = 0; i < run; ++i, from += 3)
                pixels[i] = kOpaque | from[2] << 16 | from[1] << 8 | from[0];
        }
        pixels += run;
        count -= run;
    }
}
