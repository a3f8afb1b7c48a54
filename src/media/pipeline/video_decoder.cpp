/*
 * Chooses the decoder for a codec and supplies the two ways in which pictures become 32-bit
 * pixels. The general way asks fetchRow() for row after row; planar pictures are converted whole,
 * or by the row when the renderer pulls them.
 */
#include "media/pipeline/video_decoder.h"

#include "media/pipeline/avc_video_decoder.h"
#include "media/pipeline/codec_decoders.h"

std::shared_ptr<VideoDecoder> createVideoDecoder(VideoCodec codec) {
    switch (codec) {
        case VideoCodec::kH263:
            return std::make_shared<H263VideoDecoder>();
        case VideoCodec::kScreen:
        case VideoCodec::kScreen2:
            return std::make_shared<ScreenVideoDecoder>();
        case VideoCodec::kVp6:
        case VideoCodec::kVp6Alpha:
            return std::make_shared<Vp6VideoDecoder>();
        case VideoCodec::kAvc:
            return std::make_shared<AvcVideoDecoder>();
    }
    // Reached by numbers that match no codec: VideoView casts the one in its character without a
    // check.
    return nullptr;
}

std::shared_ptr<VideoDecoder> createEmbeddedVideoDecoder(VideoCodec codec) {
    return codec == VideoCodec::kScreen2 || codec == VideoCodec::kAvc ? nullptr : createVideoDecoder(codec);
}

void VideoDecoder::renderToSurface(BitmapSurface& surface) {
    for (int y = 0; y < surface.height; ++y) {
        // rowBytes counts bytes, so the row is found before the cast to pixels.
        fetchRow(0, y, surface.width, reinterpret_cast<uint32_t*>(surface.pixels + y * surface.rowBytes));
    }
}

void YuvVideoDecoder::renderToSurface(BitmapSurface& surface) {
    const BitmapDescriptor bitmap{RgbFormat::kArgb32, surface.width, surface.height, surface.rowBytes,
                                  surface.pixels};
    yuvConvertFrame(picture_, &bitmap);
}

void YuvVideoDecoder::fetchRow(int x, int y, int count, uint32_t* pixels) {
    // Positions go in as 16.16 fixed point: column 3 becomes 196608.
    yuvConvertScanline(&picture_, x << 16, y << 16, count, pixels);
}
