#pragma once

#include <string>
#include <vector>

#include "platform/host/types.h"

// Pictures of cameras. Main thread only.
namespace host {

// The names of what can give pictures, in a fixed order. Some drivers take their time: see audioInputs().
std::vector<std::string> cameras(bool waits = true);

// With the nearest size that the camera offers. Null: it cannot be had.
struct Camera;
Camera* openCamera(int index, int width, int height);
void closeCamera(Camera* camera);
// Never waits. True: there is a new picture, which is valid until the next call.
bool readCamera(Camera* camera, Pixels* picture);
bool isCameraGone(const Camera* camera);  // it has been unplugged, and must be opened anew

}  // namespace host
