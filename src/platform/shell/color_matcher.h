#pragma once

#include <memory>
#include <string>
#include <vector>

#include "platform/host/types.h"

// Turns colours of movies, which are sRGB, into those of a screen.
class ColorMatcher {
  public:
    // Null: the profile is none, or not one of a screen. Colours are then shown as they are.
    static std::unique_ptr<ColorMatcher> make(const std::string& displayProfile);
    ~ColorMatcher();

    // That part of the picture in the screen's colours; valid until the next call.
    host::Pixels match(const host::Pixels& picture, host::Box part);

  private:
    explicit ColorMatcher(void* transform) : transform_(transform) {}

    void* const transform_;
    std::vector<uint32_t> matched_;
};
