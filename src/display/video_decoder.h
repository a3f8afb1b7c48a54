#pragma once

#include <cstdint>

struct BitmapSurface;

// Gives a video object its picture: the frames of the movie's own tags, or what arrives from elsewhere.
class VideoDecoder {
  public:
    virtual ~VideoDecoder() = default;

    // The movie's own frames. Each builds on the one before it, except key frames.
    virtual bool isKeyFrame(const uint8_t* data, uint32_t length) const = 0;
    virtual void decode(const uint8_t* data, uint32_t length) = 0;
    int32_t decodedFrame = -1;  // number of the last one; kept by the drawing code

    virtual BitmapSurface* picture() = 0;  // null: there is none yet
};
