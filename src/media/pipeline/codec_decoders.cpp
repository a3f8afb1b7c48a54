/*
 * Fits the H.263, VP6 and screen video codecs to the common decoder interface. Frames come either
 * in messages, which start with a format byte, or as the bare data of a video character; for H.263
 * and VP6 both ways meet in decodeFrame. H.263 sets picture_ as soon as a frame is decoded, while
 * VP6 waits for showDecoded, so its frames can be decoded without being shown.
 */
#include "media/pipeline/codec_decoders.h"

#include "player/movie/character.h"

static bool isFrame(const MediaMessage& message) {
    return !message.payload.empty() && VideoFormat{message.payload[0]}.frameType() != VideoFormat::kNoFrame;
}

// --- H.263

bool H263VideoDecoder::decodeMessage(const MediaMessage& message) {
    return isFrame(message) && decodeFrame(std::span(message.payload).subspan(1));
}

bool H263VideoDecoder::decodeFrameData(const VideoCharacter&, std::span<const uint8_t> data) {
    return decodeFrame(data);
}

bool H263VideoDecoder::isKeyFrame(const VideoCharacter&, std::span<const uint8_t> data) const {
    H263PictureInfo info;
    // Reads the header only and decodes nothing; a broken one counts as no key frame.
    return h263DecoderParseHeader(data, info) == H263Result::kOk && info.type == H263PictureType::kIntra;
}

bool H263VideoDecoder::decodeFrame(std::span<const uint8_t> data) {
    H263PictureInfo info;
    if (h263DecoderParseHeader(data, info) != H263Result::kOk || !info.width || !info.height) return false;
    // The old one has the picture that is shown, so it stays until the new one has a picture too.
    const bool fits = handle_ && handle_->width == info.width && handle_->height == info.height;
    std::unique_ptr<H263DecoderHandle> resized = fits ? nullptr : h263DecoderCreate(info.width, info.height);
    H263DecoderHandle* const handle = fits ? handle_.get() : resized.get();
    if (!handle) return false;
    // Settings above kAlways count as kAlways, which keeps the cast within the enum.
    const int postFilter = std::min(deblocking_, int(H263PostFilter::kAlways));
    h263DecoderSetOption(*handle, {.postFilter = H263PostFilter(postFilter)});
    if (h263DecoderDecode(*handle, data, nullptr) != H263Result::kOk) return false;
    // Reached only after a good decode. A failed one drops the new handle, and the old one stays
    // with its picture.
    if (resized) handle_ = std::move(resized);
    picture_ = *handle_;
    return true;
}

// --- VP6

struct Vp6VideoDecoder::Frame {
    Frame(VideoCodec codec, BigEndianReader in) : hasAlpha(codec == VideoCodec::kVp6Alpha) {
        color = hasAlpha ? in.readBytes(in.readU24()) : in.readRest();
        alpha = in.readRest();
    }
    // A clear top bit marks a key frame. Empty colour data is never one, which also guards the
    // access to its first byte.
    bool isKey() const { return !color.empty() && !(color[0] & 0x80); }

    bool hasAlpha;
    std::span<const uint8_t> color, alpha;
};

bool Vp6VideoDecoder::decodeMessage(const MediaMessage& message) {
    if (!isFrame(message)) return false;
    BigEndianReader in(message.payload);
    const VideoFormat format{in.readU8()};
    const uint8_t crop = in.readU8();
    const Frame frame(format.codec(), in);
    // The size is read from key frames only; the frames between them keep the last one.
    if (frame.isKey()) {
        int32_t codedWidth, codedHeight;
        if (vp6DecoderParseHeader(*color_, frame.color, codedWidth, codedHeight) != Vp6Result::kOk)
            return false;
        // The upper four bits of the crop byte shorten the width, the lower four the height: 0x08
        // turns 1920 x 1088 into 1920 x 1080.
        width_ = codedWidth - (crop >> 4);
        height_ = codedHeight - (crop & 15);
    }
    return decodeFrame(frame);
}

bool Vp6VideoDecoder::decodeFrameData(const VideoCharacter& video, std::span<const uint8_t> data) {
    // Here the character gives the size, as its data has no crop byte.
    width_ = video.width;
    height_ = video.height;
    return decodeFrame({VideoCodec(video.codec), BigEndianReader(data)});
}

bool Vp6VideoDecoder::isKeyFrame(const VideoCharacter& video, std::span<const uint8_t> data) const {
    return Frame(VideoCodec(video.codec), BigEndianReader(data)).isKey();
}

bool Vp6VideoDecoder::decodeFrame(const Frame& frame) {
    if (frame.color.empty()) return false;
    // The stream has gone over to frames without alpha, so the colour decoder must let go of the
    // last alpha plane as well.
    if (!frame.hasAlpha && alpha_) {
        alpha_.reset();
        color_->planes.a = nullptr;
        color_->shownAlpha.reset();
    }
    if (frame.hasAlpha && !alpha_) {
        alpha_ = vp6DecoderCreate();
        alpha_->addsNoise = false;
    }
    // Later frames build on both, so neither may miss its part because the other's is damaged.
    const bool hasAlpha = !alpha_ || vp6DecoderDecode(*alpha_, frame.alpha) == Vp6Result::kOk;
    return vp6DecoderDecode(*color_, frame.color) == Vp6Result::kOk && hasAlpha;
}

bool Vp6VideoDecoder::handOver(Vp6DecoderHandle& handle) {
    vp6DecoderSetPostProcessing(handle, deblocking_);
    return vp6DecoderGetFrame(handle, nullptr, width_, height_) == Vp6Result::kOk;
}

void Vp6VideoDecoder::showDecoded() {
    // The alpha frame has to be fetched before it can be attached to the colour. If either fetch
    // fails, picture_ stays as it was.
    if (alpha_ && !handOver(*alpha_)) return;
    if (alpha_) vp6DecoderAttachAlpha(*color_, *alpha_);
    if (!handOver(*color_)) return;
    picture_ = *color_;
    // Shared ownership keeps the buffers behind picture_ alive while later frames are decoded.
    shown_ = color_->shown;
    shownAlpha_ = color_->shownAlpha;
}

// --- Screen video

bool ScreenVideoDecoder::isKeyFrame(const VideoCharacter&, std::span<const uint8_t> data) const {
    constexpr size_t kHeaderSize = 5;
    // The size is checked first, so data shorter than the header is no key frame and is not read.
    return data.size() >= kHeaderSize && VideoFormat{data[0]}.frameType() == VideoFormat::kKeyFrame;
}

// A frame that is not shown may have changed the size.
void ScreenVideoDecoder::fetchRow(int x, int y, int count, uint32_t* pixels) {
    constexpr uint32_t kBlack = 0xFF000000;
    // A run that is only partly inside turns black as a whole: at a width of 100, 20 pixels from x
    // = 90 are all black.
    if (x >= 0 && y >= 0 && x + count <= width() && y < height()) return codec_.fetchRow(x, y, count, pixels);
    std::fill_n(pixels, count, kBlack);
}
