#pragma once

#include <deque>
#include <vector>

#include "raster/gpu_card.h"
#include "raster/raster_target.h"
#include "shader/present/window_presenter.h"

class RasterClient;

// A window's picture that the graphics card puts together. Shapes are painted in software, in the surface's
// own pixels, and taken over from there; bitmaps, plain rectangles, video and pictures in space the card
// draws itself. When it fails, the surface becomes invalid with the next present().
class GpuBlendWindowSurface final : public SoftwareSurface, private GpuCard {
  public:
    GpuBlendWindowSurface(int32_t width, int32_t height, RasterClient& client, WindowPresenter presenter)
        : SoftwareSurface(width, height, kPixels32Alpha), client_(client), presenter_(std::move(presenter)) {}
    ~GpuBlendWindowSurface() override;

    bool allocate() override;
    GpuRenderTarget* gpuTarget() override { return disable3DCount ? nullptr : this; }
    void blitRect(int x, int y, int width, int height) override {
        presenter_.addChanged({x, y, width, height});
    }
    void present() override;

    // What the card has now: rows of 32-bit pixels. Slow.
    bool readPixels(const Rect& area, uint8_t* pixels, int32_t rowBytes);

  private:
    using Corners = std::array<FloatPoint, 4>;  // top left, top right, bottom left, bottom right

    void setClip(const Rect& pixels) override;
    void clear(const Rect& pixels, uint32_t rgb) override;
    void blitSoftwareRect(const Rect& pixels) override;
    void beginSoftwarePass(const Rect& pixels) override;
    void endSoftwarePass(const Rect& pixels) override;
    bool hadSoftwarePass() const override { return hadSoftwarePass_; }
    void blitSurface(const RasterTarget& picture, AcceleratedCopy& copy, const Rect& from, Point to,
                     const BlendGroup* group) override;
    void fillRect(const Rect& pixels, uint32_t argb, const BlendGroup* group) override;
    void drawQuad3D(const ProjectedQuad& quad, const RasterTarget& picture, AcceleratedCopy& copy) override;
    void beginLayer(const Rect& pixels) override;
    void endLayer(const Rect& clip, const BlendGroup& group) override;
    std::shared_ptr<GpuVideoSurface> makeVideoSurface(int width, int height, VideoForm form) override;
    bool blitTransformed(GpuVideoSurface& video, const Corners& corners, const BlendGroup* group) override;

    GlContext& context() const { return presenter_.context(); }
    void log(const char* format, ...) __attribute__((format(printf, 2, 3)));

    GlPicture& target() { return targets_[depth_]; }
    void useTarget();
    void clearTarget(const Rect& pixels, uint32_t argb);
    // Makes the card ready to blend inside `area`. Null: nothing is to be drawn.
    const GlFragmentProgram* selectBlitProgram(BlitProgramKey::Source source, const BlendGroup* group,
                                               const Rect& area);
    void copyBackBuffer(const Rect& area);
    void bindCopy(const RasterTarget& picture, AcceleratedCopy& copy, bool smooth);  // as texture 0
    void drawRect(const Rect& to, const Corners& from);
    // Convex. What it covers of a pixel counts; `putTexture` gives OpenGL the place in texture 0 for one on
    // the screen.
    template <typename PutTexture>
    void drawOutline(const std::vector<FloatPoint>& outline, PutTexture putTexture);
    void finishDrawing();

    RasterClient& client_;
    WindowPresenter presenter_;
    std::deque<GlPicture> targets_;  // the window's picture, then the layers that are open
    std::vector<Rect> drawn_{1};     // what of each has been drawn into
    size_t depth_ = 0;
    Rect clip_;
    bool hadSoftwarePass_ = false;
    GlPicture copy_;  // of the target, for programs that read it
    unsigned source_ = 0;
    GlFragmentProgram fixed_ = {};  // stands for the fixed pipeline
};
