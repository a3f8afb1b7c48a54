/*
 * Plays a camera from pictures held in memory. setCameras says which names are plugged in,
 * feedCamera lays one picture ready, and readCamera hands it out once. Opening a camera or
 * changing the list drops a picture not yet read, so feeding has to come after both.
 */
#include "platform/host/camera.h"

#include <algorithm>
#include <cassert>
#include <memory>
#include <vector>

#include "memory/script_thread.h"
#include "platform/headless/headless.h"
#include "platform/host/clock.h"

namespace host {

struct Camera {
    std::string name;
    int width, height;
};

namespace {

std::vector<std::string> pluggedCameras;
int cameraSearchMs = 0;
// Weak, so that the camera lives only as long as its user holds it; afterwards cameraSize gives an
// empty box.
std::weak_ptr<Camera> opened;  // the last one
std::vector<uint32_t> fedPicture, taken;
int fedWidth = 0;

}  // namespace

void setCameras(const std::vector<std::string>& names, int searchMs) {
    pluggedCameras = names;
    cameraSearchMs = searchMs;
    fedPicture.clear();
}

void feedCamera(const std::vector<uint32_t>& pixels, int width) {
    fedPicture = pixels;
    fedWidth = width;
}

Box cameraSize() {
    const std::shared_ptr<Camera> camera = opened.lock();
    return camera ? Box{.w = camera->width, .h = camera->height} : Box{};
}

std::vector<std::string> cameras(bool afresh) {
    assert(script_thread::isCurrent());
    if (afresh) sleepMs(cameraSearchMs);
    return pluggedCameras;
}

std::shared_ptr<Camera> openCamera(const DevicePlace& place, int width, int height) {
    assert(script_thread::isCurrent());
    if (place.in(pluggedCameras) < 0) return nullptr;
    fedPicture.clear();
    const auto camera = std::make_shared<Camera>(place.name, width, height);
    opened = camera;
    return camera;
}

// Goes by name alone: a camera plugged in again under the same name counts as there.
bool isCameraGone(const Camera* camera) {
    return std::ranges::find(pluggedCameras, camera->name) == pluggedCameras.end();
}

bool readCamera(Camera* camera, Pixels* picture) {
    assert(script_thread::isCurrent());
    if (fedPicture.empty() || isCameraGone(camera)) return false;
    // The caller gets a pointer into taken, not a copy. It holds until the next picture is read,
    // as feeding only touches fedPicture.
    taken.swap(fedPicture);
    fedPicture.clear();
    *picture = {taken.data(), fedWidth, int(taken.size()) / fedWidth, fedWidth * 4};
    return true;
}

}  // namespace host
