#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "media/video/common/codec.h"

// The movie format's variant of H.263 (codec 2): baseline macroblocks with four vectors, under a picture
// header of its own. One call takes or gives one whole picture. A handle keeps the size that it was made for,
// and belongs to one thread at a time; handles share nothing.

namespace h263 {
class Decoder;
class Encoder;
}  // namespace h263

enum class H263Result {
    kOk = 0,
    kOutputFull = 2,
    kOutOfData = 4,
    kUnsupportedSource = 6,
    kMalformed = 12,
    kWrongBlockSize = 16,
    kOtherSize = 30,  // the picture needs a decoder of its own size
};

enum class H263PictureType { kIntra = 0, kInter = 1, kDisposable = 2 };

// ---- Decoding

// Its planes change only when a picture has been decoded whole.
struct H263DecoderHandle : CodecHandle {
    ~H263DecoderHandle();

    std::unique_ptr<h263::Decoder> core;
};

struct H263PictureInfo {
    H263PictureType type = H263PictureType::kIntra;
    int32_t width = 0, height = 0;
};

enum class H263PostFilter : uint32_t { kByHeader = 0, kNever = 1, kAlways = 2 };  // any other value: never

struct H263DecoderOption {
    uint32_t size = sizeof(H263DecoderOption);
    H263PostFilter postFilter = H263PostFilter::kByHeader;
};

// Null when memory is short, and for pictures of more than 4096 x 4096 pixels' area.
std::unique_ptr<H263DecoderHandle> h263DecoderCreate(int32_t width, int32_t height);
H263Result h263DecoderParseHeader(std::span<const uint8_t> data, H263PictureInfo& info);
// Also converts the picture, when a 32-bit bitmap is given.
H263Result h263DecoderDecode(H263DecoderHandle& handle, std::span<const uint8_t> data,
                             const BitmapDescriptor* bitmap);
H263Result h263DecoderSetOption(H263DecoderHandle& handle, const H263DecoderOption& option);

// ---- Encoding

struct H263EncoderHandle {
    ~H263EncoderHandle();

    std::unique_ptr<h263::Encoder> core;
};

// Bytes in memory: blue, green, red, and in the 32-bit formats one more that is ignored.
enum class SourceFormat { kBgrx32 = 1, kBgr24 = 2, kBgra32 = 3 };

struct SourcePicture {
    SourceFormat format = SourceFormat::kBgr24;
    int32_t width = 0, height = 0;  // the encoder's
    bool bottomUp = false;
    int32_t stride = 0;
    const uint8_t* pixels = nullptr;  // the first row in memory
};

struct H263EncoderParams {
    uint32_t size = sizeof(H263EncoderParams);
    int32_t disposableCount = 0;  // disposable pictures behind each reference picture
    bool frameSkip = false;       // a picture may be dropped to keep the budget...
    int32_t minQuality = 0;       // ...rather than fall below this quality, 0 to 100
    bool fastMode = false;        // no search for motion
    bool deblocking = false;      // asks decoders for their post-filter
    bool keyQpPolicy = true;      // key pictures start with a quantiser of their own
};

struct H263FrameRequest {
    bool isKeyFrame = false;    // the first picture is one in any case
    int32_t bytesPerFrame = 0;  // 0: no budget, but the same quality throughout
    int32_t quality = 0;        // 0 to 100
    float frameRate = 0;        // weighs the activity
};

// For a dropped picture only `size` is written, and for the very first one `activity` is not.
struct H263CodedFrame {
    size_t size = 0;
    H263PictureType type = H263PictureType::kIntra;
    int32_t activity = 0;  // 0 to 100; 100 when nothing has changed
};

std::unique_ptr<H263EncoderHandle> h263EncoderCreate(int32_t width, int32_t height);  // null as for decoders
// The last three bytes of `output` stay unused.
H263Result h263EncoderEncode(H263EncoderHandle& handle, const SourcePicture& picture,
                             const H263FrameRequest& request, std::span<uint8_t> output,
                             H263CodedFrame& coded);
H263Result h263EncoderSetParams(H263EncoderHandle& handle, const H263EncoderParams& params);
