/*
 * Connects scripts to the player's microphones. get() looks one up by index and gives it a single
 * script object, which is also its listener and turns activity and privacy changes into events.
 * Capture settings go straight to the device and are read back from its settings, with no copy
 * kept here. What concerns hearing the microphone takes other ways: the transform belongs to the
 * microphone itself, and loopback to the sound of the root movie's timeline.
 */
#include "api/media/microphone.h"

#include <cmath>

#include "api/events/raise.h"
#include "api/media/microphone.natives.h"
#include "api/media/sound_transform.h"
#include "media/sound/mixer/media_state.h"
#include "media/sound/mixer/timeline_sound.h"
#include "player/movie/movie.h"
#include "security/scoped_context.h"
#include "vm2/classes/arrays/array.h"

namespace ork2 {
namespace {

MicrophoneList& microphonesOf(NativeCall& call) {
    return MediaState::of(PlayerToplevel::of(call).player()).microphones;
}

// As with the cameras, `microphone` must be set, so the constructor cannot use this yet.
MicrophoneDevice& microphoneDeviceOf(const MicrophoneObject* self) {
    return self->microphone->device();
}

// For numbers from scripts: NaN and both infinities become 0, while finite ones, negative ones
// too, pass unchanged.
double finiteOrZero(double value) {
    return std::isfinite(value) ? value : 0;
}

}  // namespace

MicrophoneObject::MicrophoneObject(VTable* vtable, ScriptObject* prototype)
    : EventDispatcherObject(vtable, prototype) {
    // get() meets this demand by using constructInternal().
    PlayerToplevel::of(this).requireInternalConstruction(traits());
}

void MicrophoneObject::activityChanged(bool activating) {
    dispatchActivityEvent(*this, activating);
}

void MicrophoneObject::privacyChanged(bool isMuted) {
    dispatchStatusEvent(*this, isMuted ? "Microphone.Muted" : "Microphone.Unmuted", "status");
}

MicrophoneObject* MicrophoneNatives::get(NativeCall& call, ClassClosure*, int32_t index) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    // Covers the lookup and the construction below, since it lasts until the function returns.
    const ExactRights rights(top.player(), &top.currentSecurityContext());
    Microphone* microphone = microphonesOf(call).get(index, ScriptMachine::kSecond);
    if (!microphone) return nullptr;
    if (!microphone->listener()) {
        // The object gets its microphone before it becomes the listener, so no event can bring a
        // script an object that lacks one. Later calls find the listener and return the same
        // object.
        auto* made = top.constructInternal<MicrophoneObject>(kClass);
        made->microphone = microphone;
        microphone->setListener(made);
    }
    return static_cast<MicrophoneObject*>(microphone->listener());
}

ArrayObject* MicrophoneNatives::get_names(NativeCall& call, ClassClosure*) {
    ArrayObject* names = ArrayObject::make(call.toplevel());
    for (const std::string& name : microphonesOf(call).names())
        names->push(call.core.newString(name)->atom());
    return names;
}

int32_t MicrophoneNatives::get_index(NativeCall& call, MicrophoneObject* self) {
    // Found by the device, in the same list that get() takes its index from.
    return microphonesOf(call).indexOf(microphoneDeviceOf(self));
}

String* MicrophoneNatives::get_name(NativeCall& call, MicrophoneObject* self) {
    return call.core.newString(microphoneDeviceOf(self).place.name);
}

bool MicrophoneNatives::get_muted(NativeCall&, MicrophoneObject* self) {
    return self->microphone->isMuted();
}

double MicrophoneNatives::get_activityLevel(NativeCall&, MicrophoneObject* self) {
    // A muted microphone reports -1, and its device is not asked.
    return self->microphone->isMuted() ? -1 : microphoneDeviceOf(self).activityLevel();
}

// --- Settings

double MicrophoneNatives::get_silenceLevel(NativeCall&, MicrophoneObject* self) {
    return microphoneDeviceOf(self).settings().silenceLevel;
}

int32_t MicrophoneNatives::get_silenceTimeout(NativeCall&, MicrophoneObject* self) {
    return microphoneDeviceOf(self).settings().silenceTimeout;
}

void MicrophoneNatives::setSilenceLevel(NativeCall&, MicrophoneObject* self, double level, int32_t timeout) {
    // Just the level needs the check: the timeout is an integer and cannot be NaN.
    microphoneDeviceOf(self).setSilenceLevel(finiteOrZero(level), timeout);
}

int32_t MicrophoneNatives::get_rate(NativeCall&, MicrophoneObject* self) {
    return microphoneDeviceOf(self).settings().rateKHz();
}

void MicrophoneNatives::setRate(NativeCall&, MicrophoneObject* self, int32_t rate) {
    microphoneDeviceOf(self).setRate(rate);
}

double MicrophoneNatives::get_gain(NativeCall&, MicrophoneObject* self) {
    return microphoneDeviceOf(self).settings().gain;
}

void MicrophoneNatives::setGain(NativeCall&, MicrophoneObject* self, double gain) {
    microphoneDeviceOf(self).setGain(finiteOrZero(gain));
}

bool MicrophoneNatives::get_useEchoSuppression(NativeCall&, MicrophoneObject* self) {
    return microphoneDeviceOf(self).settings().useEchoSuppression;
}

void MicrophoneNatives::setUseEchoSuppression(NativeCall&, MicrophoneObject* self, bool flag) {
    microphoneDeviceOf(self).setUseEchoSuppression(flag);
}

String* MicrophoneNatives::get_codec(NativeCall& call, MicrophoneObject* self) {
    // There are two answers: whatever is not Speex is reported as "NellyMoser".
    return call.core.internStringUTF8(microphoneDeviceOf(self).settings().isSpeex() ? "Speex" : "NellyMoser");
}

void MicrophoneNatives::setCodec(NativeCall& call, MicrophoneObject* self, String* name) {
    // Has to come first, as the next line calls a method of `name`.
    PlayerToplevel::of(call).checkNullArgument(name, "name");
    const bool known = microphoneDeviceOf(self).setCodec(name->toUTF8().c_str());
    // An unknown codec is no exception: the call returns normally, and the script learns of it
    // from an error event on this object.
    if (!known) dispatchErrorEvent(*self, call.core.newString("The codec string was unknown."));
}

int32_t MicrophoneNatives::get_framesPerPacket(NativeCall&, MicrophoneObject* self) {
    return microphoneDeviceOf(self).settings().framesPerPacket;
}

void MicrophoneNatives::setFramesPerPacket(NativeCall&, MicrophoneObject* self, int32_t count) {
    microphoneDeviceOf(self).setFramesPerPacket(count);
}

int32_t MicrophoneNatives::get_encodeQuality(NativeCall&, MicrophoneObject* self) {
    return microphoneDeviceOf(self).settings().encodeQuality;
}

void MicrophoneNatives::setEncodeQuality(NativeCall&, MicrophoneObject* self, int32_t quality) {
    microphoneDeviceOf(self).setEncodeQuality(quality);
}

// --- Hearing it

SoundTransformObject* MicrophoneNatives::get_soundTransform(NativeCall& call, MicrophoneObject* self) {
    return SoundTransformObject::make(PlayerToplevel::of(call), self->microphone->transform());
}

void MicrophoneNatives::set_soundTransform(NativeCall& call, MicrophoneObject* self,
                                           SoundTransformObject* value) {
    // Null is not a way to reset the transform. The check must precede record(), which needs an
    // object.
    PlayerToplevel::of(call).checkNullArgument(value, "soundTransform");
    self->microphone->setTransform(value->record());
}

void MicrophoneNatives::setLoopback(NativeCall& call, MicrophoneObject* self, bool flag) {
    // Unlike a camera's loopback this is no device setting. The microphone is attached to the root
    // movie's timeline sound, and turning it off attaches null there instead.
    TimelineSound::of(*PlayerToplevel::of(call).player().rootMovie)
        .attachAudio(flag ? self->microphone : nullptr, true);
}

}  // namespace ork2
