#pragma once

#include <array>
#include <memory>
#include <vector>

#include "media/pipeline/video_decoder.h"
#include "memory/member.h"
#include "memory/root_region.h"
#include "security/context.h"

struct BlendGroup;
class DisplayObject;
class GpuVideoSurface;
class Raster;
class VideoView;

// What video objects can be attached to: a stream, or a camera.
class VideoSource {
  public:
    VideoSource() = default;
    VideoSource(const VideoSource&) = delete;
    ~VideoSource();

    // The decoder has a new picture. Only who may read the pixels of `owner` may read these; null: anybody.
    void show(std::shared_ptr<VideoDecoder> decoder, SecurityContext* owner);
    void holdPicture();      // it stays, whatever the decoder decodes, until the next call of show()
    int deblocking() const;  // as the first object asks for it
    bool isWatched() const { return !views_.empty(); }
    bool isWatchedByMarked() const;  // by an object that a collection has found so far
    bool isOnStage() const;

  private:
    friend class VideoView;

    std::vector<VideoView*> views_;
    std::shared_ptr<VideoDecoder> decoder_;  // of the last picture, for objects that come later
    Member<SecurityContext> owner_;
};

// What a video object shows: the frames of its character, until a source has given it a picture. That stays
// when the source stops or goes. The object owns its view.
class VideoView final {
  public:
    static VideoView& of(DisplayObject& video);  // made on first use
    ~VideoView();
    VideoView(const VideoView&) = delete;

    void attach(VideoSource* source);  // null detaches
    void clear();                      // nothing shows until the next picture

    // Both belong to the character, and so hold for every object of it.
    bool smoothing() const;
    void setSmoothing(bool on);
    int deblocking() const;
    void setDeblocking(double level);  // kept within 0 and 7

    const VideoDecoder* picture();  // null: there is none
    SecurityContext* pictureOwner() const { return held_.pictureOwner; }

    // For the renderer, until the next call; null when nothing shows. Upright, unsmoothed, opaque pictures
    // get no pixels of their own.
    BitmapSurface* decodeToBitmap(bool isUpright);
    // Draws the picture on a graphics card. False: it must be drawn in software.
    bool drawOnCard(Raster& raster, const std::array<FloatPoint, 4>& corners, const BlendGroup* group);

  private:
    friend class VideoSource;

    explicit VideoView(DisplayObject& video);
    DisplayObject* object() const;  // null: the collector is about to take it
    void show(const VideoSource& source);
    void decodeMovieFrame();
    void markChanged() { isSurfaceStale_ = isCardStale_ = true; }

    struct Held {
        Member<GCWeakRef> object;
        Member<SecurityContext> pictureOwner;
    } held_;
    const GCRootRegion heldRoot_;    // not of the whole view: that would keep the source, and so its movie
    VideoSource* source_ = nullptr;  // tells when it goes
    std::shared_ptr<VideoDecoder> decoder_;
    bool showsMovieFrames_ = true;
    int32_t decodedFrame_ = -1;
    bool isCleared_ = false;
    BitmapSurface surface_;
    bool isSurfaceStale_ = true;
    std::shared_ptr<GpuVideoSurface> cardSurface_;
    bool isCardStale_ = true;
};
