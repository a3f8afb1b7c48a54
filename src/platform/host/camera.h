#pragma once

#include <memory>
#include <string>
#include <vector>

#include "platform/host/device_place.h"
#include "platform/host/types.h"

// Pictures of cameras. Main thread only.
namespace host {

// The names of what can give pictures, in a fixed order. Some drivers take their time: see audioInputs().
std::vector<std::string> cameras(bool afresh);

// Takes pictures of the nearest size that the camera offers, for as long as somebody keeps it. It opens
// beside its user. Null: it cannot be had.
struct Camera;
std::shared_ptr<Camera> openCamera(const DevicePlace& place, int width, int height);
// Never waits. True: there is a new picture, which is valid until the next call.
bool readCamera(Camera* camera, Pixels* picture);
bool isCameraGone(const Camera* camera);  // unplugged, or taken by another program: it must be opened anew

}  // namespace host
