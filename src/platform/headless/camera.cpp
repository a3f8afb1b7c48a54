#include "platform/host/camera.h"

#include <algorithm>
#include <cassert>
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
Camera* opened = nullptr;  // the last one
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
    return opened ? Box{.w = opened->width, .h = opened->height} : Box{};
}

std::vector<std::string> cameras(bool waits) {
    assert(script_thread::isCurrent());
    if (waits) sleepMs(cameraSearchMs);
    return pluggedCameras;
}

Camera* openCamera(int index, int width, int height) {
    assert(script_thread::isCurrent());
    if (size_t(index) >= pluggedCameras.size()) return nullptr;
    fedPicture.clear();
    return opened = new Camera{pluggedCameras[size_t(index)], width, height};
}

void closeCamera(Camera* camera) {
    assert(script_thread::isCurrent());
    if (opened == camera) opened = nullptr;
    delete camera;
}

bool isCameraGone(const Camera* camera) {
    return std::ranges::find(pluggedCameras, camera->name) == pluggedCameras.end();
}

bool readCamera(Camera* camera, Pixels* picture) {
    assert(script_thread::isCurrent());
    if (fedPicture.empty() || isCameraGone(camera)) return false;
    taken.swap(fedPicture);
    fedPicture.clear();
    *picture = {taken.data(), fedWidth, int(taken.size()) / fedWidth, fedWidth * 4};
    return true;
}

}  // namespace host
