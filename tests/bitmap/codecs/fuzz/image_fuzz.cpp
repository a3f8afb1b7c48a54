// Any bytes as a picture. The last byte is the strength of deblocking.
#include <zlib.h>

#include <cstdlib>
#include <cstring>
#include <vector>

#include "bitmap/codecs/codecs.h"
#include "raster/bitmap_surface.h"

// A PNG decoder stops at the first wrong sum, so changed chunks get the right one.
static void mendSums(std::vector<uint8_t>& file) {
    for (size_t at = 8; at + 12 <= file.size();) {
        uint32_t word;
        std::memcpy(&word, &file[at], 4);
        const size_t length = __builtin_bswap32(word);
        if (length > file.size() - at - 12) return;
        word = __builtin_bswap32(crc32_z(0, &file[at + 4], length + 4));
        std::memcpy(&file[at + 8 + length], &word, 4);
        at += length + 12;
    }
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t length) {
    if (!length) return 0;
    std::vector<uint8_t> file(data, data + length);
    if (imageKind(file) == ImageKind::kPng) mendSums(file);
    const ImageSize size = imageSize(file);
    if (size.width * size.height > 1 << 16) return 0;  // would only make the search slow
    BitmapSurface picture;
    const bool isDecoded = decodeImage(file, &picture, {.deblocking = data[length - 1] * 16u});
    if (isDecoded && (picture.width != size.width || picture.height != size.height)) std::abort();
    return 0;
}
