#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

class BigEndianReader;

// Screen video: a grid of blocks, of which each frame carries the changed ones, packed with zlib and without
// loss. Version 2 adds a palette, blocks that change in some rows only, and blocks that are packed against
// what they held when they were last sent whole. Rows and the grid count from the bottom.
class ScreenVideoCodec {
  public:
    ScreenVideoCodec();

    // A frame from its VideoFormat byte on. When it is refused half way, the blocks before stay changed.
    bool decode(std::span<const uint8_t> frame);

    int width() const { return grid_.width; }
    int height() const { return grid_.height; }
    // 0xAARRGGBB, rows from the top. Blocks that never came are black. Several threads may read at once.
    void fetchRow(int x, int y, int count, uint32_t* pixels) const;

  private:
    using Bytes = std::vector<uint8_t>;

    struct Grid {
        bool operator==(const Grid&) const = default;
        int columns() const { return (width + blockWidth - 1) / blockWidth; }

        int blockWidth = 0, width = 0, blockHeight = 0, height = 0;
    };
    struct Block {
        size_t rowBytes() const { return size_t(width) * 3; }

        int width = 0, height = 0;
        Bytes pixels;                         // blue, green, red; empty until it has come
        Bytes wholePixels, wholePaletteData;  // as it was last sent without reference to itself
    };
    struct BlockFormat;

    void rebuild(const Grid& grid);
    void readPalette(BigEndianReader& in);
    bool readBlocks(BigEndianReader& in, bool isVersion2);
    bool decodeVersion2(Block& block, std::span<const uint8_t> record);
    bool decodeWhole(Block& block, std::span<const uint8_t> data, bool usesPalette, bool keepsCopy);
    void decodePrimed(Block& block, std::span<const uint8_t> data, BlockFormat format,
                      std::span<uint8_t> band);
    void expandPalette(std::span<const uint8_t> data, std::span<uint8_t> pixels) const;

    Grid grid_;
    std::vector<Block> blocks_;
    std::array<uint32_t, 128> palette_;  // 0xRRGGBB
    Bytes scratch_;                      // room for any one block's data
};
