#include "api/media/camera.h"

#include <cmath>

#include "api/events/raise.h"
#include "api/media/camera.natives.h"
#include "media/sound/mixer/media_state.h"
#include "security/scoped_context.h"
#include "vm2/classes/arrays/array.h"

namespace ork2 {
namespace {

using Natives = CameraNatives;

CameraList& listOf(NativeCall& call) {
    return MediaState::of(PlayerToplevel::of(call).player()).cameras;
}

CameraDevice& deviceOf(const CameraObject* self) {
    return self->camera->device();
}

}  // namespace

CameraObject::CameraObject(VTable* vtable, ScriptObject* prototype)
    : EventDispatcherObject(vtable, prototype) {
    PlayerToplevel::of(this).requireInternalConstruction(traits());
}

bool CameraObject::hearsActivity() {
    return hasListenersFor(PlayerVmCore::of(core()).name<"activity">());
}

void CameraObject::activityChanged(bool activating) {
    dispatchActivityEvent(*this, activating);
}

void CameraObject::privacyChanged(bool isMuted) {
    dispatchStatusEvent(*this, isMuted ? "Camera.Muted" : "Camera.Unmuted", "status");
}

CameraObject* Natives::get(NativeCall& call, ClassClosure*, String* name) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    const ExactRights rights(top.player(), &top.currentSecurityContext());
    Camera* const camera =
        listOf(call).get(name ? std::optional(name->toUTF8()) : std::nullopt, ScriptMachine::kSecond);
    if (!camera) return nullptr;
    if (!camera->listener) {
        auto* const made = top.constructInternal<CameraObject>(kClass);
        made->camera = camera;
        camera->listener = made;
    }
    return static_cast<CameraObject*>(camera->listener);
}

ArrayObject* Natives::get_names(NativeCall& call, ClassClosure*) {
    ArrayObject* names = ArrayObject::make(call.toplevel());
    for (const std::string& name : listOf(call).names()) names->push(call.core.newString(name)->atom());
    return names;
}

int32_t Natives::get_index(NativeCall&, CameraObject* self) {
    return deviceOf(self).index;
}

String* Natives::get_name(NativeCall& call, CameraObject* self) {
    return call.core.newString(listOf(call).names()[size_t(deviceOf(self).index)]);
}

bool Natives::get_muted(NativeCall&, CameraObject* self) {
    return self->camera->isMuted();
}

double Natives::get_activityLevel(NativeCall&, CameraObject* self) {
    return self->camera->activityLevel();
}

double Natives::get_currentFps(NativeCall&, CameraObject* self) {
    return self->camera->currentFps();
}

// --- Settings

int32_t Natives::get_width(NativeCall&, CameraObject* self) {
    return deviceOf(self).size().width;
}

int32_t Natives::get_height(NativeCall&, CameraObject* self) {
    return deviceOf(self).size().height;
}

double Natives::get_fps(NativeCall&, CameraObject* self) {
    return deviceOf(self).framesPerSecond();
}

void Natives::setMode(NativeCall&, CameraObject* self, int32_t width, int32_t height, double fps,
                      bool favorArea) {
    deviceOf(self).setMode({width, height, std::isfinite(fps) ? fps : 0, favorArea});
}

int32_t Natives::get_bandwidth(NativeCall&, CameraObject* self) {
    return deviceOf(self).settings().bandwidth;
}

int32_t Natives::get_quality(NativeCall&, CameraObject* self) {
    return deviceOf(self).settings().quality;
}

void Natives::setQuality(NativeCall&, CameraObject* self, int32_t bandwidth, int32_t quality) {
    deviceOf(self).setQuality(bandwidth, quality);
}

int32_t Natives::get_keyFrameInterval(NativeCall&, CameraObject* self) {
    return deviceOf(self).settings().keyFrameInterval;
}

void Natives::setKeyFrameInterval(NativeCall&, CameraObject* self, int32_t frames) {
    deviceOf(self).setKeyFrameInterval(frames);
}

int32_t Natives::get_motionLevel(NativeCall&, CameraObject* self) {
    return deviceOf(self).settings().motionLevel;
}

int32_t Natives::get_motionTimeout(NativeCall&, CameraObject* self) {
    return deviceOf(self).settings().motionTimeout;
}

void Natives::setMotionLevel(NativeCall&, CameraObject* self, int32_t level, int32_t timeout) {
    deviceOf(self).setMotionLevel(level, timeout);
}

bool Natives::get_loopback(NativeCall&, CameraObject* self) {
    return deviceOf(self).settings().loopback;
}

void Natives::setLoopback(NativeCall&, CameraObject* self, bool flag) {
    deviceOf(self).setLoopback(flag);
}

}  // namespace ork2
