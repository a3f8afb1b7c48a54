/*
 * Lets scripts read and set the display properties of a placed video and connect it to a net
 * stream or a camera. The constructor marks the clip's script object as a video and adds the
 * accessors; the other functions do nothing until that mark is there. Property reads and writes
 * all arrive in one function, which finds the table row from the method number.
 */
#include <algorithm>

#include "display/display_object.h"
#include "media/pipeline/video_view.h"
#include "player/movie/character.h"
#include "vm1/builtins/media/camera.h"
#include "vm1/builtins/native_properties.h"
#include "vm1/builtins/net/streams.h"
#include "vm1/ork1_machine.h"

// Video: a placed video character, as scripts see it.
namespace {

constexpr uint32_t kClass = 667, kFirstProperty = 32;

DisplayObject* thisVideo(Ork1NativeCall& call) {
    DisplayObject* const object = call.thisClip();
    return object && object->character && object->character->kind == kVideoKind ? object : nullptr;
}

VideoView* viewOf(Ork1NativeCall& call) {
    DisplayObject* const video = thisVideo(call);
    // The character alone is not enough: the script object must also have been marked by
    // construct().
    const Ork1Object* const object = video ? video->timeline->scriptObject.get() : nullptr;
    return object && object->kind == kVideoObject ? &VideoView::of(*video) : nullptr;
}

template <int (VideoDecoder::*side)() const>
Ork1Atom getSide(Ork1Machine& machine, VideoView& view) {
    // The size comes from the decoder of the current picture, so it is undefined while there is
    // none.
    return view.picture() ? machine.integer((view.picture()->*side)()) : Ork1Atom::undefined();
}

constexpr NativeProperty<VideoView> kProperties[] = {
    {"width", getSide<&VideoDecoder::width>},
    {"height", getSide<&VideoDecoder::height>},
    {"smoothing", [](Ork1Machine&, VideoView& view) { return Ork1Atom::boolean(view.smoothing()); },
     [](Ork1Machine& machine, VideoView& view, Ork1Atom value) {
         view.setSmoothing(machine.toBoolean(value));
     }},
    {"deblocking", [](Ork1Machine& machine, VideoView& view) { return machine.integer(view.deblocking()); },
     [](Ork1Machine&, VideoView& view, Ork1Atom value) { view.setDeblocking(value.number()); }},
};

void access(Ork1NativeCall& call) {
    // Deblocking is row 3 of kProperties, so its setter is 32 + 2 * 3 + 1 = 39. Moving the row or
    // adding one before it changes this number.
    constexpr uint32_t kSetDeblocking = 39;
    // First, because a script that gives the number may take the video away.
    if (call.method == kSetDeblocking && call.argumentCount) {
        // The converted number replaces the argument, so the setter can read it with number() and
        // no script runs while the view is in use.
        call.arguments[0] = call.machine().number(call.machine().toNumber(call.arguments[0]));
    }
    if (VideoView* view = viewOf(call)) accessProperty<VideoView>(call, kProperties, kFirstProperty, *view);
}

void construct(Ork1NativeCall& call) {
    // Works on the clip that already stands on the stage; `new` on anything but a video does
    // nothing.
    const DisplayObject* const video = call.construct ? thisVideo(call) : nullptr;
    Ork1Object* const object = video ? video->timeline->scriptObject.get() : nullptr;
    if (!object) return;
    object->kind = kVideoObject;
    object->addNativeAccessors(propertyNames<VideoView>(kProperties).c_str(), kClass, kFirstProperty);
}

// An object that is no source changes nothing; anything that is no object detaches.
void attachVideo(Ork1NativeCall& call) {
    VideoView* const view = call.argumentCount ? viewOf(call) : nullptr;
    if (!view) return;
    // The view is given the address of a source inside the stream or camera, not the script object
    // itself.
    if (NetStream* stream = netStreamOf(call.arguments[0])) view->attach(&stream->playback.video.source);
    if (Camera* camera = cameraOf(call.arguments[0])) view->attach(&camera->source);
    if (!call.arguments[0].isObject()) view->attach(nullptr);
}

void clear(Ork1NativeCall& call) {
    if (VideoView* view = viewOf(call)) view->clear();
}

constexpr auto kMethods = [] {
    // Three methods plus a getter and a setter for each of the four properties make 11 rows; the
    // accessors fill numbers 32 to 39. The size follows the table when a property is added.
    std::array<Ork1NativeMethod, 3 + 2 * std::size(kProperties)> methods = {
        {{0, construct}, {1, attachVideo}, {2, clear}}};
    std::ranges::copy(accessorMethods<std::size(kProperties)>(kFirstProperty, access), &methods[3]);
    return methods;
}();

}  // namespace

const Ork1NativeClass videoClass{kClass, kMethods};
