/*
 * Gives a script's video object its native half and passes its properties on to the view that
 * shows the pictures. The constructor checks the size and calls create; after that each native
 * asks view anew. Where there is no view, getters answer false or 0 and setters do nothing.
 */
#include "api/media/video.h"

#include "api/integration/toplevel.h"
#include "api/media/camera.h"
#include "api/media/camera.natives.h"
#include "api/media/video.natives.h"
#include "api/net/net_stream.h"
#include "api/net/net_stream.natives.h"
#include "foundation/geometry/point.h"
#include "player/movie/movie.h"

namespace ork2 {

void VideoObject::create(int32_t width, int32_t height) {
    // An object that the player has placed has its native half already, and making another would
    // replace it.
    if (nativeObject) return;
    Character* character = linkedCharacter(kVideoKind);
    if (!character) {
        // With no linked video character, a blank one gives the object its size. Bounds are in
        // twips, 20 to a pixel, so a width of 320 becomes 6400. A linked character keeps its own
        // bounds, and width and height go unused.
        auto* const blank = new VideoCharacter(&PlayerToplevel::of(this).currentMovie(), 0);
        blank->ownedByObject = true;
        blank->shapeBounds =
            blank->edgeBounds = {0, wholePixelsToTwips(width), 0, wholePixelsToTwips(height)};
        character = blank;
    }
    createNativeObject(character);
}

VideoView* VideoObject::view() const {
    const bool isVideo =
        nativeObject && nativeObject->character && nativeObject->character->kind == kVideoKind;
    return isVideo ? &VideoView::of(*nativeObject) : nullptr;
}

static const VideoDecoder* pictureOf(const VideoObject* video) {
    return video->view() ? video->view()->picture() : nullptr;
}

void VideoNatives::constructor(NativeCall& call, VideoObject* self, int32_t width, int32_t height) {
    PlayerToplevel::of(call).checkNonNegative(width, "width");
    PlayerToplevel::of(call).checkNonNegative(height, "height");
    self->create(width, height);
}

void VideoNatives::attachVideo(NativeCall& call, VideoObject* self, Atom source) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    auto* const stream = top.as<NetStreamObject>(source, NetStreamNatives::kClass);
    auto* const camera = top.as<CameraObject>(source, CameraNatives::kClass);
    // Anything but a stream, a camera or null is an error, even when there is no view to attach it
    // to. Null goes on to attach as a null source.
    if (!stream && !camera && !source.isNullOrUndefined()) top.throwArgumentError(ErrorId::kInvalidParameter);
    VideoView* const view = self->view();
    if (!view) return;
    if (camera) return view->attach(&camera->camera->source);
    view->attach(stream ? &stream->record().playback.video.source : nullptr);
}

void VideoNatives::clear(NativeCall&, VideoObject* self) {
    if (VideoView* view = self->view()) view->clear();
}

bool VideoNatives::get_smoothing(NativeCall&, VideoObject* self) {
    return self->view() && self->view()->smoothing();
}

void VideoNatives::set_smoothing(NativeCall&, VideoObject* self, bool value) {
    if (VideoView* view = self->view()) view->setSmoothing(value);
}

int32_t VideoNatives::get_deblocking(NativeCall&, VideoObject* self) {
    return self->view() ? self->view()->deblocking() : 0;
}

void VideoNatives::set_deblocking(NativeCall&, VideoObject* self, int32_t value) {
    if (VideoView* view = self->view()) view->setDeblocking(value);
}

int32_t VideoNatives::get_videoWidth(NativeCall&, VideoObject* self) {
    // The size of the current picture, not of the object on the stage; 0 as long as there is no
    // picture.
    return pictureOf(self) ? pictureOf(self)->width() : 0;
}

int32_t VideoNatives::get_videoHeight(NativeCall&, VideoObject* self) {
    return pictureOf(self) ? pictureOf(self)->height() : 0;
}

}  // namespace ork2
