#pragma once

#include <cmath>
#include <cstdint>
#include <vector>

#include "media/video/h263/h263.h"

// What a camera might see: a texture that drifts by fractions of pixels, a band that moves otherwise, a still
// corner, a patch of noise, and a cut every 40 pictures.
class Scene {
  public:
    Scene(int width, int height) : width_(width), height_(height), pixels_(size_t(width * height * 3)) {}

    SourcePicture at(int time) {
        for (int y = 0; y < height_; y++) {
            for (int x = 0; x < width_; x++) {
                const bool still = x < width_ / 3 && y < height_ / 3, band = y / 8 % 5 == 3;
                const float t = still ? 0 : float(time), cut = float(time / 40);
                const float u = float(x) + t * (band ? -0.9f : 0.6f) + cut * 50,
                            v = float(y) - t * (band ? 0.5f : 0.3f);
                const float wave =
                    std::sin(u * 0.31f + 2 * std::sin(v * 0.17f)) + std::sin(v * 0.43f + u * 0.05f);
                const bool noisy = x > width_ * 7 / 8 && y > height_ * 3 / 4;
                for (int colour = 0; colour < 3; colour++) {
                    noise_ = noise_ * 1103515245 + 12345;
                    pixels_[size_t((y * width_ + x) * 3 + colour)] =
                        noisy ? uint8_t(noise_ >> 16) : uint8_t(128 + wave * float(20 + 20 * colour));
                }
            }
        }
        return {SourceFormat::kBgr24, width_, height_, false, width_ * 3, pixels_.data()};
    }

  private:
    int width_, height_;
    std::vector<uint8_t> pixels_;
    uint32_t noise_ = 1;
};
