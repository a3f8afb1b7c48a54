#pragma once

#include <array>
#include <memory>

#include "foundation/geometry/point.h"
#include "raster/raster_target.h"

struct BlendGroup;
class GpuBlendSurface;
class GpuVideoSurface;
class ProjectedQuad;

// What a graphics card keeps of pixels in memory, so that they are sent only when they have changed. Whoever
// owns the pixels has one, and says what changes.
struct AcceleratedCopy {
    void markChanged(const Rect& pixels) { pixels.unionWith(changed, &changed); }
    // All pixels have moved, and those that came from outside will be marked.
    void shiftContents(Point by) {
        if (shift != Point() || !changed.isEmpty()) return changed.setHuge();
        shift = by;
    }

    std::shared_ptr<GpuBlendSurface> surface;  // null: none
    Point shift;                               // both since the pixels were sent, this one first
    Rect changed;
};

// How a picture of video comes to a card: as pixels, or as the codec has it.
enum class VideoForm { kPixels, kPlanes, kPlanesWithAlpha };

// A graphics card that puts a picture together. The picture lies on the card; the target's own pixels are
// where software paints what the card then takes over. Rectangles are pixels. What the card cannot do is left
// out, and the target is invalid after the frame.
//
// `group` says how what is drawn blends with what is there, and its colours; null: as it is, over that.
class GpuCard : public GpuRenderTarget {
  public:
    static GpuCard* of(RasterTarget* target) {  // null: the target has none, or it is hidden
        return static_cast<GpuCard*>(target ? target->gpuTarget() : nullptr);
    }

    virtual void setClip(const Rect& pixels) = 0;  // for all that follows
    virtual void clear(const Rect& pixels, uint32_t rgb) = 0;

    // Between the two this side is hidden, and the target's pixels are the picture, to be painted over.
    virtual void beginSoftwarePass(const Rect& pixels) = 0;
    virtual void endSoftwarePass(const Rect& pixels) = 0;
    virtual bool hadSoftwarePass() const = 0;  // since setClip()

    virtual void blitSurface(const RasterTarget& picture, AcceleratedCopy& copy, const Rect& from, Point to,
                             const BlendGroup* group) = 0;
    // The colour is premultiplied by its alpha.
    virtual void fillRect(const Rect& pixels, uint32_t argb, const BlendGroup* group) = 0;
    virtual void drawQuad3D(const ProjectedQuad& quad, const RasterTarget& picture,
                            AcceleratedCopy& copy) = 0;

    // Between the two all drawing goes into a transparent picture, which then is blended as a whole.
    virtual void beginLayer(const Rect& pixels) = 0;
    virtual void endLayer(const Rect& pixels, const BlendGroup& group) = 0;

    // Video. The corners are those of the picture: top left, top right, bottom left, bottom right. False: it
    // must be drawn in software.
    virtual std::shared_ptr<GpuVideoSurface> makeVideoSurface(int width, int height, VideoForm form) = 0;
    virtual bool blitTransformed(GpuVideoSurface& video, const std::array<FloatPoint, 4>& corners,
                                 const BlendGroup* group) = 0;

  protected:
    ~GpuCard() = default;
};
