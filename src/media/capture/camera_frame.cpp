/*
 * Turns one camera picture into the blue, green and red bytes that are shown and encoded. The
 * constructor works out which picture columns and rows each frame pixel covers, then averages
 * them. It stores rows from the bottom up, and fetchRow turns that round when it reads.
 */
#include "media/capture/camera_frame.h"

#include <algorithm>
#include <cmath>

namespace {

struct Span {
    int from, to;
};

// Which pixels of the picture each column or row of the frame covers; at least one.
std::vector<Span> coveredBy(int frameSide, int modeSide, int pictureSide, double scale) {
    // Picture and frame are both centred on the mode's rectangle. A picture side of 640 at scale
    // 0.25, in a mode of 160 with a frame of 120, starts at 20, so the first span is pixels 80 to
    // 83.
    const double start = (modeSide - frameSide) / 2 - (modeSide - pictureSide * scale) / 2;
    std::vector<Span> spans;
    for (int i = 0; i < frameSide; ++i) {
        const int from = std::clamp(int(std::lround((start + i) / scale)), 0, pictureSide - 1);
        const int to = int(std::lround((start + i + 1) / scale));
        // When the picture is enlarged both ends may round to the same pixel; an empty span would
        // make the averaging divide by zero.
        spans.push_back({from, std::clamp(to, from + 1, pictureSide)});
    }
    return spans;
}

}  // namespace

CameraFrame::CameraFrame(const host::Pixels& picture, const CameraMode& mode, const CameraFrameSize& size)
    : size_(size), pixels_(size_t(size.width) * size_t(size.height) * 3) {
    // The larger ratio fills the mode both ways and lets the rest stick out: 640x360 for 160x120
    // takes 1/3, not 1/4.
    const double scale = std::max(double(mode.width) / picture.width, double(mode.height) / picture.height);
    const std::vector<Span> columns = coveredBy(size.width, mode.width, picture.width, scale),
                            rows = coveredBy(size.height, mode.height, picture.height, scale);
    uint8_t* out = pixels_.data();
    for (auto row = rows.rbegin(); row != rows.rend(); ++row) {
        for (const Span& column : columns) {
            uint32_t blue = 0, green = 0, red = 0;
            for (int y = row->from; y < row->to; ++y) {
                const uint32_t* const line = picture.data + ptrdiff_t(y) * picture.rowBytes / 4;
                for (int x = column.from; x < column.to; ++x) {
                    blue += line[x] & 255;
                    green += line[x] >> 8 & 255;
                    red += line[x] >> 16 & 255;
                }
            }
            const auto count = uint32_t((row->to - row->from) * (column.to - column.from));
            for (const uint32_t sum : {blue, green, red}) *out++ = uint8_t(sum / count);
        }
    }
}

void CameraFrame::fetchRow(int x, int y, int count, uint32_t* pixels) {
    constexpr uint32_t kOpaque = 0xFF000000;
    const uint8_t* const row =
        &pixels_[size_t(size_.height - 1 - std::clamp(y, 0, size_.height - 1)) * size_t(size_.width) * 3];
    // Places outside the frame repeat its nearest edge pixel.
    for (const int end = x + count; x < end; ++x) {
        const uint8_t* const pixel = row + std::clamp(x, 0, size_.width - 1) * 3;
        *pixels++ = kOpaque | uint32_t(pixel[2]) << 16 | uint32_t(pixel[1]) << 8 | pixel[0];
    }
}
