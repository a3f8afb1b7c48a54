/*
 * Turns YUV 4:2:0 pictures into 32-bit RGB, whole or by spans. yuvFactors() prepares integer
 * factors once for a matrix and range. Both conversions then point an RgbRows at the samples and
 * give it to convertRows(), which leaves the bulk to vector kernels and the remainder to the
 * scalar formula. The two must agree to the bit, or pixels would differ with the width and the
 * processor.
 */
#include "media/video/common/codec.h"

#include <algorithm>
#include <iterator>

#include "media/video/common/kernels.h"
#include "media/video/common/rgb_kernels.h"

namespace {

constexpr int kChromaBias = 128;
constexpr int kVideoBlack = 16, kVideoWhite = 235, kVideoChromaReach = 112;
constexpr uint32_t kOpaqueBlack = 0xFF000000;

struct Rgb {
    // Cuts each colour to alpha, as premultiplied pixels require: alpha 128 turns a red of 200
    // into 128.
    uint32_t argb(uint32_t alpha) const {
        return alpha << 24 | std::min(red, alpha) << 16 | std::min(green, alpha) << 8 | std::min(blue, alpha);
    }

    uint32_t red, green, blue;
};

Rgb clamped(int red, int green, int blue) {
    return {clampToByte(red), clampToByte(green), clampToByte(blue)};
}

Rgb computed(const YuvFactors& factors, int y, int u, int v) {
    const int luma = (y - factors.lumaOffset) * factors.lumaGain128 / 2;
    const int cb = u - kChromaBias, cr = v - kChromaBias;
    return clamped((luma + cr * factors.crToR64) / 64,
                   (luma - cr * factors.crToG64 - cb * factors.cbToG64) / 64,
                   (luma + cb * factors.cbToB64) / 64);
}

// The place (x, y) of the picture and the one below it, with nowhere to write yet.
RgbRows rowsAt(const CodecHandle& handle, int x, int y) {
    const uint8_t* luma = handle.planes.y + ptrdiff_t(y) * handle.lumaStride + x;
    const ptrdiff_t chroma = ptrdiff_t(y / 2) * handle.chromaStride + x / 2;
    return {{}, {luma, luma + handle.lumaStride}, {}, handle.planes.u + chroma, handle.planes.v + chroma};
}

// The rows must start at an even column, since chroma is taken at x / 2 from their start. Of 35
// pixels the kernels take 34 and the loop takes the last; a row under kFewestPixels goes through
// the loop alone.
void convertRows(const RgbRows& rows, int rowCount, int count, const YuvFactors& factors) {
    int done = 0;
    if (const KernelSet set = kernelSet(); set != KernelSet::kScalar && count >= RgbKernels::kFewestPixels) {
        const RgbKernels& kernels = set == KernelSet::kAvx2 ? rgbKernelsAvx2 : rgbKernelsSse2;
        done = count & ~1;
        kernels.convert[rowCount - 1][rows.alpha[0] != nullptr](rows, done, factors);
    }
    for (int row = 0; row < rowCount; row++) {
        for (int x = done; x < count; x++) {
            const Rgb colour = computed(factors, rows.luma[row][x], rows.cb[x / 2], rows.cr[x / 2]);
            rows.out[row][x] = colour.argb(rows.alpha[row] ? rows.alpha[row][x] : 255);
        }
    }
}

// How many of `count` pixels from (x, y) on the picture has.
int pixelsInside(const CodecHandle& handle, int x, int y, int count) {
    if (!handle.planes.y || x < 0 || y < 0 || x >= handle.width || y >= handle.height) return 0;
    return std::min(count, handle.width - x);
}

// Rounds to nearest for values that are not negative, as all the factors are; the green ones are
// subtracted later.
int16_t factor(double value, int scale) {
    return int16_t(value * scale + 0.5);
}

}  // namespace

YuvFactors yuvFactors(YuvMatrix matrix, bool fullRange) {
    static constexpr struct {
        double red, blue;
    } kWeights[] = {{0.299, 0.114}, {0.2126, 0.0722}, {0.212, 0.087}, {0.3, 0.11}};
    // The cast makes a negative value huge, so that it too falls back to the first row. BT.601 in
    // video range gives the factors 149, 102, 129, 52 and 25.
    const auto [red, blue] = kWeights[size_t(matrix) < std::size(kWeights) ? size_t(matrix) : 0];
    const double green = 1 - red - blue;
    const double gain = fullRange ? 1 : 255.0 / (kVideoWhite - kVideoBlack);
    const double chromaGain = fullRange ? 1 : 255.0 / (2 * kVideoChromaReach);
    const double crToR = (2 - 2 * red) * chromaGain, crToG = red * (2 - 2 * red) / green * chromaGain;
    const double cbToB = (2 - 2 * blue) * chromaGain, cbToG = blue * (2 - 2 * blue) / green * chromaGain;
    const int16_t offset = fullRange ? 0 : kVideoBlack;

    return {offset,           factor(gain, 128), factor(crToR, 64), factor(cbToB, 64), factor(crToG, 64),
            factor(cbToG, 64)};
}

YuvResult yuvConvertFrame(const CodecHandle& handle, const BitmapDescriptor* bitmap) {
    if (!handle.planes.y || !bitmap) return YuvResult::kOk;
    if (bitmap->format != RgbFormat::kArgb32) return YuvResult::kUnsupportedFormat;
    const int width = std::min(handle.width, bitmap->width), height = std::min(handle.height, bitmap->height);
    for (int y = 0; y < height; y += 2) {
        // Two rows share a row of chroma. An odd height leaves a single row at the end, and the
        // second luma pointer then goes unread.
        const int rowCount = std::min(2, height - y);
        RgbRows rows = rowsAt(handle, 0, y);
        for (int row = 0; row < rowCount; row++) {
            const ptrdiff_t line = y + row;
            rows.out[row] =
                reinterpret_cast<uint32_t*>(static_cast<uint8_t*>(bitmap->pixels) + line * bitmap->rowBytes);
            if (handle.planes.a) rows.alpha[row] = handle.planes.a + line * handle.alphaStride;
        }
        convertRows(rows, rowCount, width, handle.factors);
    }
    return YuvResult::kOk;
}

void yuvConvertScanline(const CodecHandle* handle, int32_t x, int32_t y, int count, uint32_t* out) {
    if (!handle || count <= 0) return;
    // The shift rounds down, so a position of -0.5 becomes column -1 and counts as outside.
    const int column = x >> 16, row = y >> 16;
    const int inside = pixelsInside(*handle, column, row, count);
    const auto convert = [&](int from, int to) {
        if (from == to) return;
        RgbRows rows = rowsAt(*handle, column + from, row);
        rows.out[0] = out + from;
        convertRows(rows, 1, to - from, handle->factors);
    };
    // An odd first pixel is converted alone, so that the rest starts on a chroma sample of its
    // own. From column 3, pixel 3 uses chroma 1 and the next part starts at column 4 with chroma
    // 2.
    const int firstEven = std::min(column & 1, inside);
    convert(0, firstEven);
    convert(firstEven, inside);
    std::fill(out + inside, out + count, kOpaqueBlack);
}
