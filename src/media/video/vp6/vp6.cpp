/*
 * Puts decoding, the choice of a post-processing level and the hand-over of pictures behind
 * functions on one handle. Decoding only updates the core and the timings; the hand-over takes the
 * core's last frame, filters it if the level asks for that, and points the handle's planes into
 * it. The measured times of both steps feed the level choice.
 */
#include "media/video/vp6/vp6.h"

#include "media/video/common/host.h"
#include "media/video/vp6/decoder.h"
#include "media/video/vp6/post/post_processor.h"

namespace {

// Runs from its construction, so the place of its declaration decides what is measured.
class Stopwatch {
  public:
    double seconds() const { return double(codecMicroseconds() - start_) / 1e6; }

  private:
    int64_t start_ = codecMicroseconds();
};

// Keeps the alpha plane, which is attached by a separate call, and does not release `shown`; a
// null luma plane is therefore the sign that there is no picture.
void clearPicture(Vp6DecoderHandle& handle) {
    handle.planes = {.a = handle.planes.a};
    handle.width = handle.height = handle.lumaStride = handle.chromaStride = 0;
}

bool covers(const FrameBuffer& frame, int32_t width, int32_t height) {
    return frame.plane(0).width >= width && frame.plane(0).height >= height;
}

// Null if there is none.
std::shared_ptr<const FrameBuffer> frameToShow(Vp6DecoderHandle& handle) {
    std::shared_ptr<const FrameBuffer> frame = handle.core->lastFrame();
    if (!frame) return nullptr;
    const vp6::PostLevel level = handle.levelChoice->choose();
    const Stopwatch stopwatch;
    if (level != vp6::PostLevel::kNone) {
        frame = handle.postProcessor->process(
            *frame, {level, handle.core->averageQuantiser(), handle.core->planeCount(), handle.addsNoise});
    }
    // Noted at level kNone too, where the time is close to zero, and when processing returned
    // null.
    handle.levelChoice->noteProcessing(stopwatch.seconds());
    return frame;
}

}  // namespace

// Defined here because the unique_ptr members need the complete types, which the header only
// declares.
Vp6DecoderHandle::~Vp6DecoderHandle() = default;

std::unique_ptr<Vp6DecoderHandle> vp6DecoderCreate() {
    auto handle = std::make_unique<Vp6DecoderHandle>();
    handle->core = std::make_unique<vp6::Decoder>();
    handle->levelChoice = std::make_unique<vp6::LevelChoice>();
    handle->postProcessor = std::make_unique<vp6::PostProcessor>();
    return handle;
}

void vp6DecoderSetPostProcessing(Vp6DecoderHandle& handle, int32_t level) {
    if (level == handle.postProcessing) return;
    // Both -1 and 0 mean automatic, so a 0 after a -1 returns early above. A level of 3 is fixed
    // as PostLevel 2.
    handle.postProcessing = level == -1 ? 0 : level;
    if (level >= 1 && level <= int(vp6::PostLevel::kStrongDering) + 1) {
        handle.levelChoice->fix(vp6::PostLevel(level - 1));
    } else {
        handle.levelChoice->automate();
    }
}

Vp6Result vp6DecoderParseHeader(Vp6DecoderHandle& handle, std::span<const uint8_t> data, int32_t& width,
                                int32_t& height) {
    clearPicture(handle);
    if (!handle.core->readHeader(data)) return Vp6Result::kUnreadableHeader;
    width = handle.core->header().columns * kMacroblockSide;
    height = handle.core->header().rows * kMacroblockSide;
    return Vp6Result::kOk;
}

Vp6Result vp6DecoderDecode(Vp6DecoderHandle& handle, std::span<const uint8_t> data) {
    const Stopwatch stopwatch;
    // Held across the decoding, so that the old size can still be compared afterwards.
    const std::shared_ptr<const FrameBuffer> before = handle.core->lastFrame();
    handle.lastDecodeFailed = !handle.core->decodeFrame(data);
    if (handle.lastDecodeFailed) return Vp6Result::kNoFrame;
    const vp6::FrameHeader& header = handle.core->header();
    // The restart comes before this frame's time is noted, so that the time counts towards the new
    // size.
    if (!before || before->columns() != header.columns || before->rows() != header.rows)
        handle.levelChoice->restart();
    handle.levelChoice->noteDecoding(stopwatch.seconds());
    return Vp6Result::kOk;
}

Vp6Result vp6DecoderGetFrame(Vp6DecoderHandle& handle, const BitmapDescriptor* bitmap, int32_t width,
                             int32_t height) {
    // Cleared before `shown` is replaced: an early return then leaves no colour planes pointing
    // into a released frame.
    clearPicture(handle);
    if (handle.lastDecodeFailed) return Vp6Result::kNoFrame;
    // Tested first, so that no post-processing is spent on a frame that cannot be shown.
    if (handle.shownAlpha && !covers(*handle.shownAlpha, width, height)) return Vp6Result::kNoFrame;
    handle.shown = frameToShow(handle);
    if (!handle.shown || !covers(*handle.shown, width, height)) return Vp6Result::kNoFrame;
    handle.shown->showIn(handle);
    handle.width = width;
    handle.height = height;
    return yuvConvertFrame(handle, bitmap) == YuvResult::kOk ? Vp6Result::kOk : Vp6Result::kConversionFailed;
}

void vp6DecoderAttachAlpha(Vp6DecoderHandle& colour, Vp6DecoderHandle& alpha) {
    alpha.core->decodeOnlyLuma();
    // Tests the plane because `shown` may still hold an older frame after a failed hand-over.
    // Sharing the frame keeps the alpha samples alive when the other handle moves on.
    colour.shownAlpha = alpha.planes.y ? alpha.shown : nullptr;
    colour.planes.a = alpha.planes.y;
    colour.alphaStride = alpha.lumaStride;
    // Covers an alpha attached after the colour hand-over; if attached before it, the hand-over
    // makes the same test.
    if (colour.shownAlpha && !covers(*colour.shownAlpha, colour.width, colour.height)) clearPicture(colour);
}
