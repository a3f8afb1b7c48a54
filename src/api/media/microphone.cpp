#include "api/media/microphone.h"

#include <cmath>

#include "api/events/raise.h"
#include "api/media/microphone.natives.h"
#include "api/media/sound_transform.h"
#include "media/sound/mixer/media_state.h"
#include "media/sound/mixer/timeline_sound.h"
#include "player/movie/movie_thread.h"
#include "security/scoped_context.h"
#include "vm2/classes/arrays/array.h"

namespace ork2 {
namespace {

using Natives = MicrophoneNatives;

MicrophoneList& listOf(NativeCall& call) {
    return MediaState::of(PlayerToplevel::of(call).player()).microphones;
}

MicrophoneDevice& deviceOf(const MicrophoneObject* self) {
    return self->microphone->device();
}

double finiteOrZero(double value) {
    return std::isfinite(value) ? value : 0;
}

}  // namespace

MicrophoneObject::MicrophoneObject(VTable* vtable, ScriptObject* prototype)
    : EventDispatcherObject(vtable, prototype) {
    PlayerToplevel::of(this).requireInternalConstruction(traits());
}

void MicrophoneObject::activityChanged(bool activating) {
    dispatchActivityEvent(*this, activating);
}

void MicrophoneObject::privacyChanged(bool isMuted) {
    dispatchStatusEvent(*this, isMuted ? "Microphone.Muted" : "Microphone.Unmuted", "status");
}

MicrophoneObject* Natives::get(NativeCall& call, ClassClosure*, int32_t index) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    const ExactRights rights(top.player(), &top.currentSecurityContext());
    Microphone* microphone = listOf(call).get(index);
    if (!microphone) return nullptr;
    if (!microphone->listener()) {
        auto* made = top.constructInternal<MicrophoneObject>(kClass);
        made->microphone = microphone;
        microphone->setListener(made);
    }
    return static_cast<MicrophoneObject*>(microphone->listener());
}

ArrayObject* Natives::get_names(NativeCall& call, ClassClosure*) {
    ArrayObject* names = ArrayObject::make(call.toplevel());
    for (const std::string& name : listOf(call).names()) names->push(call.core.newString(name)->atom());
    return names;
}

int32_t Natives::get_index(NativeCall&, MicrophoneObject* self) {
    return deviceOf(self).index;
}

String* Natives::get_name(NativeCall& call, MicrophoneObject* self) {
    return call.core.newString(listOf(call).names()[size_t(deviceOf(self).index)]);
}

bool Natives::get_muted(NativeCall&, MicrophoneObject* self) {
    return self->microphone->isMuted();
}

double Natives::get_activityLevel(NativeCall&, MicrophoneObject* self) {
    return self->microphone->isMuted() ? -1 : deviceOf(self).activityLevel();
}

// --- Settings

double Natives::get_silenceLevel(NativeCall&, MicrophoneObject* self) {
    return deviceOf(self).settings().silenceLevel;
}

int32_t Natives::get_silenceTimeout(NativeCall&, MicrophoneObject* self) {
    return deviceOf(self).settings().silenceTimeout;
}

void Natives::setSilenceLevel(NativeCall&, MicrophoneObject* self, double level, int32_t timeout) {
    deviceOf(self).setSilenceLevel(finiteOrZero(level), timeout);
}

int32_t Natives::get_rate(NativeCall&, MicrophoneObject* self) {
    return deviceOf(self).settings().rateKHz();
}

void Natives::setRate(NativeCall&, MicrophoneObject* self, int32_t rate) {
    deviceOf(self).setRate(rate);
}

double Natives::get_gain(NativeCall&, MicrophoneObject* self) {
    return deviceOf(self).settings().gain;
}

void Natives::setGain(NativeCall&, MicrophoneObject* self, double gain) {
    deviceOf(self).setGain(finiteOrZero(gain));
}

bool Natives::get_useEchoSuppression(NativeCall&, MicrophoneObject* self) {
    return deviceOf(self).settings().useEchoSuppression;
}

void Natives::setUseEchoSuppression(NativeCall&, MicrophoneObject* self, bool flag) {
    deviceOf(self).setUseEchoSuppression(flag);
}

String* Natives::get_codec(NativeCall& call, MicrophoneObject* self) {
    return call.core.internStringUTF8(deviceOf(self).settings().isSpeex() ? "Speex" : "NellyMoser");
}

void Natives::setCodec(NativeCall& call, MicrophoneObject* self, String* name) {
    PlayerToplevel::of(call).checkNullArgument(name, "name");
    const bool known = deviceOf(self).setCodec(name->toUTF8().c_str());
    if (!known) dispatchErrorEvent(*self, call.core.newString("The codec string was unknown."));
}

int32_t Natives::get_framesPerPacket(NativeCall&, MicrophoneObject* self) {
    return deviceOf(self).settings().framesPerPacket;
}

void Natives::setFramesPerPacket(NativeCall&, MicrophoneObject* self, int32_t count) {
    deviceOf(self).setFramesPerPacket(count);
}

int32_t Natives::get_encodeQuality(NativeCall&, MicrophoneObject* self) {
    return deviceOf(self).settings().encodeQuality;
}

void Natives::setEncodeQuality(NativeCall&, MicrophoneObject* self, int32_t quality) {
    deviceOf(self).setEncodeQuality(quality);
}

// --- Hearing it

SoundTransformObject* Natives::get_soundTransform(NativeCall& call, MicrophoneObject* self) {
    return SoundTransformObject::make(PlayerToplevel::of(call), self->microphone->transform());
}

void Natives::set_soundTransform(NativeCall& call, MicrophoneObject* self, SoundTransformObject* value) {
    PlayerToplevel::of(call).checkNullArgument(value, "soundTransform");
    self->microphone->setTransform(value->record());
}

void Natives::setLoopback(NativeCall& call, MicrophoneObject* self, bool flag) {
    TimelineSound::of(*PlayerToplevel::of(call).player().rootMovie)
        .attachAudio(flag ? self->microphone : nullptr, true);
}

}  // namespace ork2
