#pragma once

#include <memory>

#include "raster/raster_target.h"

class GlContext;
class StandalonePlayer;

// How a window's picture gets to the screen: by software, shown by the graphics card, or put together by it.
// The movie asks for a card, or the user's configuration; whatever fails on that way ends on the software
// surface.
class Presentation {
  public:
    explicit Presentation(StandalonePlayer& player) : player_(player) {}

    std::unique_ptr<RasterTarget> makeSurface(int32_t width, int32_t height);  // null: none can be had
    bool isOutdated() const;  // another surface is wanted instead of the last one

  private:
    enum class GpuLevel { kNone, kDirectBlit, kCompositing };

    GpuLevel wantedLevel() const;
    GpuLevel probeGlRenderer(int32_t width, int32_t height);
    std::unique_ptr<RasterTarget> makeGpuSurface(int32_t width, int32_t height);

    StandalonePlayer& player_;
    std::shared_ptr<GlContext> context_;
    bool isProbed_ = false, isOnCard_ = false;
};
