#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "media/video/common/codec.h"

// The VP6 decoder (codecs 4 and 5). A frame is decoded in one call and handed over in another, which runs the
// post-processing: frames that nobody will see need only the first. Video with alpha is two streams with a
// handle each; the luma of the second is the alpha of the first.
//
// A handle belongs to one thread at a time; handles share nothing but the alpha plane. The planes that a
// hand-over leaves in the handle can be read until the next one, also across a change of size, and keep their
// picture while one more frame is decoded.

class FrameBuffer;
namespace vp6 {
class Decoder;
class LevelChoice;
class PostProcessor;
}  // namespace vp6

enum class Vp6Result { kOk = 0, kUnreadableHeader = 5, kConversionFailed = 6, kNoFrame = 7 };

struct Vp6DecoderHandle : CodecHandle {
    ~Vp6DecoderHandle();

    std::unique_ptr<vp6::Decoder> core;
    std::unique_ptr<vp6::LevelChoice> levelChoice;
    std::unique_ptr<vp6::PostProcessor> postProcessor;
    std::shared_ptr<const FrameBuffer> shown, shownAlpha;  // what `planes` points into
    int32_t postProcessing = 0;                            // as last asked for
    bool lastDecodeFailed = false;
    bool addsNoise = true;  // with the post-processing; not to alpha, where nothing must stay nothing
};

std::unique_ptr<Vp6DecoderHandle> vp6DecoderCreate();

// 1 to 5: the fixed levels 0 (none) to 4. Anything else, and at first: the highest level that the measured
// times allow, so that the pixels depend on the machine.
void vp6DecoderSetPostProcessing(Vp6DecoderHandle& handle, int32_t level);

// The coded size, in whole macroblocks. Takes the picture out of the handle.
Vp6Result vp6DecoderParseHeader(Vp6DecoderHandle& handle, std::span<const uint8_t> data, int32_t& width,
                                int32_t& height);
Vp6Result vp6DecoderDecode(Vp6DecoderHandle& handle, std::span<const uint8_t> data);

// Puts the top left `width` x `height` of the frame last decoded into the handle, and into the bitmap if
// there is one. kNoFrame after a failed decode, and when the frame or its alpha is smaller than that.
Vp6Result vp6DecoderGetFrame(Vp6DecoderHandle& handle, const BitmapDescriptor* bitmap, int32_t width,
                             int32_t height);

// After each hand-over of `alpha`, which from then on decodes only luma.
void vp6DecoderAttachAlpha(Vp6DecoderHandle& colour, Vp6DecoderHandle& alpha);
