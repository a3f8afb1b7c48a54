#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "bitmap/codecs/codecs.h"

// The first image of a GIF file, on a background of the size of the file's screen.
class GifDecoder {
  public:
    explicit GifDecoder(ImageBytes file) : rest_(file) {}  // which has the signature

    bool readHeader();
    ImageSize size() const { return screen_; }
    bool decodeFirstImage(BitmapSurface* out);  // where its data end or are damaged the background stays

  private:
    struct Image {
        int32_t left, top, width, height;
        bool interlaced;
    };

    const uint8_t* take(size_t count);  // null: the file ends before
    bool readColors(uint8_t flags);
    bool readExtension();
    std::vector<uint8_t> readSubBlocks();
    void paint(const Image& image, const uint8_t* indexes, size_t count, BitmapSurface* out) const;
    uint32_t color(uint32_t index) const;

    ImageBytes rest_;
    ImageSize screen_;
    uint8_t background_ = 0;
    int32_t transparent_ = -1;
    uint32_t indexMask_ = 255;
    std::array<uint32_t, 256> colors_ = {};
};
