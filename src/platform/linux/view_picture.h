#pragma once

#include <cairo.h>

#include <functional>
#include <utility>

#include "platform/host/types.h"

namespace host {

// The picture of a window's view, 32 bits without alpha. A new size keeps what both sizes show; the rest is
// white until the player draws there, and so is all of it at another density. Memory is taken when it is
// first drawn or looked at: a window is made before its movie's size is known.
class ViewPicture {
  public:
    static constexpr int kMaxSide = 8192;  // a movie may ask for any size

    // Takes the memory where the window system reads it best; without one it may lie anywhere.
    using MakeSurface = std::function<cairo_surface_t*(int width, int height)>;

    ViewPicture(int width, int height, MakeSurface make = {}) : make_(std::move(make)) {
        resize(width, height, 1);
    }
    ~ViewPicture() { cairo_surface_destroy(surface_); }
    ViewPicture(const ViewPicture&) = delete;
    ViewPicture& operator=(const ViewPicture&) = delete;

    // `density`: how many pixels the picture has for each of the view's, across and down. Afterwards all of
    // the view is to be shown anew.
    void resize(int width, int height, int density);
    Box view() const { return {0, 0, pixels_.width / density_, pixels_.height / density_}; }
    int density() const { return density_; }

    // Both answer the part of the picture that looks otherwise than before, with no size when nothing does. A
    // picture that is scaled counts as new everywhere.
    Box draw(const Pixels& from, Box source, Box target);
    Box fill(Box box, uint32_t rgb);

    cairo_surface_t* surface();
    const Pixels& pixels() const { return pixels_; }  // the data is there when the surface is

  private:
    template <class RowAt>
    Box replace(Box box, RowAt rowAt);  // rowAt(y): the new pixels of the box in that row of the picture

    const MakeSurface make_;
    cairo_surface_t* surface_ = nullptr;
    Pixels pixels_;
    int density_ = 1;
};

Box intersection(Box a, Box b);

}  // namespace host
