#pragma once

#include <cstdint>
#include <span>

struct BitmapSurface;

// JPEG, PNG and GIF files, from bytes that nobody has checked to 32-bit premultiplied pixels. Of a file that
// ends early there is shown what has come. Nothing here needs a player or keeps any state.

using ImageBytes = std::span<const uint8_t>;

enum class ImageKind { kJpeg, kPng, kGif };
ImageKind imageKind(ImageBytes file);  // JPEG is what has neither of the other signatures

struct ImageSize {
    int32_t width = 0, height = 0;

    // A few bytes can claim any size.
    bool isDecodable() const {
        return width > 0 && height > 0 && width <= 32767 && height <= 32767 && width * height <= 1 << 26;
    }
};
ImageSize imageSize(ImageBytes file);  // 0 by 0: the header is bad, or the size not decodable

// What movies keep beside a JPEG picture.
struct JpegExtras {
    ImageBytes tables = {};   // a stream of tables that the picture may lack
    ImageBytes alpha = {};    // a zlib stream of one byte for each pixel, whose colours are premultiplied
    uint32_t deblocking = 0;  // 8.8; 0: only as far as the picture itself asks
};

// `out` is empty, and stays so when the answer is false.
bool decodeImage(ImageBytes file, BitmapSurface* out, const JpegExtras& extras = {});
