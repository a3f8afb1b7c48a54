#pragma once

#include <memory>
#include <optional>
#include <span>

#include "media/video/common/codec.h"
#include "media/video/video_format.h"
#include "net/rtmp/media_message.h"
#include "raster/bitmap_surface.h"

struct VideoCharacter;

// Decodes the video of one stream, camera or placed character, and keeps the picture that is to be seen, in
// the codec's own form. Video objects share it: the renderer pulls the rows that it paints, so a picture that
// nobody sees is never converted.
//
// Decoding and showing are two steps, because frames that are late need only the first. Script thread only,
// but for fetchRow(); no other call is made while the renderer paints.
class VideoDecoder : public PixelSource {
  public:
    virtual bool handles(VideoCodec codec) const = 0;

    // False: it is refused, or it gives no picture at once. The picture that is shown stays either way.
    virtual bool decodeMessage(const MediaMessage& message) = 0;
    virtual void showDecoded() {}  // the last that was decoded or taken becomes the picture
    void setDeblocking(int level) { deblocking_ = level; }  // 0 to 7, as scripts set it

    // --- The frames of a movie's own tags. Each builds on the one before it, except key frames.
    virtual bool decodeFrameData(const VideoCharacter&, std::span<const uint8_t>) { return false; }
    virtual bool isKeyFrame(const VideoCharacter&, std::span<const uint8_t>) const { return false; }

    // --- For a codec whose pictures come out later than their messages go in, and in another order. They
    // wait in the decoder until they are taken.
    virtual std::optional<int32_t> nextPictureTime() const { return std::nullopt; }
    virtual void takePicture() {}
    // The earliest picture that the decoder still keeps back because more messages may follow. Who knows that
    // none will precede it brings it forward, and then it may wait to be taken.
    virtual std::optional<int32_t> keptBackTime() const { return std::nullopt; }
    virtual void bringForward() {}
    virtual void drain() {}          // no message follows: all pictures come out
    virtual void flushPictures() {}  // what follows has nothing to do with what was: they are dropped
    virtual void freeBuffers() {}    // flushed, and no stream is in sight; the picture that is shown stays
    virtual size_t bufferTargetFrames() const { return 0; }  // messages that it takes to be sure of a picture

    // --- The picture; 0 by 0 while there is none
    virtual int width() const = 0;
    virtual int height() const = 0;
    virtual bool hasAlpha() const { return false; }
    virtual void renderToSurface(BitmapSurface& surface);          // of 32 bits and that size
    virtual const CodecHandle* planes() const { return nullptr; }  // null: it has none

  protected:
    int deblocking_ = 0;
};

// Null: there is no such codec, or none for the frames of a movie.
std::shared_ptr<VideoDecoder> createVideoDecoder(VideoCodec codec);
std::shared_ptr<VideoDecoder> createEmbeddedVideoDecoder(VideoCodec codec);

// Of the codecs whose pictures are planes of luma and chroma.
class YuvVideoDecoder : public VideoDecoder {
  public:
    int width() const final { return picture_.planes.y ? picture_.width : 0; }
    int height() const final { return picture_.planes.y ? picture_.height : 0; }
    bool hasAlpha() const final { return picture_.planes.a; }
    void renderToSurface(BitmapSurface& surface) final;
    void fetchRow(int x, int y, int count, uint32_t* pixels) final;
    const CodecHandle* planes() const final { return &picture_; }

  protected:
    CodecHandle picture_;  // the subclass keeps its planes readable
};
