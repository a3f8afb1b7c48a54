/*
 * Holds one capture device with the settings and the newest frame that its users share. `addUser`
 * and `removeUser` count them on the script thread: the device opens for the first and closes
 * after the last. `poll` fetches pictures in between and tries again when the device is missing.
 * `setMode` closes it and raises `modeChanges_`, by which users notice that they must start again.
 */
#include "media/capture/camera_device.h"

#include <algorithm>
#include <cassert>
#include <utility>

#include "foundation/clock.h"
#include "foundation/player_globals.h"
#include "memory/script_thread.h"
#include "platform/host/camera.h"

CameraDevice::CameraDevice(const host::DevicePlace& place) : place(place) {
    setMode(request_);
}

// --- Settings

void CameraDevice::setQuality(int32_t bandwidth, int32_t quality) {
    // Two zeros leave the settings as they are; a single zero is stored.
    if (!bandwidth && !quality) return;
    settings_.bandwidth = std::max(bandwidth, 0);
    settings_.quality = std::clamp(quality, 0, 100);
}

void CameraDevice::setKeyFrameInterval(int32_t frames) {
    constexpr int32_t kMost = 48;
    settings_.keyFrameInterval = std::clamp(frames, 1, kMost);
}

void CameraDevice::setMotionLevel(int32_t level, int32_t timeoutMs) {
    settings_.motionLevel = std::clamp(level, 0, kNoMotionLevel);
    settings_.motionTimeout = timeoutMs == -1          ? kUsualMotionTimeout
                              : timeoutMs == INT32_MAX ? 0
                                                       : std::max(timeoutMs, 0);
}

void CameraDevice::setMode(const CameraRequest& request) {
    close();
    ++modeChanges_;
    const CameraMode nearest = request.nearestMode();
    // The nearest mode joins the list if it is new, so the choice below has it to pick from.
    if (std::ranges::find(modes_, nearest) == modes_.end()) modes_.insert(modes_.begin(), nearest);
    request_ = request;
    mode_ = chooseCameraMode(modes_, request);
    size_ = cameraFrameSize(mode_, request);
    // A request for 30 on a mode with 15 gives 15.
    framesPerSecond_ = std::min<double>(request.framesPerSecond, mode_.framesPerSecond);
}

void CameraDevice::takeSettingsOf(const CameraDevice& other) {
    // A change of mode would close the device under those who use it.
    if (users_) return;
    setMode(other.request_);
    settings_ = other.settings_;
}

// --- Capture

void CameraDevice::addUser() {
    assert(script_thread::isCurrent());
    ++users_;
    // The flag decides and not the count: after `setMode` there may be users while the device is
    // closed.
    if (!std::exchange(isCapturing_, true)) open();
}

void CameraDevice::open() {
    // Set even if opening fails, so that `poll` waits a full second between attempts.
    openedAt_ = Moment::now();
    camera_ = host::openCamera(place, mode_.width, mode_.height);
}

void CameraDevice::removeUser() {
    assert(script_thread::isCurrent());
    if (!--users_) close();
}

void CameraDevice::close() {
    camera_.reset();
    isCapturing_ = false;
    history_.clear();
    frame_.reset();
}

// One that was unplugged, or that another program has, may be there again later.
void CameraDevice::poll() {
    assert(script_thread::isCurrent());
    constexpr int32_t kRetryMs = 1000;
    if (camera_ && host::isCameraGone(camera_.get())) camera_.reset();
    if (isCapturing_ && !camera_ && millisecondsSince(openedAt_) >= kRetryMs) open();
    host::Pixels picture;
    // The picture is read before the rate is checked, so one that comes too early is dropped and
    // does not wait in the host.
    if (!camera_ || !host::readCamera(camera_.get(), &picture) || !history_.isNextDue(framesPerSecond_))
        return;
    history_.add(1, framesPerSecond_);
    // Each picture is a new object, since users tell a new frame by its pointer.
    frame_ = std::make_shared<CameraFrame>(picture, mode_, size_);
}

CameraRegistry& CameraRegistry::of(PlayerGlobals& globals) {
    if (!globals.cameras) {
        globals.cameras = new CameraRegistry;
        // The registry goes with the globals that own it.
        globals.onRelease([](PlayerGlobals& owner) { delete std::exchange(owner.cameras, nullptr); });
    }
    return *globals.cameras;
}
