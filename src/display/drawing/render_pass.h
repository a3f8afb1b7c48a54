#pragma once

#include <array>
#include <memory>
#include <span>
#include <vector>

#include "raster/raster.h"

class DisplayObject;
struct DrawContext;
struct Scale9Grid;

// Whether a graphics card can put together an object with all that is in it: some blend modes it lacks, and
// what is painted in software in between knows nothing of what lies below.
bool canBlendOnCard(const DisplayObject& object);

// One pass over the display tree: hands everything that is seen to a raster, from back to front.
//
// The raster has its target and is reset. It paints afterwards; the pass must live until then, because it
// owns the masks' outlines and what else is drawn just for this picture.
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
    FillColorRecord* addMask(DisplayObject& mask, const DrawContext& parentContext, FillColorRecord* outer);
    // The same for the mask that a script has given an object, which may have a surface of its own.
    FillColorRecord* addScriptMask(DisplayObject& masked, Point surfaceOffset, FillColorRecord* outer);

    // Shapes of four corners, in sub-pixels. Their fills belong to the pass.
    using Quad = std::array<Point, 4>;
    static Quad cornersOf(const Rect& rect);
    FillColorRecord* newFill(FillKindNumber kind);
    FillColorRecord* newSolidFill(uint32_t argb);
    void addQuad(const Quad& quad, FillColorRecord* fill, FillColorRecord* clip, BlendGroupStack* groups);
    FillColorRecord* addQuadMask(const Quad& quad, FillColorRecord* outer);

    // For a graphics card, a plain rectangle on whole pixels that the object has drawn. False: it is none.
    bool fillRectFast(const DisplayObject& object);

    // A frame of that width along the inner side of a rectangle, in front of everything; sub-pixels.
    void addFrame(const Rect& rect, int32_t width, uint32_t argb);

    Raster& raster;

  private:
    // The innermost group of a drawing that a graphics card blends as a whole. `inOnePart`: everything in it
    // is painted at once.
    template <typename Draw>
    void drawInGroup(BlendGroupStack* groups, bool inOnePart, Draw draw);
    DisplayObject* renderMasked(DisplayObject& mask, const DrawContext& context, FillColorRecord* clip);
    void collectOutlines(DisplayObject& object, const DrawContext& parentContext, FillColorRecord* fill,
                         bool joined);
    RasterEdge* buildQuadEdges(std::span<const Quad> quads, FillColorRecord* fill);

    std::vector<std::unique_ptr<FillColorRecord>> fills_;
    std::vector<RasterEdge*> outlines_;  // a list for each mask or mark
};
