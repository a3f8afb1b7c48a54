/*
 * Connects video objects with the pictures they show. A source passes its decoder to each attached
 * view through show(), and a view without one so far decodes the frames of its character. Views
 * and sources share decoders by shared_ptr but know each other by plain pointers, which attach()
 * and both destructors keep in step. New pictures only mark the view's two surfaces as stale;
 * decodeToBitmap() and drawOnCard() bring them up to date when the renderer asks, each by its own
 * flag.
 */
#include "media/pipeline/video_view.h"

#include <algorithm>
#include <utility>

#include "display/display_list.h"
#include "display/display_object.h"
#include "display/tree_walk.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "raster/gpu_card.h"
#include "raster/raster.h"
#include "shader/present/gpu_video_surface.h"

static VideoCharacter& characterOf(const DisplayObject& video) {
    return *video.character->as<VideoCharacter>();
}

// A copy of a decoder's picture.
class HeldPicture final : public VideoDecoder {
  public:
    // If no surface can be made, the size stays 0, by which holdPicture() knows that there is no
    // copy.
    explicit HeldPicture(VideoDecoder& decoder) : hasAlpha_(decoder.hasAlpha()) {
        if (pixels_.create(kSurface32, decoder.width(), decoder.height(), nullptr, false, true)) {
            decoder.renderToSurface(pixels_);
        } else {
            pixels_.release();
        }
    }

    bool handles(VideoCodec) const override { return false; }
    bool decodeMessage(const MediaMessage&) override { return false; }
    int width() const override { return pixels_.width; }
    int height() const override { return pixels_.height; }
    bool hasAlpha() const override { return hasAlpha_; }
    void fetchRow(int x, int y, int count, uint32_t* out) override {
        std::copy_n(reinterpret_cast<const uint32_t*>(pixels_.pixels + y * pixels_.rowBytes) + x, count, out);
    }

  private:
    BitmapSurface pixels_;
    const bool hasAlpha_;
};

// --- Sources

VideoSource::~VideoSource() {
    // The views live on with their shared decoders and so keep the last picture. Without this,
    // their next attach() would reach into a source that is gone.
    for (VideoView* view : views_) view->source_ = nullptr;
}

void VideoSource::show(std::shared_ptr<VideoDecoder> decoder, SecurityContext* owner) {
    decoder_ = std::move(decoder);
    owner_ = owner;
    for (VideoView* view : views_) view->show(*this);
}

void VideoSource::holdPicture() {
    const auto held = decoder_ ? std::make_shared<HeldPicture>(*decoder_) : nullptr;
    if (!held || !held->width()) return;
    for (VideoView* view : views_) {
        // A view that was attached before the source had a picture may still show something else,
        // and keeps it.
        if (view->decoder_ != decoder_) continue;
        view->decoder_ = held;
        if (view->surface_.attachment) view->surface_.attachment = held;  // the last drawing still reads it
    }
    // Objects attached from now on get the copy too. No view is marked as changed, since the
    // pixels are the same.
    decoder_ = held;
}

bool VideoSource::isWatchedByMarked() const {
    return std::ranges::any_of(views_, [](const VideoView* view) {
        const DisplayObject* const object = view->object();
        return object && GC::isMarked(object);
    });
}

bool VideoSource::isOnStage() const {
    return std::ranges::any_of(views_, [](const VideoView* view) {
        const DisplayObject* const object = view->object();
        return object && &topOf(*object) == object->player().displayList.stageRoot;
    });
}

int VideoSource::deblocking() const {
    return !views_.empty() && views_[0]->object() ? views_[0]->deblocking() : 0;
}

// --- What scripts do

VideoView& VideoView::of(DisplayObject& video) {
    if (!video.ext->video) video.setVideo(std::shared_ptr<VideoView>(new VideoView(video)));
    return *video.ext->video;
}

VideoView::VideoView(DisplayObject& video)
    : heldRoot_(GC::of(&video), &held_, sizeof held_),
      decoder_(createEmbeddedVideoDecoder(VideoCodec(characterOf(video).codec))) {
    // A weak reference, so the view does not keep alive the object that owns it.
    held_.object = GC::getWeakRef(&video);
}

VideoView::~VideoView() {
    attach(nullptr);
}

DisplayObject* VideoView::object() const {
    return static_cast<DisplayObject*>(held_.object->get());
}

void VideoView::attach(VideoSource* source) {
    // Also keeps a view from being entered twice in the list of one source.
    if (source == source_) return;
    if (source_) std::erase(source_->views_, this);
    source_ = source;
    if (!source) return;
    source->views_.push_back(this);
    // A source without a picture leaves the old one in place until its first show().
    if (source->decoder_) show(*source);
}

void VideoView::show(const VideoSource& source) {
    decoder_ = source.decoder_;
    held_.pictureOwner = source.owner_.get();
    // Nothing sets showsMovieFrames_ again, so the character's frames are not decoded for this
    // view after a source has shown a picture, even once it is detached.
    showsMovieFrames_ = isCleared_ = false;
    markChanged();
    if (DisplayObject* video = object()) video->invalidate();
}

void VideoView::clear() {
    const bool clears = picture() != nullptr;
    // Redraws only on a change: a second call for the same picture finds the flag set and does
    // nothing. With no picture the flag goes off.
    if (std::exchange(isCleared_, clears) != clears) object()->invalidate();
}

bool VideoView::smoothing() const {
    return characterOf(*object()).smoothing;
}

void VideoView::setSmoothing(bool on) {
    if (std::exchange(characterOf(*object()).smoothing, on) != on) object()->invalidate();
}

int VideoView::deblocking() const {
    return characterOf(*object()).deblocking;
}

void VideoView::setDeblocking(double level) {
    // Written so that NaN, which fails the comparison, gives 0. Fractions are cut: 3.9 gives 3,
    // and 12 gives 7.
    characterOf(*object()).deblocking = level > 0 ? uint8_t(std::min(level, 7.0)) : 0;
}

// --- The picture

// Brings the decoder to the frame that is to be seen: the nearest before the wanted one that has arrived.
void VideoView::decodeMovieFrame() {
    const VideoCharacter& video = characterOf(*object());
    if (!video.frameCount) return;
    // With frames 0, 4 and 8 there and 6 wanted, upper_bound() finds 8, and the step back gives 4.
    // A ratio past the end wraps around: 12 of 10 frames means 2.
    auto target = video.frames.upper_bound(object()->ext->ratio % video.frameCount);
    if (target == video.frames.begin()) return;
    --target;
    if (decodedFrame_ == target->first) return;
    auto frame = target;
    // Goes back to where decoding can start: after the frame decoded last, at a key frame, or at
    // the first. With 4 decoded and 6 wanted, it stops at 5, and 5 and 6 are decoded. When the
    // movie has jumped back, only the last two cases can end the search.
    while (frame != video.frames.begin() && std::prev(frame)->first != decodedFrame_ &&
           !decoder_->isKeyFrame(video, frame->second)) {
        --frame;
    }
    decoder_->setDeblocking(video.deblocking);
    for (; frame != std::next(target); ++frame) decoder_->decodeFrameData(video, frame->second);
    // The frames in between were needed only to build on, so just the last one is made visible.
    decoder_->showDecoded();
    decodedFrame_ = target->first;
    isCleared_ = false;
    markChanged();
}

const VideoDecoder* VideoView::picture() {
    if (decoder_ && showsMovieFrames_) decodeMovieFrame();
    return decoder_ && decoder_->width() > 0 && decoder_->height() > 0 ? decoder_.get() : nullptr;
}

BitmapSurface* VideoView::decodeToBitmap(bool isUpright) {
    // picture() has to come first: it may decode a new movie frame, and that ends the clearing.
    if (!picture() || isCleared_) return nullptr;
    const int width = decoder_->width(), height = decoder_->height();
    const bool isPulled = isUpright && !smoothing() && !decoder_->hasAlpha();
    const SurfaceFormat format = isPulled ? kSurfaceAttached : kSurface32;
    if (surface_.format != format || surface_.width != width || surface_.height != height) {
        // Set before the attempt, so that a new surface is always filled, even if it can be made
        // only in a later call.
        isSurfaceStale_ = true;
        if (!surface_.create(format, width, height, nullptr, true)) {
            surface_.release();
            return nullptr;
        }
    }
    surface_.hasAlpha = decoder_->hasAlpha();
    if (isPulled) {
        // Set on every call, because the view may have changed decoders while size and format
        // stayed the same. The renderer then fetches its rows from the decoder, and nothing is
        // rendered here.
        surface_.attachment = decoder_;
    } else if (std::exchange(isSurfaceStale_, false)) {
        decoder_->renderToSurface(surface_);
        surface_.refreshHalfLevels(0, width, 0, height);
    }
    return &surface_;
}

bool VideoView::drawOnCard(Raster& raster, const std::array<FloatPoint, 4>& corners,
                           const BlendGroup* group) {
    // With nothing to show the job counts as done; false would send the caller to drawing in
    // software.
    if (!picture() || isCleared_) return true;
    const CodecHandle* const planes = decoder_->planes();
    const VideoForm form = !planes            ? VideoForm::kPixels
                           : planes->planes.a ? VideoForm::kPlanesWithAlpha
                                              : VideoForm::kPlanes;
    const int width = decoder_->width(), height = decoder_->height();
    raster.flush();
    GpuCard& card = *GpuCard::of(raster.target());
    auto draw = [&] { return cardSurface_ && card.blitTransformed(*cardSurface_, corners, group); };
    auto update = [&] {
        if (!cardSurface_ || !cardSurface_->takes(width, height, form)) {
            cardSurface_ = card.makeVideoSurface(width, height, form);
            // A new surface is empty, so it needs the picture even if that has not changed since
            // the last upload.
            isCardStale_ = true;
        }
        if (!cardSurface_) return;
        // Outside the stale check, since scripts can switch smoothing while the picture stays the
        // same.
        cardSurface_->setSmoothing(smoothing());
        if (!std::exchange(isCardStale_, false)) return;
        if (planes) {
            // Planes go to the card unconverted. Other codecs need real pixels, and passing false
            // below rules out the surface that only refers to the decoder.
            cardSurface_->uploadPlanes(*planes);
        } else if (const BitmapSurface* pixels = decodeToBitmap(false)) {
            cardSurface_->uploadPixels(*pixels);
        }
    };
    update();
    if (draw()) return true;
    cardSurface_ = nullptr;  // it belonged to another window's card
    // Makes a surface on the present card and uploads again. This is tried once; a second failure
    // leaves the drawing to software.
    update();
    return draw();
}
