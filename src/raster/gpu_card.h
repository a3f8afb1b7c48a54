#pragma once

#include <array>
#include <memory>

#include "foundation/geometry/point.h"
#include "raster/raster.h"
#include "raster/raster_target.h"

class GpuVideoSurface;

// A graphics card that puts a window's picture together. The picture lies on the card; the target's own
// pixels are where software paints what the card then takes over. Rectangles are pixels. What the card cannot
// do is left out, and the target is invalid after the frame.
//
// `group` says how what is drawn blends with what is there, and its colours; null: as it is, over that. It is
// also what a raster hands to blitSoftwareRect() as its state.
class GpuCard : public GpuRenderTarget {
  public:
    // Null: the target has none, or it is hidden.
    static GpuCard* of(RasterTarget* target) {
        return static_cast<GpuCard*>(target ? target->gpuTarget() : nullptr);
    }
    static const BlendGroup* groupOf(const Raster& raster) {
        return static_cast<const BlendGroup*>(raster.gpuDrawState);
    }

    virtual void setClip(const Rect& pixels) = 0;  // for all that follows
    virtual void clear(const Rect& pixels, uint32_t rgb) = 0;
    virtual void blitSurface(const RasterTarget& picture, const Rect& from, Point to,
                             const BlendGroup* group) = 0;
    // The colour is premultiplied by its alpha.
    virtual void fillRect(const Rect& pixels, uint32_t argb, const BlendGroup* group) = 0;

    // Between the two this side is hidden, and the target's pixels are the picture, to be painted in
    // software; with `keeps` over what is there.
    virtual void beginSoftwareFrame(const Rect& pixels, bool keeps) = 0;
    virtual void endSoftwareFrame(const Rect& pixels) = 0;

    // Between the two all drawing goes into a transparent picture, which then is blended as a whole.
    virtual void beginLayer(const Rect& pixels) = 0;
    virtual void endLayer(const Rect& pixels, const BlendGroup& group) = 0;

    // Video in its own form. The corners are those of the picture: top left, top right, bottom left, bottom
    // right. False: it must be drawn in software.
    virtual std::shared_ptr<GpuVideoSurface> makeVideoSurface(int width, int height, bool hasAlpha) = 0;
    virtual bool blitTransformed(GpuVideoSurface& video, const std::array<FloatPoint, 4>& corners,
                                 const BlendGroup* group) = 0;

  protected:
    ~GpuCard() = default;
};
