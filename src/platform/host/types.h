#pragma once

#include <cstdint>

namespace host {

// A rectangle in pixels.
struct Box {
    int x = 0, y = 0, w = 0, h = 0;
    bool operator==(const Box&) const = default;
};

// A 32-bit picture that somebody else owns, top row first, each pixel 0xAARRGGBB. With `alpha` the colours
// are premultiplied; without it the top byte means nothing.
struct Pixels {
    uint32_t* data = nullptr;
    int width = 0, height = 0, rowBytes = 0;
    bool alpha = false;
};

}  // namespace host
