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

// The cached picture of a display object. Each update decides what of the picture still holds. The rest is
// drawn when the picture is next seen. The object is drawn into the surface; with filters, what they make of
// that is the output, else both are the same.
//
// Phase: a picture lies on whole pixels, but is drawn with the object exactly where it is, to the sub-pixel.
// While the object only moves, the picture stays as it was drawn, and keeps that phase (see PictureLayout).
//
// Changes: only dirty parts are drawn and filtered anew, with the same result as if all were. Colour
// transforms change the shapes; with filters they change the output instead.
//
// Masks: as a rule the mask cuts the picture when that is drawn, so it is no larger than what is seen. If
// only the mask or the object moves, again and again, the picture is kept whole, and cut each time it is
// shown. That ends when too much changes where nobody sees it.
//
// Size: movies may have pictures up to a limit. Larger ones are not kept, unless only the window or paper has
// enlarged them and the object needs one. Then the surfaces hold just the part that can be seen.
class CachedPicture final : public BitmapCache {
  public:
    using BitmapCache::BitmapCache;
    static CachedPicture& of(const DisplayObject& object);  // which has a cache

    // All pictures together may take so much. Further objects are drawn without one, as if memory had run
    // out.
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

    // The picture around this one is updated first, and asks for this one's layout then. Null: something has
    // changed, and this one must be measured.
    const PictureLayout* layoutIfUnchanged(const DisplayObject& object, const Matrix& matrix,
                                           const PictureLayout::Units& units) const;
    Rect boxIfUnchanged(const DisplayObject& object) const;  // PictureLayout::box; empty: changed, or none
    // An update measures a picture for each one around it, and for itself. So layouts are kept until it ends.
    // Null: this update has not measured the picture like that yet.
    const PictureLayout* measuredLayout(const Matrix& matrix, const PictureLayout::Phase& phase) const;
    void keepMeasured(const Matrix& matrix, const PictureLayout& layout);
    void setScale(int32_t pixel);  // sub-pixels in a pixel, which objects in the picture ask its raster for
    // Whether the picture is flat and shown in perspective.
    bool isProjected() const { return place && space().mode() != Cache3DState::kComposited; }

    // --- picture_drawing.cpp
    void render(DisplayObject& object, RenderPass& pass, BlendGroupStack* groups,
                FillColorRecord* clip) override;
    FillColorRecord* drawWithoutSurface(RenderPass& pass, BlendGroupStack* groups,
                                        FillColorRecord* clip) override;
    // Whether the object's mask cuts its picture when that is shown, not while it is drawn.
    static bool isCutWhenShown(const DisplayObject& object);
    void addSidesTo(BoxSides* around) const;  // the sides of its box, to those of a picture around it

  private:
    // When any of this changes, all of the picture must be drawn anew.
    struct Look {
        double a = 0, b = 0, c = 0, d = 0;
        PictureLayout::Units units;
        uint32_t quality = 0;
        bool asPaths = false;  // for a printer: no picture is kept then
        State state;           // without the scroll position
        ColorTransform shapeColors;
        Rect scale9Grid;
        Cache3DState::Mode mode = Cache3DState::kFlat;

        bool operator==(const Look&) const = default;
    };

    // The part of the picture that the surfaces hold, mostly all of it.
    struct Held {
        Rect picture, filtered;  // measured as in PictureLayout

        bool operator==(const Held&) const = default;
    };

    struct Measured {
        PictureLayout layout;
        Matrix matrix;
        uint64_t update = 0, scrolls = 0;  // `updates_` and `scrolls_` at that time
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
    bool goesWithoutSurface(const DisplayObject& object);
    void fitInSpace(DisplayObject& object, const RenderContext& target);
    PictureLayout layoutWithin(DisplayObject& object, const Cache3DState::Limits& limits);
    Rect partInSight(DisplayObject& object, const RenderContext& target) const;
    bool allocateSurfaces();
    bool fitSurface(std::unique_ptr<RasterTarget>* target, const Rect& picture, PixelFormat format);
    void dropSurfaces();
    void setSurface(RasterTarget* target);
    Rect inPixels(const Rect& subpixels) const;
    Rect wholePicture(const Rect& subpixels) const;  // the same size in pixels, from (0, 0)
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
    // How a mask cuts the picture while that is drawn, before it is filtered.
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
    bool hasMovedSinceDrawn() const;  // by a part of a pixel: whole ones change nothing
    Matrix matrixOfContent() const;
    RenderPass::Quad frameCorners() const;
    RasterTarget& output() const { return has(kFilters) ? *filterSurface_ : *surface; }

    // One move of a mask may be followed by another change. Only after two the picture is kept whole.
    static constexpr int32_t kFewestMoves = 2;

    // How many updates there have been, and how often something has scrolled. Pictures in each other are
    // updated in one.
    static inline uint64_t updates_ = 0, scrolls_ = 0;
    static inline int openUpdates_ = 0;  // pictures in each other whose update has not ended

    DisplayObjectFilterList filters_;
    std::unique_ptr<RasterTarget> shapeSurface_, filterSurface_;  // may be larger than their pictures
    BitmapSurface view_;                                          // what a fill reads of the output
    std::shared_ptr<DrawingInSpace> ownDrawing_;  // kept until the object's own drawing changes
    ProjectedQuad maskQuad_;           // the mask's picture, if that lies in another plane in space
    AcceleratedCopy acceleratedCopy_;  // the output on the graphics card

    // As of the last update
    Look look_;
    PictureLayout layout_;
    StraightSides sides_;  // those of `layout_.box`, as the surface shows them
    Held held_;
    std::array<Measured, 2> measured_;  // the newest first: one at the old phase, one at the new
    Matrix around_, matrix_;            // from the parent and from the object to the surface around it
    ColorTransform colors_;
    Rect seenArea_;       // the part of `shownArea` that the mask leaves open
    bool shown_ = false;  // the object is visible

    // Whether the picture is kept whole below its mask: see chooseWhole()
    bool isWhole_ = false;
    bool isNewlyWhole_ = false;  // all of it must still be drawn, which does not count as a change
    int32_t maskMoves_ = 0;      // how often in a row only the mask or the object has moved
    int32_t movesUntilWhole_ = kFewestMoves;  // more after each time that it has not paid
    bool changesOutOfSight_ = false;          // so much that a picture cut by the mask would cost less

    // What the next drawing does beside the dirty parts
    Point scrollDelta_;          // moves the pixels by so many
    bool filtersStale_ = false;  // filters all

    bool failed_ = false;     // there was no memory: no more surfaces are tried
    bool warned_ = false;     // the author knows that the picture is too large
    bool redrawing_ = false;  // the surface is being redrawn; masks may lead here again
};
