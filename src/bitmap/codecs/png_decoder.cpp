/*
 * Decodes a PNG to premultiplied 32-bit pixels. readHeader() takes the first chunk and has to
 * succeed before decode(), which collects the other chunks, inflates all image data into one
 * buffer and goes through it pass by pass. In each pass the rows are unfiltered in place, unpacked
 * to 8 bits a channel and, if needed, corrected for gamma and transparency. Indexed pictures get
 * that correction once, in the palette, so their rows are only looked up.
 */
#include "bitmap/codecs/png_decoder.h"

#include <emmintrin.h>
#include <zlib.h>

#include <bit>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <memory>

#include "bitmap/data/pixel.h"
#include "foundation/numbers.h"
#include "raster/bitmap_surface.h"

namespace {

// Takes characters as well as bytes and is constexpr, so chunk names can be case labels. The bytes
// 0, 0, 1, 2 give 258.
constexpr uint32_t loadBig32(const auto* p) {
    return makePixel(uint8_t(p[0]), uint8_t(p[1]), uint8_t(p[2]), uint8_t(p[3]));
}

// --- Row filters. A pixel of up to eight bytes is one vector of 16-bit lanes

constexpr size_t kOverread = 8;
using Lanes = int16_t __attribute__((vector_size(16)));

Lanes loadPixel(const uint8_t* bytes) {
    return Lanes(_mm_unpacklo_epi8(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(bytes)), __m128i{}));
}

// With p = left + up - corner, the distance from p to left is |up - corner|, and so on, so p
// itself is not needed. Ties go to left, then up. For left 10, up 20, corner 12 the distances are
// 8, 2 and 6, which picks up.
Lanes paeth(Lanes left, Lanes up, Lanes corner) {
    auto magnitude = [](Lanes v) { return Lanes(_mm_max_epi16(__m128i(v), __m128i(-v))); };
    const Lanes toLeft = magnitude(up - corner), toUp = magnitude(left - corner);
    const Lanes toCorner = magnitude((up - corner) + (left - corner));
    const Lanes nearest = Lanes(_mm_min_epi16(__m128i(toUp), __m128i(toCorner)));
    return toLeft > nearest ? (toUp > toCorner ? corner : up) : left;
}

template <size_t pixelBytes>
void unfilter(uint8_t filter, uint8_t* row, const uint8_t* above, size_t size) {
    auto addPrediction = [=](auto predict) {
        // What lies left of the row counts as zero.
        Lanes left = {}, corner = {}, next = loadPixel(row);
        for (size_t i = 0; i < size; i += pixelBytes) {
            const Lanes up = loadPixel(above + i);
            // Sums wrap at 256: a filtered byte of 110 with a prediction of 150 gives 4. The
            // result stays in `left` for the next pixel, which is predicted from finished values.
            left = (next + predict(left, up, corner)) & 255;
            corner = up;
            next = loadPixel(row + i + pixelBytes);
            const int64_t bytes = _mm_cvtsi128_si64(_mm_packus_epi16(__m128i(left), __m128i(left)));
            std::memcpy(row + i, &bytes, pixelBytes);
        }
    };
    // Filter 0, like any unknown one, leaves the row as it is.
    switch (filter) {
        case 1:
            return addPrediction([](Lanes left, Lanes, Lanes) { return left; });
        case 2:
            return addPrediction([](Lanes, Lanes up, Lanes) { return up; });
        case 3:
            // The lanes have 16 bits, so the sum keeps its carry: 200 and 101 give 150.
            return addPrediction([](Lanes left, Lanes up, Lanes) { return (left + up) >> 1; });
        case 4:
            return addPrediction([](Lanes left, Lanes up, Lanes corner) { return paeth(left, up, corner); });
    }
}

using Unfilter = void (*)(uint8_t filter, uint8_t* row, const uint8_t* above, size_t size);
// Indexed by the bytes of a pixel, where depths below 8 count as one byte. The header check lets
// no combination through that leads to a null.
constexpr Unfilter kUnfilterByPixelBytes[] = {nullptr, unfilter<1>, unfilter<2>, unfilter<3>, unfilter<4>,
                                              nullptr, unfilter<6>, nullptr,     unfilter<8>};

}  // namespace

// --- Chunks

bool PngDecoder::readChunk(Chunk* out) {
    constexpr size_t kFrame = 12;  // length, type and sum
    if (rest_.size() < kFrame) return false;
    const size_t length = loadBig32(rest_.data());
    // The test above keeps the subtraction from wrapping. The sum covers type and data but not the
    // length, hence 4 bytes more than the data.
    if (length > rest_.size() - kFrame || crc32_z(0, &rest_[4], length + 4) != loadBig32(&rest_[length + 8]))
        return false;
    *out = {loadBig32(&rest_[4]), rest_.subspan(8, length)};
    rest_ = rest_.subspan(length + kFrame);
    // The end chunk answers false just as a damaged or cut-off one does, so decode() goes on with
    // whatever came before.
    return out->type != loadBig32("IEND");
}

bool PngDecoder::readHeader() {
    constexpr struct {
        uint8_t channels, bitDepths;  // the allowed ones, added up
    } kColorTypes[] = {{1, 31}, {}, {3, 24}, {1, 15}, {2, 24}, {}, {4, 24}};
    Chunk chunk;
    if (!readChunk(&chunk) || chunk.type != loadBig32("IHDR") || chunk.data.size() != 13) return false;
    const uint8_t* header = chunk.data.data();
    size_ = {int32_t(loadBig32(header)), int32_t(loadBig32(header + 4))};
    bitDepth_ = header[8];
    colorType_ = header[9];
    // A depth has to be a single bit, or else 3 would pass as 1 + 2. Colour types 1 and 5 allow no
    // depth and are refused by the mask.
    if (colorType_ > kRgba || !std::has_single_bit(bitDepth_) ||
        !(kColorTypes[colorType_].bitDepths & bitDepth_))
        return false;
    channels_ = kColorTypes[colorType_].channels;
    hasAlpha_ = colorType_ == kGrayAlpha || colorType_ == kRgba;
    interlaced_ = header[12];
    return size_.isDecodable() && header[10] == 0 && header[11] == 0 && header[12] <= 1;
}

bool PngDecoder::takeChunk(const Chunk& chunk) {
    switch (chunk.type) {
        case loadBig32("PLTE"):
            return readPalette(chunk.data);
        case loadBig32("tRNS"):
            return readTransparency(chunk.data);
        case loadBig32("gAMA"):
            return readGamma(chunk.data);
        case loadBig32("IDAT"):
            // Only noted here: the pieces form one compressed stream, wherever it was cut.
            data_.push_back(chunk.data);
    }
    return true;
}

bool PngDecoder::readPalette(ImageBytes data) {
    if (data.size() % 3 || data.size() > 3 * palette_.size()) return false;
    // This also resets the alpha of every entry, so transparency for the palette counts only if it
    // comes later.
    palette_ = {};
    for (size_t i = 0; i < data.size(); i += 3)
        palette_[i / 3] = makePixel(255, data[i], data[i + 1], data[i + 2]);
    return hasPalette_ = true;
}

// Of a sample of 8 bits or fewer.
uint32_t PngDecoder::gray(uint32_t sample) const {
    const uint32_t white = (1u << std::min<int>(bitDepth_, 8)) - 1;
    // Spreads the sample over 0 to 255: at 2 bits the factor is 85, and 2 becomes 170. decode()
    // also asks for samples beyond white, and the mask keeps those from spilling into the next
    // channel.
    return kOpaque | (sample * (255 / white) & 255) * 0x010101;
}

bool PngDecoder::readTransparency(ImageBytes data) {
    hasAlpha_ = true;
    // Pixels of 16 bits keep just their high byte, so the key must be cut the same way to match:
    // 0x1234 is compared as 0x12. Smaller depths have their value in the low byte.
    const size_t byte = bitDepth_ == 16 ? 0 : 1;  // of each 16-bit value
    if (colorType_ == kPalette) {
        if (data.size() > palette_.size()) return false;
        for (size_t i = 0; i < data.size(); ++i)
            palette_[i] = (palette_[i] & ~kOpaque) | uint32_t{data[i]} << 24;
    } else if (colorType_ == kGray) {
        if (data.size() != 2) return false;
        colorKey_ = gray(data[byte]);
    } else if (colorType_ == kRgb) {
        if (data.size() != 6) return false;
        colorKey_ = makePixel(255, data[byte], data[2 + byte], data[4 + byte]);
    }
    return true;
}

bool PngDecoder::readGamma(ImageBytes data) {
    if (data.size() != 4) return false;
    const double gamma = loadBig32(data.data()) / 100000.0 * 2.2;
    for (int i = 0; i < 256; ++i)
        gamma_[i] = gamma ? uint8_t(truncToInt(std::pow(i / 256.0, 1 / gamma) * 255)) : 0;
    return true;
}

// --- Pixels

std::vector<PngDecoder::Pass> PngDecoder::passes() const {
    std::vector<Pass> all = {{0, 0, 1, 1}};
    if (interlaced_)
        all = {{0, 0, 8, 8}, {4, 0, 8, 8}, {0, 4, 4, 8}, {2, 0, 4, 4},
               {0, 2, 2, 4}, {1, 0, 2, 2}, {0, 1, 1, 2}};
    for (Pass& pass : all) {
        // Rounded up, as a started step still has a pixel: from column 4 in steps of 8, a width of
        // 5 gives one and a width of 4 none.
        pass.width = (size_.width - pass.left + pass.stepX - 1) / pass.stepX;
        // A pass without columns has no rows in the data either, not even their filter bytes.
        pass.height = pass.width ? (size_.height - pass.top + pass.stepY - 1) / pass.stepY : 0;
        // Rounding before multiplying is exact, since depths below 8 come with one channel only.
        pass.rowBytes = size_t(pass.width * bitDepth_ + 7) / 8 * channels_;
    }
    return all;
}

bool PngDecoder::inflateData(uint8_t* out, size_t size) const {
    z_stream stream = {};
    if (inflateInit(&stream) != Z_OK) return false;
    stream.next_out = out;
    stream.avail_out = uInt(size);
    // Inflating stops at `size` bytes, and a stream that ends early is accepted; the bytes it did
    // not reach keep the zeros they were allocated with.
    const bool isGood = std::all_of(data_.begin(), data_.end(), [&](ImageBytes chunk) {
        stream.next_in = const_cast<Bytef*>(chunk.data());
        stream.avail_in = uInt(chunk.size());
        const int result = inflate(&stream, Z_SYNC_FLUSH);
        return result == Z_OK || result == Z_STREAM_END ||
               result == Z_BUF_ERROR;  // an empty or surplus chunk
    });
    inflateEnd(&stream);
    return isGood;
}

bool PngDecoder::decode(BitmapSurface* out) {
    for (Chunk chunk; readChunk(&chunk);) {
        if (!takeChunk(chunk)) return false;
    }
    if (data_.empty() || (colorType_ == kPalette && !hasPalette_)) return false;
    // Grey is looked up like a palette. This waits until all chunks are read, as finishColors()
    // needs their gamma and transparency.
    if (colorType_ == kGray) {
        for (uint32_t i = 0; i < palette_.size(); ++i) palette_[i] = gray(i);
    }
    if (isIndexed()) finishColors(palette_.data(), palette_.size());

    size_t size = 0;
    // One byte more for each row: its filter.
    for (const Pass& pass : passes()) size += (pass.rowBytes + 1) * pass.height;
    const std::unique_ptr<uint8_t, decltype(&std::free)> filtered(
        static_cast<uint8_t*>(std::calloc(size + kOverread, 1)), std::free);
    if (!filtered || !inflateData(filtered.get(), size) ||
        !out->create(kSurface32, size_.width, size_.height))
        return false;
    out->hasAlpha = hasAlpha_;
    uint8_t* rows = filtered.get();
    for (const Pass& pass : passes()) {
        decodePass(pass, rows, out);
        rows += (pass.rowBytes + 1) * pass.height;
    }
    return true;
}

void PngDecoder::decodePass(const Pass& pass, uint8_t* rows, BitmapSurface* out) const {
    const Unfilter unfilter = kUnfilterByPixelBytes[(bitDepth_ + 7) / 8 * channels_];
    // The first row of every pass has nothing above it, which counts as zeros.
    const std::vector<uint8_t> zeros(pass.rowBytes + kOverread);
    std::vector<uint32_t> spread(pass.width);
    const uint8_t* above = zeros.data();
    for (int32_t y = 0; y < pass.height; ++y, rows += pass.rowBytes + 1) {
        unfilter(rows[0], rows + 1, above, pass.rowBytes);
        above = rows + 1;
        auto* to = reinterpret_cast<uint32_t*>(out->pixels) + size_t(pass.top + y * pass.stepY) * size_.width;
        // With a step of 1 the pass fills whole rows and starts at column 0, so it can write in
        // place. Others go through `spread`: in the second of seven passes pixel 1 lands in column
        // 4 + 8 = 12.
        uint32_t* colors = pass.stepX == 1 ? to : spread.data();
        unpackRow(above, colors, pass.width);
        if (!isIndexed()) finishColors(colors, pass.width);
        for (int32_t x = 0; x < pass.width && colors != to; ++x) to[pass.left + x * pass.stepX] = colors[x];
    }
}

void PngDecoder::unpackRow(const uint8_t* samples, uint32_t* colors, int32_t count) const {
    const int depth = bitDepth_, next = (depth + 7) / 8;  // from one sample to the next
    auto each = [=, step = next * channels_](auto color) {
        for (int32_t x = 0; x < count; ++x) colors[x] = color(samples + x * step);
    };
    if (depth < 8) {
        // The first pixel is in the highest bits. The shift to the left, cut to a byte, removes
        // the pixels before: at 2 bits, pixel 1 of 0x36 is 0xD8 >> 6 = 3.
        for (int32_t x = 0, bit = 0; x < count; ++x, bit += depth)
            colors[x] = palette_[uint8_t(samples[bit / 8] << bit % 8) >> (8 - depth)];
    } else if (isIndexed()) {
        each([this](const uint8_t* p) { return palette_[*p]; });
    } else if (colorType_ == kGrayAlpha) {
        each([=](const uint8_t* p) { return makePixel(p[next], *p, *p, *p); });
    } else if (colorType_ == kRgb) {
        each([=](const uint8_t* p) { return makePixel(255, *p, p[next], p[2 * next]); });
    } else {
        each([=](const uint8_t* p) { return makePixel(p[3 * next], *p, p[next], p[2 * next]); });
    }
}

// From the file's colours to those that are stored.
void PngDecoder::finishColors(uint32_t* colors, int32_t count) const {
    const bool hasGamma = gamma_.back();
    if (!hasAlpha_ && !hasGamma) return;
    const uint32_t key = colorKey_;
    for (uint32_t& c : std::span(colors, count)) {
        // The key is in the file's colours, so it is compared before gamma changes them. Alpha is
        // taken out here too, because the line below sets it to 255.
        const uint32_t alpha = c == key ? 0 : alphaOf(c);
        if (hasGamma) c = makePixel(255, gamma_[redOf(c)], gamma_[greenOf(c)], gamma_[blueOf(c)]);
        // Multiplying comes last, as the gamma table expects colours without alpha in them.
        if (alpha != 255) c = premultiplyPixel((c & ~kOpaque) | alpha << 24);
    }
}
