#pragma once

#include "platform/host/window.h"
#include "platform/shell/color_matcher.h"
#include "raster/raster_target.h"

class StandalonePlayer;

bool matchesColors(const StandalonePlayer& player);  // to the screen, as the movie wants; only software can

// Where a picture goes on a screen of another shape: as large as it fits, in the middle, between two bars.
struct FittedPicture {
    host::Box place;
    host::Box bars[2];
};
FittedPicture fitPicture(int width, int height, int screenWidth, int screenHeight);

// The picture that the renderer paints for a window. Finished rectangles are copied to it.
class WindowSurface final : public SoftwareSurface {
  public:
    WindowSurface(StandalonePlayer& player, int32_t width, int32_t height)
        : SoftwareSurface(width, height, kPixels32), player_(player) {}

    void blitRect(int x, int y, int width, int height) override;
    // The whole picture, when a part of the stage fills the screen; blitRect then does nothing.
    void present() override;

  private:
    host::Pixels picture() const;
    void draw(host::Box source, host::Box target);

    StandalonePlayer& player_;
    std::unique_ptr<ColorMatcher> colors_;  // null until the movie wants them matched, or they cannot be
    bool colorsAsked_ = false;
};
