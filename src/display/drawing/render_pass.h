#pragma once

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "raster/raster.h"

class DisplayObject;
struct DrawContext;
class MaskWay;
struct Scale9Grid;

// One pass over the display tree: hands everything that is seen to a raster, from back to front.
//
// The raster has its target and is reset. It paints afterwards; the pass must live until then, because it
// owns the masks' outlines and what else is drawn just for this picture.
//
// On a graphics card the raster still paints all shapes, together wherever it can: edges that meet in a pixel
// do so without a seam only when one pass paints both. The card draws what fills whole pixels.
class RenderPass {
  public:
    explicit RenderPass(Raster& raster);
    ~RenderPass();
    RenderPass(const RenderPass&) = delete;
    RenderPass& operator=(const RenderPass&) = delete;

    // An object with all that is in it. `clip`: the mask that covers it, or null.
    void render(DisplayObject& object, const DrawContext& parentContext, FillColorRecord* clip = nullptr,
                const Scale9Grid* inheritedGrid = nullptr);
    void renderChildren(DisplayObject& object, const DrawContext& context, FillColorRecord* clip,
                        const Scale9Grid* grid);

    // The outlines of an object and all that is in it, as a mask inside `outer`.
    // `way`: how to go on from there; null: `parentContext` leads to the surface.
    FillColorRecord* addMask(DisplayObject& mask, const DrawContext& parentContext, FillColorRecord* outer,
                             const MaskWay* way = nullptr);
    // The outlines of the mask that a script has given an object, which may have a surface of its own.
    FillColorRecord* addScriptMask(DisplayObject& masked, Point surfaceOffset, FillColorRecord* outer);

    // Shapes of four corners, in sub-pixels. Their fills belong to the pass.
    using Quad = std::array<Point, 4>;
    static Quad cornersOf(const Rect& rect);
    FillColorRecord* newFill(FillKindNumber kind);
    FillColorRecord* newSolidFill(uint32_t argb);
    void addQuad(const Quad& quad, FillColorRecord* fill, FillColorRecord* clip, BlendGroupStack* groups);
    FillColorRecord* addQuadMask(std::span<const Quad> quads, FillColorRecord* outer);

    // How a graphics card is to blend what it draws by itself. Nothing: there is no card, or a mask or a
    // group around joins that with other shapes.
    std::optional<BlendGroup> groupOnCard(const BlendGroupStack& groups, const FillColorRecord* clip) const;

    // A plain rectangle on whole pixels that the object has drawn, put there by a card at once. False: it is
    // none, or shapes are waiting to be painted with it.
    bool fillRectFast(const DisplayObject& object, const BlendGroupStack& groups,
                      const FillColorRecord* clip);

    // A frame of that width along the inner side of a rectangle, in front of everything but what shows in
    // `spared`; sub-pixels.
    void addFrame(const Rect& rect, int32_t width, uint32_t argb, const Rect& spared = {});

    // Counts a kept picture that has moved. True: it is to be copied, as that parts no shapes, or the pass
    // has had many pixels of them since one was copied.
    bool countMovedPicture(const Rect& pixels);

    Raster& raster;
    // That kept pictures have asked about, each in the one before it.
    std::vector<const DisplayObject*> askedClips;

  private:
    void renderLayer(DisplayObject& object, DrawContext& context, const Scale9Grid* grid,
                     const BlendGroup& group);
    DisplayObject* renderMasked(DisplayObject& mask, const DrawContext& context, FillColorRecord* clip);
    void collectOutlines(DisplayObject& object, const DrawContext& parentContext, FillColorRecord* fill,
                         bool joined, const MaskWay* way);
    void collectOwnOutlines(DisplayObject& object, const DrawContext& context, FillColorRecord* fill,
                            bool joined, const MaskWay* way);
    void copyOutline(const RasterEdge* edges, FillColorRecord* fill, bool joined);
    void mapOutline(const RasterEdge* edges, FillColorRecord* fill, bool joined, const MaskWay& way);
    RasterEdge* buildQuadEdges(std::span<const Quad> quads, FillColorRecord* fill);

    int64_t movedPixels_ = 0;  // since then
    std::vector<std::unique_ptr<FillColorRecord>> fills_;
    std::vector<RasterEdge*> outlines_;  // a list for each mask or mark
};
