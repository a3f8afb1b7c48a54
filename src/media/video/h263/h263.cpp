/*
 * Puts the decoder and encoder behind handles and plain functions. The create functions check the
 * size and answer null if it is refused or the pictures find no memory, so a handle that is
 * returned has a working core. The other calls pass their work to that core and report its result.
 */
#include "media/video/h263/h263.h"

#include "media/video/h263/decoder.h"
#include "media/video/h263/encoder/encoder.h"

namespace {

// A header of a few bytes can name a picture of gigabytes.
bool isPossibleSize(int32_t width, int32_t height) {
    // Checking the sides first keeps the product within an int. A picture of 4096 by 4096 has
    // exactly 65536 macroblocks and is accepted; one more column of them is refused.
    constexpr int kMostMacroblocks = 256 * 256;
    if (width < 0 || height < 0 || width > UINT16_MAX || height > UINT16_MAX) return false;
    return macroblocksFor(width) * macroblocksFor(height) <= kMostMacroblocks;
}

}  // namespace

// Defined here, where the core's type is complete, as its unique_ptr needs for deleting it.
H263DecoderHandle::~H263DecoderHandle() = default;

std::unique_ptr<H263DecoderHandle> h263DecoderCreate(int32_t width, int32_t height) {
    if (!isPossibleSize(width, height)) return nullptr;
    auto handle = std::make_unique<H263DecoderHandle>();
    handle->width = width;
    handle->height = height;
    handle->core = std::make_unique<h263::Decoder>(width, height);
    return handle->core->hasMemory() ? std::move(handle) : nullptr;
}

H263Result h263DecoderParseHeader(std::span<const uint8_t> data, H263PictureInfo& info) {
    CodecBitReader bits(data);
    const std::optional<h263::PictureHeader> header = h263::readPictureHeader(bits);
    // The reader may have run past the end while the header was read, so the bits left are checked
    // afterwards. On failure info stays untouched.
    if (!header || bits.bitsLeft() < 0) return H263Result::kMalformed;
    info = *header;
    return H263Result::kOk;
}

H263Result h263DecoderDecode(H263DecoderHandle& handle, std::span<const uint8_t> data,
                             const BitmapDescriptor* bitmap) {
    const H263Result result = handle.core->decodePicture(data);
    // After a failure neither the handle's picture nor the bitmap is updated.
    if (result == H263Result::kOk) {
        handle.core->shown().showIn(handle);
        yuvConvertFrame(handle, bitmap);
    }
    return result;
}

H263Result h263DecoderSetOption(H263DecoderHandle& handle, const H263DecoderOption& option) {
    // The size tells whether the caller's block has the layout expected here; otherwise no field
    // is used.
    if (option.size != sizeof option) return H263Result::kWrongBlockSize;
    handle.core->setPostFilter(option.postFilter);
    return H263Result::kOk;
}

H263EncoderHandle::~H263EncoderHandle() = default;

std::unique_ptr<H263EncoderHandle> h263EncoderCreate(int32_t width, int32_t height) {
    // An empty picture has no last column to repeat, and the share of intra macroblocks would
    // divide by zero.
    if (!isPossibleSize(width, height) || !width || !height) return nullptr;
    auto handle = std::make_unique<H263EncoderHandle>();
    handle->core = std::make_unique<h263::Encoder>(width, height);
    return handle->core->hasMemory() ? std::move(handle) : nullptr;
}

H263Result h263EncoderEncode(H263EncoderHandle& handle, const SourcePicture& picture,
                             const H263FrameRequest& request, std::span<uint8_t> output,
                             H263CodedFrame& coded) {
    // A refused source returns before the rate control or the picture count has moved, so the
    // stream can go on with the next picture.
    if (!handle.core->takeSource(picture)) return H263Result::kUnsupportedSource;
    return handle.core->encodeFrame(request, output, coded);
}

H263Result h263EncoderSetParams(H263EncoderHandle& handle, const H263EncoderParams& params) {
    if (params.size != sizeof params) return H263Result::kWrongBlockSize;
    handle.core->setParams(params);
    return H263Result::kOk;
}
