#include "display/display_object.h"
#include "media/sound/mixer/media_state.h"
#include "media/sound/mixer/timeline_sound.h"
#include "player/core/player.h"
#include "vm1/builtins/media/devices.h"
#include "vm1/builtins/net/streams.h"
#include "vm1/ork1_machine.h"

// MovieClip: live sound that plays in a clip.
namespace {

LiveAudioSource* sourceOf(Ork1Atom value) {
    if (NetStream* stream = netStreamOf(value)) return stream;
    return Ork1Device<Microphone>::of(value);
}

// An object that is no source changes nothing; anything that is no object detaches.
void attachAudio(Ork1NativeCall& call) {
    const DisplayObject* const clip = call.argumentCount ? call.thisClip() : nullptr;
    if (!clip) return;
    const Ork1Atom value = call.arguments[0].plain();
    LiveAudioSource* const source = value.isObject() ? sourceOf(value) : nullptr;
    if (value.isObject() && !source) return;
    TimelineSound::of(*clip->timeline).attachAudio(source, call.machine().version() > 7);
}

constexpr Ork1NativeMethod kMethods[] = {{8, attachAudio}};

}  // namespace

const Ork1NativeClass clipAudioClass{900, kMethods};
