#pragma once

#include <cstdint>
#include <vector>

// How a camera's pictures are to be: scripts ask for a size and a rate, and get what comes near them.

struct CameraMode {
    int32_t width = 0, height = 0, framesPerSecond = 0;
    bool operator==(const CameraMode&) const = default;
};

struct CameraRequest {
    // Kept within what any camera could do.
    CameraRequest(int32_t width, int32_t height, double framesPerSecond, bool favorsArea);

    CameraMode nearestMode() const;  // of the sizes that cameras have

    int32_t width, height;
    double framesPerSecond;
    bool favorsArea;  // rather than the rate
};

// The best of `modes`, which are not empty.
CameraMode chooseCameraMode(const std::vector<CameraMode>& modes, const CameraRequest& request);

// Of a mode's picture, as much as has the request's shape, but no more pixels than it asks for.
struct CameraFrameSize {
    int32_t width, height;
};
CameraFrameSize cameraFrameSize(const CameraMode& mode, const CameraRequest& request);
