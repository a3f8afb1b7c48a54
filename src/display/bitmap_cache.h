#pragma once

#include <memory>

#include "display/drawing/render_context.h"
#include "foundation/geometry/matrix.h"
#include "foundation/geometry/point.h"
#include "raster/matrix4.h"

struct BlendGroupStack;
class DisplayObject;
enum class ScrollFrames : uint8_t;
class DisplayObjectFilterList;
struct DrawContext;
struct FillColorRecord;
class RenderPass;

// Where an object lies that has left its parent's plane.
class PlaceInSpace {
  public:
    virtual ~PlaceInSpace() = default;

    virtual void takePlace(DisplayObject& object) = 0;  // in that plane, from the object's own matrix
    // Bounds with all that is in the object, in its parent's space.
    virtual void boundsAround(DisplayObject& object, bool excludeStrokes, ScrollFrames frames,
                              Rect* out) const = 0;
    virtual void projectToStage(DisplayObject& object, Rect* rect) const = 0;  // from its plane
    virtual void mapIntoPlane(DisplayObject& object, Point* point) const = 0;  // from the stage
    // Between twips of the object, at a depth z, and twips of the stage.
    virtual FloatPoint pointToStage(DisplayObject& object, FloatPoint point, float z) const = 0;
    virtual FloatPoint pointFromStage(DisplayObject& object, FloatPoint point) const = 0;
    virtual Point position() const = 0;  // in the parent's plane; twips
    virtual void moveTo(Point position) = 0;
    // As DisplayObject::stageWalk(), for the object itself.
    virtual void leaveSpace(DisplayObject& object, DrawContext* context) const = 0;
    // Where it is now, whatever was last drawn: from its own drawing, or from what is in it, to sub-pixels of
    // a plane, and the point there that is seen at that one of the window. False: the object's picture has
    // its own drawing as the eye sees it, not as it lies there.
    enum Part { kDrawing, kChildren };
    virtual bool lookInto(DisplayObject& object, Part part, Matrix* toPlane, Point* point) const = 0;
    // From the plane of another object in space, or with null from the stage, to this one, as both are seen.
    // In twips: (x, y, 0) becomes (x, y, 1) times how far the place is from the eye.
    virtual Matrix4 wayFrom(DisplayObject* plane, DisplayObject& object) const = 0;

    Matrix4 matrix;  // into the parent's space, in twips. Whoever changes it invalidates the object
    bool childrenStandApart = false;  // they draw into the surface around the object, not into its own
    bool isCutInPlane = false;        // by its mask, which its filters follow; else as both are seen
    // A scale-9 grid needs the object's size in space, so its picture is drawn in that size; one that would
    // be too large is drawn smaller. Else (1, 1).
    FloatPoint gridScale{1, 1};
};

// The picture of a display object that is drawn once and shown many times: one with cacheAsBitmap, filters or
// a place in space. The object and its children draw into its surface. With only an opaque background or a
// scroll rectangle, or when the picture would be too large, there is no surface and they are drawn directly.
//
// Here stands what the display list knows of it. Whoever changes `state` or the filters invalidates the
// object. The subsystem that makes the pictures derives from this class.
class BitmapCache : public RenderContext {
  public:
    enum Use : uint32_t {
        kCacheAsBitmap = 2,
        kOpaqueBackground = 4,
        kScrollRect = 8,
        kFilters = 16,  // follows setFilters()
        kInSpace = 32,
        kAnyUse = 62,
    };
    struct State {
        uint32_t uses = 0;
        int32_t scrollX = 0, scrollY = 0, scrollWidth = 0, scrollHeight = 0;  // twips
        uint32_t background = 0xFFFFFFFF;

        bool operator==(const State&) const = default;
        void setUse(Use use, bool on) { uses = on ? uses | use : uses & ~use; }
    };

    // The object's own, made when it has none; null when none can be made.
    static BitmapCache* ensure(DisplayObject& object);

    using RenderContext::RenderContext;

    // Null: none. Answers whether they are others now.
    virtual bool setFilters(const DisplayObjectFilterList* filters) = 0;
    virtual const DisplayObjectFilterList* filters() const = 0;
    // The area that a picture covers once it has its filters. `pixel`: how long one is in the area's units.
    virtual Rect withFilters(const Rect& picture, int32_t pixel) const = 0;
    // Whoever releases the surfaces of an object that stays on the stage invalidates the object, too. Else
    // what is in it keeps its place in the lost surface, and is missing where the stage is painted next.
    virtual void releaseSurfaces() = 0;

    // The update walk comes to the object, which draws into `target` from now on. `changed`: it, or one
    // around it, has. Marks what must be painted around it. True: all that is in it must be drawn anew.
    virtual bool update(DisplayObject& object, const DrawContext& parentContext, RenderContext& target,
                        bool changed, bool shown) = 0;
    virtual DrawContext contextInside() const = 0;      // from the object into its surface
    virtual void endUpdate(DisplayObject& object) = 0;  // after what is in it

    // Adds the picture to a pass, made anew where need be.
    virtual void render(DisplayObject& object, RenderPass& pass, BlendGroupStack* groups,
                        FillColorRecord* clip) = 0;
    // Adds the background instead, and gives the mask for what is in the object.
    virtual FillColorRecord* drawWithoutSurface(RenderPass& pass, BlendGroupStack* groups,
                                                FillColorRecord* clip) = 0;

    bool hasSurface() const { return trackingEnabled; }

    // How far the scroll rectangle has now moved over the content of the object, which lies so in the window
    // or a surface there. Whole pixels.
    Point scrolledBy(const Matrix& matrix) const;

    // Turns a matrix into the surface around the object into one that places what is in it.
    Point contentOffset() const {
        return {scrollOffset.x + surfaceOffset.x, scrollOffset.y + surfaceOffset.y};
    }
    void moveContent(Matrix* matrix) const {
        matrix->tx -= contentOffset().x;
        matrix->ty -= contentOffset().y;
    }

    State state, drawnState;  // now, and when the object was last drawn
    // All three in sub-pixels of the surface around the object.
    Rect shownArea;              // of the picture; empty: none
    Point surfaceOffset;         // what the own surface has at its corner; (0, 0) without one
    Point scrollOffset;          // how far the scroll rectangle has moved over the content
    uint32_t filterChanges = 0;  // how often filters were set that the picture does not have yet
    bool maskChanged = false;
    std::unique_ptr<PlaceInSpace> place;  // null: in the plane
};

// How far an object will move once the scroll rectangles around it are updated.
Point pendingScroll(const DisplayObject& object);
// False: the mask, and what is around it, is on no stage; only its outlines count.
bool isMaskUpdated(const DisplayObject& mask, const DisplayObject& masked);

// With the scroll rectangle that cuts an object. Null: there is none.
const BitmapCache::State* scrollFrameOf(const DisplayObject& object, ScrollFrames frames);
