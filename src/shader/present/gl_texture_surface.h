#pragma once

#include "raster/raster_target.h"
#include "shader/present/window_presenter.h"

// A window's picture that software paints and the graphics card only shows: each finished rectangle is copied
// to a texture. When the card fails, the surface becomes invalid.
class GlTextureWindowSurface final : public SoftwareSurface {
  public:
    GlTextureWindowSurface(int32_t width, int32_t height, WindowPresenter presenter)
        : SoftwareSurface(width, height, kPixels32), presenter_(std::move(presenter)) {}
    ~GlTextureWindowSurface() override;

    bool allocate() override;
    void blitRect(int x, int y, int width, int height) override;
    void present() override;

  private:
    WindowPresenter presenter_;
    GlPicture picture_;
};
