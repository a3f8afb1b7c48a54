#pragma once

#include <cstdint>

// What the video decoders have in common: each shows its picture as planes of YUV 4:2:0 in a CodecHandle, and
// the functions here turn that picture or a span of it into RGB. One thread at a time for a handle.

// The chroma sample (x / 2, y / 2) serves the luma sample (x, y). Alpha, if any, has luma's resolution.
struct YuvPlanes {
    const uint8_t *y = nullptr, *u = nullptr, *v = nullptr, *a = nullptr;
};

enum class YuvMatrix { kBt601 = 0, kBt709 = 1, kSmpte240m = 2, kFcc = 3 };  // any other value: kBt601

struct YuvFactors {
    int16_t lumaOffset, lumaGain128, crToR64, cbToB64, crToG64, cbToG64;
};

YuvFactors yuvFactors(YuvMatrix matrix, bool fullRange);

struct CodecHandle {
    YuvFactors factors = yuvFactors(YuvMatrix::kBt601, false);
    int32_t width = 0, height = 0;  // of what is shown; the planes hold at least that
    YuvPlanes planes;               // `y` is null while there is no picture
    int32_t lumaStride = 0, chromaStride = 0, alphaStride = 0;
};

enum class RgbFormat { kArgb32 = 3, kRgb555 = 4, kRgb565 = 5 };

struct BitmapDescriptor {
    RgbFormat format = RgbFormat::kArgb32;
    int32_t width = 0, height = 0;  // a larger picture is cut to these
    int32_t rowBytes = 0;
    void* pixels = nullptr;  // the top row
};

enum class YuvResult { kOk = 0, kUnsupportedFormat = 50 };

// Words 0xAARRGGBB; with an alpha plane no colour exceeds its alpha. Nothing is written without a picture or
// a bitmap.
YuvResult yuvConvertFrame(const CodecHandle& handle, const BitmapDescriptor* bitmap);

// Opaque pixels. Spans start at 16.16 positions, whose fractions are dropped. Whatever lies outside the
// picture is black, and so is all of a span that starts there. A null handle writes nothing.
void yuvConvertScanline(const CodecHandle* handle, int32_t x, int32_t y, int count, uint32_t* out);
