#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "bitmap/codecs/codecs.h"

// A PNG file. A chunk that is cut off or has a wrong sum ends it; the rows that its data do not reach then
// have samples of 0. Of 16-bit samples the high byte counts.
class PngDecoder {
  public:
    explicit PngDecoder(ImageBytes file) : rest_(file.subspan(8)) {}  // which has the signature

    bool readHeader();
    ImageSize size() const { return size_; }
    bool decode(BitmapSurface* out);

  private:
    enum ColorType : uint8_t { kGray = 0, kRgb = 2, kPalette = 3, kGrayAlpha = 4, kRgba = 6 };
    struct Chunk {
        uint32_t type;
        ImageBytes data;
    };
    // The picture, or one of the seven lattices of an interlaced one.
    struct Pass {
        int32_t left, top, stepX, stepY;
        int32_t width = 0, height = 0;
        size_t rowBytes = 0;  // without the filter's number in front
    };

    bool readChunk(Chunk* out);
    bool takeChunk(const Chunk& chunk);
    bool readPalette(ImageBytes data);
    bool readTransparency(ImageBytes data);
    bool readGamma(ImageBytes data);
    std::vector<Pass> passes() const;
    bool inflateData(uint8_t* out, size_t size) const;
    void decodePass(const Pass& pass, uint8_t* rows, BitmapSurface* out) const;
    void unpackRow(const uint8_t* samples, uint32_t* colors, int32_t count) const;
    void finishColors(uint32_t* colors, int32_t count) const;
    bool isIndexed() const { return channels_ == 1; }  // greys are a palette too
    uint32_t gray(uint32_t sample) const;

    ImageBytes rest_;
    ImageSize size_;
    uint8_t colorType_ = kGray, bitDepth_ = 8, channels_ = 1;
    bool interlaced_ = false, hasAlpha_ = false, hasPalette_ = false;
    uint32_t colorKey_ = 0;  // the opaque colour that stands for none; 0: there is no such
    std::array<uint32_t, 256> palette_ = {};
    std::array<uint8_t, 256> gamma_ = {};  // counts when its last entry is not 0
    std::vector<ImageBytes> data_;
};
