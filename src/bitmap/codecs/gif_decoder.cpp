/*
 * Decodes the first image of a GIF onto a 32-bit surface the size of the file's screen. Reading
 * goes through take(), which moves rest_ forward, so calls have to follow the order of the file:
 * readHeader() first, then decodeFirstImage(). That one passes over the extensions, joins the
 * image's sub-blocks, has expand() turn the codes into colour indexes, and leaves it to paint() to
 * look these up and place them. Damaged or short image data give fewer indexes, not a failure.
 */
#include "bitmap/codecs/gif_decoder.h"

#include <algorithm>
#include <cstring>
#include <memory>

#include "bitmap/data/pixel.h"
#include "raster/bitmap_surface.h"

namespace {

constexpr uint8_t kExtension = 0x21, kImage = 0x2C, kGraphicControl = 0xF9;
constexpr uint8_t kHasColors = 0x80, kInterlaced = 0x40;
constexpr int kLongestCode = 12;
constexpr uint32_t kCodes = 1 << kLongestCode;
constexpr size_t kPiece = 16;                 // strings are copied in pieces of that size
constexpr size_t kOverrun = kCodes + kPiece;  // what the last string may write beyond the end

int32_t loadLittle16(const uint8_t* p) {
    return p[0] | p[1] << 8;
}

// LZW. Each string of the table has been written once before, so the table only says where. Gives how many
// indexes there were, `most` at most.
size_t expand(std::vector<uint8_t> data, int codeSize, uint8_t* out, size_t most) {
    struct String {
        uint32_t start, length;
    };
    String table[kCodes], previous = {0, 0};
    const size_t bitCount = data.size() * 8;
    // Each code is loaded as four bytes from the byte it begins in, so the last ones reach beyond
    // the data. bitCount is taken before, so the padding is not read as codes.
    data.resize(data.size() + sizeof(uint32_t));
    const uint32_t clear = 1u << codeSize, end = clear + 1;
    uint32_t next = clear + 2, written = 0;
    int width = codeSize + 1;
    for (size_t bit = 0; written < most && bit + width <= bitCount;) {
        uint32_t code;
        std::memcpy(&code, &data[bit / 8], sizeof code);
        // At most 7 bits to drop and 12 to keep: 19 of the 32 loaded.
        code = code >> bit % 8 & ((1u << width) - 1);
        bit += width;
        if (code == clear) {
            next = clear + 2;
            width = codeSize + 1;
            // Length 0 means no previous string, so the next code adds no entry.
            previous.length = 0;
            continue;
        }
        if (code == end || (code >= next && !previous.length)) break;

        uint8_t* const to = out + written;
        uint32_t length = 1;
        if (code < clear) {
            *to = uint8_t(code);
        } else {
            const String known = code < next ? table[code] : previous;
            length = known.length;
            // Whole pieces also write up to 15 bytes after the string, which the next string
            // overwrites. The source string ends at `to` at the latest, so no piece destroys what
            // a later one copies.
            for (uint32_t i = 0; i < length; i += kPiece) std::memmove(to + i, out + known.start + i, kPiece);
            // A code that has no entry yet stands for the previous string and its own first index
            // again: after 3 5 it gives 3 5 3.
            if (code >= next) to[length++] = *to;
        }
        if (previous.length && next < kCodes) {  // a full table stays as it is
            // Strings lie in `out` without gaps, so one index more than the previous string takes
            // in the first of the string just written.
            table[next++] = {previous.start, previous.length + 1};
            // With codeSize 2 the entries begin at 6 and codes have 3 bits; once 7 is filled, next
            // is 8 and codes get 4.
            if (next >= 1u << width && width < kLongestCode) ++width;
        }
        previous = {written, length};
        written += length;
    }
    return std::min<size_t>(written, most);
}

}  // namespace

const uint8_t* GifDecoder::take(size_t count) {
    if (count > rest_.size()) return nullptr;
    const uint8_t* bytes = rest_.data();
    rest_ = rest_.subspan(count);
    return bytes;
}

bool GifDecoder::readHeader() {
    const uint8_t* header = take(13);
    if (!header) return false;
    screen_ = {loadLittle16(header + 6), loadLittle16(header + 8)};
    background_ = header[11];
    return screen_.isDecodable() && readColors(header[10]);
}

bool GifDecoder::readColors(uint8_t flags) {
    if (!(flags & kHasColors)) return true;
    const uint32_t count = 2 << (flags & 7);
    const uint8_t* rgb = take(3 * count);
    if (!rgb) return false;
    // An image's own colours replace the screen's completely, also where there are fewer of them.
    colors_ = {};
    for (uint32_t i = 0; i < count; ++i, rgb += 3) colors_[i] = makePixel(0, rgb[0], rgb[1], rgb[2]);
    // The count is a power of two, so the mask wraps indexes that are too large: with 4 colours, 5
    // becomes 1.
    indexMask_ = count - 1;
    return true;
}

// The whole ones up to the empty one, joined.
std::vector<uint8_t> GifDecoder::readSubBlocks() {
    std::vector<uint8_t> joined;
    for (const uint8_t* length; (length = take(1)) && *length;) {
        if (const uint8_t* bytes = take(*length)) {
            joined.insert(joined.end(), bytes, bytes + *length);
        } else {
            // Ends the loop, as the next take() finds nothing. Otherwise the bytes of the cut
            // block would be read as lengths.
            rest_ = {};
        }
    }
    return joined;
}

bool GifDecoder::readExtension() {
    const uint8_t* label = take(1);
    if (!label) return false;
    if (*label == kGraphicControl) {
        const uint8_t* block = take(5);
        if (!block || block[0] != 4) return false;
        if (block[1] & 1) transparent_ = block[4];
    }
    readSubBlocks();
    return true;
}

uint32_t GifDecoder::color(uint32_t index) const {
    // Without a transparent colour transparent_ is -1, which no index equals.
    return int32_t(index) == transparent_ ? 0 : colors_[index] | kOpaque;
}

bool GifDecoder::decodeFirstImage(BitmapSurface* out) {
    const uint8_t* kind;
    while ((kind = take(1)) && *kind == kExtension) {
        if (!readExtension()) return false;
    }
    const uint8_t* place = kind && *kind == kImage ? take(9) : nullptr;
    if (!place || !readColors(place[8]) || !out->create(kSurface32, screen_.width, screen_.height))
        return false;
    out->hasAlpha = transparent_ >= 0;
    const Image image{loadLittle16(place), loadLittle16(place + 2), loadLittle16(place + 4),
                      loadLittle16(place + 6), (place[8] & kInterlaced) != 0};

    const size_t most = std::min<size_t>(size_t(image.width) * image.height, 1 << 26);
    const std::unique_ptr<uint8_t[]> indexes(new (std::nothrow) uint8_t[most + kOverrun]);
    if (!indexes) return false;
    const uint8_t* codeSize = take(1);
    const bool isReadable = codeSize && *codeSize < kLongestCode;
    paint(image, indexes.get(), isReadable ? expand(readSubBlocks(), *codeSize, indexes.get(), most) : 0,
          out);
    return true;
}

void GifDecoder::paint(const Image& image, const uint8_t* indexes, size_t count, BitmapSurface* out) const {
    auto* const pixels = reinterpret_cast<uint32_t*>(out->pixels);
    const size_t area = size_t(screen_.width) * screen_.height;
    // The background can be left out only if the indexes reach every pixel, so a short count
    // brings it back.
    const bool coversScreen = !image.left && !image.top && image.width == screen_.width && count == area;
    if (!coversScreen || image.height != screen_.height) std::fill_n(pixels, area, color(background_));

    uint32_t colors[256];
    for (uint32_t i = 0; i < 256; ++i) colors[i] = color(i & indexMask_);
    struct Pass {
        int32_t first, step;
    };
    // The first is for plain images, the other four for interlaced ones: 10 rows come as 0 8, 4, 2
    // 6, 1 3 5 7 9.
    constexpr Pass kPasses[] = {{0, 1}, {0, 8}, {4, 8}, {2, 4}, {1, 2}};
    for (const Pass& pass : image.interlaced ? std::span(kPasses + 1, 4) : std::span(kPasses, 1)) {
        for (int32_t row = pass.first; row < image.height; row += pass.step) {
            const auto given = int32_t(std::min<size_t>(count, image.width));
            const int32_t y = image.top + row;
            // Negative when the image begins right of the screen, and then nothing is drawn. The
            // indexes are still used up below, so later rows stay in step.
            const int32_t shown = y < screen_.height ? std::min(given, screen_.width - image.left) : 0;
            const size_t start = size_t(y) * screen_.width + image.left;
            for (int32_t x = 0; x < shown; ++x) pixels[start + x] = colors[indexes[x]];
            indexes += given;
            count -= given;
        }
    }
}
