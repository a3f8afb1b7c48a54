/*
 * Picks the camera mode for a script's request, and how much of its picture to keep. Requests are
 * clamped on construction, so that the divisions by their sides are never by zero.
 * chooseCameraMode narrows a list by area and rate, and cameraFrameSize cuts the chosen mode to
 * the shape asked for.
 */
#include "media/capture/camera_mode.h"

#include <algorithm>

CameraRequest::CameraRequest(int32_t wantedWidth, int32_t wantedHeight, double wantedRate, bool favorsArea)
    : favorsArea(favorsArea) {
    constexpr int kMost = 10000;
    width = std::clamp(wantedWidth, 1, kMost);
    height = std::clamp(wantedHeight, 1, kMost);
    framesPerSecond = std::clamp<double>(wantedRate, 0, kMost);
}

CameraMode CameraRequest::nearestMode() const {
    constexpr int kColumns = 16, kRows = 12, kMost = 4096;
    // Sides go down to a multiple of 16 or 12: 170x125 becomes 160x120.
    return {std::clamp(width / kColumns * kColumns, kColumns, kMost),
            std::clamp(height / kRows * kRows, kRows, kMost), int32_t(framesPerSecond + 0.5)};
}

// The largest part of the mode's picture that has the request's shape.
static CameraFrameSize cropToShape(const CameraMode& mode, const CameraRequest& request) {
    // A mode of 640x480 for a request of 160x90 keeps its width and becomes 640x360.
    const double shape = double(request.width) / request.height;
    if (shape > double(mode.width) / mode.height) {
        return {mode.width, std::max(int32_t(mode.width / shape + 0.5), 1)};
    }
    return {std::max(int32_t(shape * mode.height + 0.5), 1), mode.height};
}

// Of both scores the lower is better. A picture that is a little larger than asked is best, then one that is
// a little smaller.
static float scoreArea(const CameraMode& mode, const CameraRequest& request) {
    const CameraFrameSize size = cropToShape(mode, request);
    const float percent =
        float(size.width) * float(size.height) * 100 / (float(request.width) * float(request.height));
    // 120 percent scores 20, 80 scores 39, 150 scores 75 and 50 scores 83.
    if (percent >= 100) return percent <= 133 ? percent - 100 : percent - 75;
    return percent >= 75 ? percent - 41 : 133 - percent;
}

static float scoreRate(const CameraMode& mode, const CameraRequest& request) {
    // At least 1, as a request may have rate 0. With 15 wanted, 12 scores 20, and 15 or more
    // scores 0.
    const int32_t wanted = std::max(request.nearestMode().framesPerSecond, 1);
    return std::max(100 - float(mode.framesPerSecond) * 100 / float(wanted), 0.0F);
}

// Area and rate take turns, and each drops what is worse than good enough.
CameraMode chooseCameraMode(const std::vector<CameraMode>& modes, const CameraRequest& request) {
    // Passes 0 and 1 keep what is good enough, pass 2 only the best; pass 3 takes the first of the
    // best, so list order decides ties. For 160x120 at 15, given 160x120 at 10 and 176x132 at 15,
    // area keeps both (0 and 21), then rate drops the first (33).
    constexpr float kGoodArea = 58, kGoodRate = 20, kRounding = 0.001F;
    std::vector<CameraMode> left = modes;
    for (int pass = 0;; ++pass) {
        const bool isAreasTurn = (pass % 2 == 0) == request.favorsArea;
        auto score = [&](const CameraMode& mode) {
            return isAreasTurn ? scoreArea(mode, request) : scoreRate(mode, request);
        };
        const CameraMode best = *std::ranges::min_element(left, {}, score);
        if (pass == 3) return best;
        float limit = score(best);
        if (pass < 2) limit = std::max(limit, isAreasTurn ? kGoodArea : kGoodRate);
        // The best is itself within the limit, so the list never runs empty.
        std::erase_if(left, [&](const CameraMode& mode) { return score(mode) > limit + kRounding; });
    }
}

CameraFrameSize cameraFrameSize(const CameraMode& mode, const CameraRequest& request) {
    const CameraFrameSize size = cropToShape(mode, request);
    // Both have the same shape, so comparing widths is enough.
    return size.width > request.width ? CameraFrameSize{request.width, request.height} : size;
}
