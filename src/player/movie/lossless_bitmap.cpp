/*
 * Unpacks a lossless bitmap from its tag into a surface. The header gives format, size and number
 * of colors; one zlib stream then holds the palette, if there is one, followed by the pixels. The
 * size is checked against the length of the data before memory is taken. Pixels of 15 and 32 bits
 * are finally brought into the surface's byte order.
 */
#include "player/movie/lossless_bitmap.h"

#include <zlib.h>

#include <algorithm>
#include <bit>
#include <cstring>

#include "player/movie/tag_reader.h"
#include "raster/bitmap_surface.h"

namespace {

class Inflater {
  public:
    Inflater(const uint8_t* data, uint32_t length) {
        stream_.next_in = const_cast<Bytef*>(data);
        stream_.avail_in = length;
        ready_ = inflateInit(&stream_) == Z_OK;
    }
    ~Inflater() {
        if (ready_) inflateEnd(&stream_);
    }
    Inflater(const Inflater&) = delete;
    Inflater& operator=(const Inflater&) = delete;

    // Fills `out`, with zeros where the data end or are damaged.
    void read(uint8_t* out, uint32_t count) {
        stream_.next_out = out;
        stream_.avail_out = count;
        if (ready_) inflate(&stream_, Z_SYNC_FLUSH);
        // avail_out is what inflate() left unfilled. If 100 bytes were wanted and 60 came, the
        // last 40 are cleared; if the stream could not be set up, all 100 are.
        std::memset(out + count - stream_.avail_out, 0, stream_.avail_out);
    }

  private:
    z_stream stream_ = {};
    bool ready_;
};

uint32_t loadBig32(const uint8_t* p) {
    uint32_t value;
    std::memcpy(&value, p, 4);
    return __builtin_bswap32(value);
}

void readPalette(Inflater& data, uint32_t count, bool withAlpha, BitmapPalette* out) {
    // This is enough for the largest count, 256, with four bytes for each color.
    uint8_t bytes[256 * 4];
    const uint32_t size = withAlpha ? 4 : 3;
    data.read(bytes, count * size);
    out->count = count;
    for (uint32_t i = 0; i < count; ++i) {
        const uint8_t* c = bytes + i * size;
        uint32_t alpha = withAlpha ? c[3] : 255;
        out->colors[i] = alpha << 24 | c[0] << 16 | c[1] << 8 | c[2];
    }
}

// From alpha, red, green, blue as bytes to words. Returns whether a pixel is not opaque.
bool convert32(uint8_t* pixels, size_t count, bool withAlpha) {
    // Without alpha the first byte of a pixel has no meaning, so it is overwritten with 255.
    const uint32_t opaque = withAlpha ? 0 : 0xFF000000;
    // Only the alpha bits are set at the start, so colors do not matter. A single pixel 0x80123456
    // turns this into 0x80000000, which differs from the opaque value.
    uint32_t all = 0xFF000000;
    for (size_t i = 0; i < count; ++i) {
        uint32_t pixel = loadBig32(pixels + 4 * i) | opaque;
        all &= pixel;
        std::memcpy(pixels + 4 * i, &pixel, 4);
    }
    return all != 0xFF000000;
}

}  // namespace

void decodeLosslessBitmap(const uint8_t* bytes, uint32_t length, bool withAlpha, BitmapSurface* out) {
    TagReader header(bytes, 0, length);
    auto format = static_cast<SurfaceFormat>(header.readU8());
    uint32_t width = header.readU16();
    uint32_t height = header.readU16();
    // The byte holds the count less one, so 255 stands for 256 colors. Formats without a palette
    // have no such byte.
    uint32_t colors = format <= kPalette8 ? header.readU8() + 1 : 0;
    if (header.truncated || format > kSurface32 || !width || !height) return;

    // zlib packs at most about a thousand bytes into one. A large bitmap that its data cannot come near to
    // filling is not worth its memory.
    constexpr uint64_t kPacking = 1032, kAlwaysFits = 64 << 20, kTooLarge = uint64_t{1} << 31;
    static constexpr uint8_t kBits[] = {1, 2, 4, 8, 16, 32};
    // Rows are filled up to whole 32-bit words. A width of 5 at 8 bits gives (40 + 31) / 32 = 2
    // words, so 8 bytes a row.
    uint64_t size = (uint64_t{width} * kBits[format] + 31) / 32 * 4 * height;
    // Sizes up to 64 MiB pass whatever the data. Beyond that, 100 KiB of data allow 102400 * 1032
    // bytes, about 100 MiB. The upper limit also makes the later cast to 32 bits exact.
    if (size >= kTooLarge || size > std::max(kAlwaysFits, header.remaining() * kPacking)) return;

    Inflater data(header.here(), header.remaining());
    BitmapPalette palette;
    // The palette must be read first, because the pixels follow it in the same stream.
    if (colors) readPalette(data, colors, withAlpha, &palette);
    if (!out->create(format, width, height, colors ? &palette : nullptr)) return;
    data.read(out->pixels, static_cast<uint32_t>(size));
    if (format == kSurface15) swapByteOrder(out->pixels, size, kSurface15);
    if (format == kSurface32) out->hasAlpha = convert32(out->pixels, size / 4, withAlpha);
}
