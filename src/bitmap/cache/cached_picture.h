#pragma once

#include <array>
#include <memory>
#include <vector>

#include "bitmap/cache/cache_3d_state.h"
#include "bitmap/cache/picture_layout.h"
#include "bitmap/cache/straight_sides.h"
#include "bitmap/filters/filter_list.h"
#include "display/bitmap_cache.h"
#include "display/drawing/draw_context.h"
#include "display/drawing/render_pass.h"
#include "raster/bitmap_surface.h"
#include "raster/gpu_card.h"

enum class Message : int;
class MaskWay;

// The bitmap cache of a display object: decides in each update what of its picture still holds, and draws the
// rest when the picture is next seen.
//
// A picture lies on whole pixels. It is drawn with the object where it is at that time, to the sub-pixel, and
// keeps that phase while the object only moves. Changes in it are drawn, and filtered, part by part, with the
// same result as all at once. Colour transforms work on the shapes, with filters on their result instead.
//
// A picture below a mask is cut by that when it is drawn, and so no larger than what is seen. One that goes
// on looking the same while the mask moves over it, or it below the mask, is kept whole and cut when it is
// shown, unless too much goes on beside what is seen.
//
// Movies may have pictures up to a size. One that only the window or paper has made larger stays one, and its
// surfaces hold the part that can be seen.
class CachedPicture final : public BitmapCache {
  public:
    using BitmapCache::BitmapCache;
    static CachedPicture& of(const DisplayObject& object);  // which has a cache

    // Of all pictures together. Beyond it objects are drawn without one, as without memory.
    static inline int64_t mostBytes = int64_t{2} << 30;

    // --- cached_picture.cpp
    bool setFilters(const DisplayObjectFilterList* filters) override;
    const DisplayObjectFilterList* filters() const override { return &filters_; }
    Rect withFilters(const Rect& picture, int32_t pixel) const override {
        return filters_.generateFilterRect(picture, pixel, {});
    }
    void releaseSurfaces() override;
    bool update(DisplayObject& object, const DrawContext& parentContext, RenderContext& target, bool changed,
                bool shown) override;
    DrawContext contextInside() const override;
    void endUpdate(DisplayObject& object) override;

    // For the picture around this one, which is measured first. Null: this one must be measured too.
    const PictureLayout* layoutIfUnchanged(const DisplayObject& object, const Matrix& matrix,
                                           const PictureLayout::Units& units) const;
    Rect boxIfUnchanged(const DisplayObject& object) const;  // of the layout, or empty
    // What it was measured as before in this update, which comes to each picture for itself and for those
    // around it.
    const PictureLayout* measuredLayout(const Matrix& matrix, const PictureLayout::Phase& phase) const;
    void keepMeasured(const Matrix& matrix, const PictureLayout& layout);
    void setScale(int32_t pixel);  // of its raster, which objects in it ask
    bool isProjected() const { return place && space().mode() != Cache3DState::kComposited; }

    // --- picture_drawing.cpp
    void render(DisplayObject& object, RenderPass& pass, BlendGroupStack* groups,
                FillColorRecord* clip) override;
    FillColorRecord* drawWithoutSurface(RenderPass& pass, BlendGroupStack* groups,
                                        FillColorRecord* clip) override;
    // By its mask, which does not count for what is in the picture.
    static bool isCutWhenShown(const DisplayObject& object);
    void addSidesTo(BoxSides* around) const;  // of the picture that this one lies in

  private:
    // When any of this changes, nothing of the picture holds.
    struct Look {
        double a = 0, b = 0, c = 0, d = 0;
        PictureLayout::Units units;
        uint32_t quality = 0;
        bool printing = false;
        State state;  // without the scroll position
        ColorTransform shapeColors;
        Rect scale9Grid;
        Cache3DState::Mode mode = Cache3DState::kFlat;

        bool operator==(const Look&) const = default;
    };

    struct Held {
        Rect picture, filtered;  // as in the layout

        bool operator==(const Held&) const = default;
    };

    struct Measured {
        PictureLayout layout;
        Matrix matrix;
        uint64_t update = 0, scrolls = 0;  // as of then
    };

    bool hasChangedInside(const DisplayObject& object) const;
    Look lookOf(const DisplayObject& object, const DrawContext& context) const;
    bool measure(DisplayObject& object, bool stale);
    bool canBeWhole(const DisplayObject& object) const;
    bool chooseWhole(DisplayObject& object, bool looksOtherwise, bool stale);
    void measureAs(DisplayObject& object, bool whole);
    void placePicture(DisplayObject& object);
    bool scroll(DisplayObject& object, Point step);
    bool movePart(DisplayObject& object, const Held& before);
    bool movePixels(DisplayObject& object, Point step);
    static bool holdsParts(DisplayObject& object);
    void moveCachedDescendants(DisplayObject& object, Point by);
    void moveBy(Point by);
    bool isSizeAllowed(const DisplayObject& object, const PictureLayout& layout,
                       FilterScale enlarged = {}) const;
    bool isOnlyEnlarged(const DisplayObject& object) const;
    Held partToHold(const DisplayObject& object, const RenderContext& target) const;
    bool holdsPart() const { return hasSurface() && held_.picture != layout_.picture; }
    void warnOfSize(Message message, const PictureLayout& layout);
    bool isTooLarge(const DisplayObject& object);
    void fitInSpace(DisplayObject& object, const RenderContext& target);
    PictureLayout layoutWithin(DisplayObject& object, const Cache3DState::Limits& limits);
    Rect partInSight(DisplayObject& object, const RenderContext& target) const;
    bool allocateSurfaces();
    bool fitSurface(std::unique_ptr<RasterTarget>* target, const Rect& picture, PixelFormat format);
    void dropSurfaces();
    void setSurface(RasterTarget* target);
    Rect inPixels(const Rect& subpixels) const;
    Rect wholePicture(const Rect& subpixels) const;  // as pixels from (0, 0)
    Rect filteredPart(const Rect& changedPixels) const;
    Cache3DState& space() const { return static_cast<Cache3DState&>(*place); }
    bool has(Use use) const { return drawnState.uses & use; }

    void renderInSpace(DisplayObject& object, RenderPass& pass, BlendGroupStack* groups,
                       FillColorRecord* clip);
    void drawInSpace(DisplayObject& object, RenderPass& pass, BlendGroupStack* groups, FillColorRecord* clip);
    template <class Draw>
    void drawMaskedByAlpha(DisplayObject& maskObject, const MaskWay& way, RenderPass& pass,
                           BlendGroupStack* groups, FillColorRecord* clip, Draw draw);
    void drawSurfaceAsFill(RenderPass& pass, const Rect& area, const Rect& part, Matrix way,
                           BlendGroupStack* groups, FillColorRecord* clip);
    static Point cornerInPlane(const DisplayObject& object, const DisplayObject* plane, bool unfiltered);
    class DrawingInSpace;
    // What cuts the content before it is filtered.
    enum class MaskedBy { kNothing, kOutlines, kPixels, kPixelsInSpace };
    static MaskedBy maskedBy(const DisplayObject& object);
    std::vector<Rect> drawDirtyParts(DisplayObject& object, MaskedBy masked);
    void redrawSurface(DisplayObject& object);

    Rect boxIn(const Matrix& matrix) const;
    bool coversStage() const;
    bool isAlwaysCopied() const;
    bool isInMap(const DisplayObject& object, RenderPass& pass) const;
    StraightSides::Place placeOfBox() const;

    void drawContent(DisplayObject& object, const Rect& pixels, MaskedBy masked);
    void applyMaskAlpha(const DisplayObject& object, const Rect& pixels);
    void applyFilters(const DisplayObject& object, const Rect& wanted);
    bool hasMovedSinceDrawn() const;  // by parts of a pixel
    Matrix matrixOfContent() const;
    RenderPass::Quad frameCorners() const;
    RasterTarget& output() const { return has(kFilters) ? *filterSurface_ : *surface; }

    static constexpr int32_t kFewestMoves = 2;  // what is just about to change otherwise stays small

    // Those of pictures in each other count as one.
    static inline uint64_t updates_ = 0, scrolls_ = 0;
    static inline int openUpdates_ = 0;

    DisplayObjectFilterList filters_;
    std::unique_ptr<RasterTarget> shapeSurface_, filterSurface_;  // may be larger than their pictures
    BitmapSurface view_;                                          // of the output, for a fill
    std::shared_ptr<DrawingInSpace> ownDrawing_;                  // while it looks the same
    ProjectedQuad maskQuad_;                                      // a mask in another plane in space
    AcceleratedCopy acceleratedCopy_;                             // of the output

    // As of the last update
    Look look_;
    PictureLayout layout_;
    StraightSides sides_;               // of the layout's box, as the surface has them
    Held held_;                         // by the surfaces
    std::array<Measured, 2> measured_;  // at the old phase and the new one
    Matrix around_, matrix_;            // from the parent and from the object to the surface around it
    ColorTransform colors_;
    Rect seenArea_;  // of what is shown, as far as the mask leaves it open
    bool shown_ = false;
    bool isWhole_ = false, isNewlyWhole_ = false;
    int32_t maskMoves_ = 0;  // in a row, while nothing else has changed
    int32_t movesUntilWhole_ = kFewestMoves;
    bool changesBesideView_ = false;  // it costs less to draw what is seen each time

    // Still to be done, beside what is dirty
    Point scrollDelta_;  // pixels
    bool filtersStale_ = false;

    bool failed_ = false;  // there was no memory: no more surfaces are tried
    bool warned_ = false;
    bool redrawing_ = false;  // masks may lead back here
};
