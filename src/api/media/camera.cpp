/*
 * Connects scripts to the player's cameras. get() finds a camera and ties it to one script object
 * in both directions: the object points to the camera for the natives, and the camera points back
 * to it as the listener through which activity and privacy changes become events. Settings are not
 * stored here but read from and written to the camera's device on each call, so the object must
 * have its camera before a native uses it.
 */
#include "api/media/camera.h"

#include <cmath>

#include "api/events/raise.h"
#include "api/media/camera.natives.h"
#include "media/sound/mixer/media_state.h"
#include "security/scoped_context.h"
#include "vm2/classes/arrays/array.h"

namespace ork2 {
namespace {

CameraList& camerasOf(NativeCall& call) {
    return MediaState::of(PlayerToplevel::of(call).player()).cameras;
}

// Needs `camera` to be set, which get() does right after construction.
CameraDevice& cameraDeviceOf(const CameraObject* self) {
    return self->camera->device();
}

}  // namespace

CameraObject::CameraObject(VTable* vtable, ScriptObject* prototype)
    : EventDispatcherObject(vtable, prototype) {
    PlayerToplevel::of(this).requireInternalConstruction(traits());
}

// Looks at the listeners anew on each call, so the answer follows scripts as they add and remove
// them.
bool CameraObject::hearsActivity() {
    return hasListenersFor(PlayerVmCore::of(core()).name<"activity">());
}

void CameraObject::activityChanged(bool activating) {
    dispatchActivityEvent(*this, activating);
}

// Both events have the level "status", so a script can tell them apart by the code alone.
void CameraObject::privacyChanged(bool isMuted) {
    dispatchStatusEvent(*this, isMuted ? "Camera.Muted" : "Camera.Unmuted", "status");
}

CameraObject* CameraNatives::get(NativeCall& call, ClassClosure*, String* name) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    // Stays in force until get() returns, so that the lookup and the construction both run under
    // it.
    const ExactRights rights(top.player(), &top.currentSecurityContext());
    // A null name becomes nullopt and thus stays distinct from an empty string.
    Camera* const camera =
        camerasOf(call).get(name ? std::optional(name->toUTF8()) : std::nullopt, ScriptMachine::kSecond);
    if (!camera) return nullptr;
    // A later get() of the same camera returns the same object, with the listeners that scripts
    // have added to it. The cast below relies on the listener being a CameraObject, as the one set
    // here is.
    if (!camera->listener) {
        auto* const made = top.constructInternal<CameraObject>(kClass);
        made->camera = camera;
        camera->listener = made;
    }
    return static_cast<CameraObject*>(camera->listener);
}

ArrayObject* CameraNatives::get_names(NativeCall& call, ClassClosure*) {
    ArrayObject* names = ArrayObject::make(call.toplevel());
    // The array is filled anew on each call, so a script that changes it does not change the list
    // of cameras.
    for (const std::string& name : camerasOf(call).names()) names->push(call.core.newString(name)->atom());
    return names;
}

int32_t CameraNatives::get_index(NativeCall& call, CameraObject* self) {
    return camerasOf(call).indexOf(cameraDeviceOf(self));
}

String* CameraNatives::get_name(NativeCall& call, CameraObject* self) {
    return call.core.newString(cameraDeviceOf(self).place.name);
}

bool CameraNatives::get_muted(NativeCall&, CameraObject* self) {
    return self->camera->isMuted();
}

double CameraNatives::get_activityLevel(NativeCall&, CameraObject* self) {
    return self->camera->activityLevel();
}

double CameraNatives::get_currentFps(NativeCall&, CameraObject* self) {
    return self->camera->currentFps();
}

// --- Settings

int32_t CameraNatives::get_width(NativeCall&, CameraObject* self) {
    return cameraDeviceOf(self).size().width;
}

int32_t CameraNatives::get_height(NativeCall&, CameraObject* self) {
    return cameraDeviceOf(self).size().height;
}

double CameraNatives::get_fps(NativeCall&, CameraObject* self) {
    return cameraDeviceOf(self).framesPerSecond();
}

void CameraNatives::setMode(NativeCall&, CameraObject* self, int32_t width, int32_t height, double fps,
                            bool favorArea) {
    // A NaN or infinite rate reaches the device as 0. Width and height go on as they are.
    cameraDeviceOf(self).setMode({width, height, std::isfinite(fps) ? fps : 0, favorArea});
}

int32_t CameraNatives::get_bandwidth(NativeCall&, CameraObject* self) {
    return cameraDeviceOf(self).settings().bandwidth;
}

int32_t CameraNatives::get_quality(NativeCall&, CameraObject* self) {
    return cameraDeviceOf(self).settings().quality;
}

void CameraNatives::setQuality(NativeCall&, CameraObject* self, int32_t bandwidth, int32_t quality) {
    cameraDeviceOf(self).setQuality(bandwidth, quality);
}

int32_t CameraNatives::get_keyFrameInterval(NativeCall&, CameraObject* self) {
    return cameraDeviceOf(self).settings().keyFrameInterval;
}

void CameraNatives::setKeyFrameInterval(NativeCall&, CameraObject* self, int32_t frames) {
    cameraDeviceOf(self).setKeyFrameInterval(frames);
}

int32_t CameraNatives::get_motionLevel(NativeCall&, CameraObject* self) {
    return cameraDeviceOf(self).settings().motionLevel;
}

int32_t CameraNatives::get_motionTimeout(NativeCall&, CameraObject* self) {
    return cameraDeviceOf(self).settings().motionTimeout;
}

// Level and timeout are set together but read back one by one.
void CameraNatives::setMotionLevel(NativeCall&, CameraObject* self, int32_t level, int32_t timeout) {
    cameraDeviceOf(self).setMotionLevel(level, timeout);
}

bool CameraNatives::get_loopback(NativeCall&, CameraObject* self) {
    return cameraDeviceOf(self).settings().loopback;
}

void CameraNatives::setLoopback(NativeCall&, CameraObject* self, bool flag) {
    cameraDeviceOf(self).setLoopback(flag);
}

}  // namespace ork2
