#pragma once

#include "display/render_context.h"

#include "foundation/matrix.h"
#include "foundation/point.h"

class Cache3DState;
class DisplayObject;
class DisplayObjectFilterList;
struct DrawContext;
struct FillColorRecord;
class RenderPass;

// The picture of a display object that is drawn once and shown many times: one with cacheAsBitmap, filters,
// an opaque background, a scroll rectangle or a place in space. Its children draw into it.
//
// Here stands what the display list knows of it. Whoever changes `state` or the filters invalidates the
// object. The subsystem that makes the pictures derives from this class and sets `create`; while that is null
// no object has a cache, and all are drawn directly.
class BitmapCache : public RenderContext {
  public:
    enum Use : uint32_t {
        kCacheAsBitmap = 2,
        kOpaqueBackground = 4,
        kScrollRect = 8,
        kFilters = 16,
        kInSpace = 32,
        kAnyUse = 62,
    };
    struct State {
        uint32_t uses = 0;
        int32_t scrollX = 0, scrollY = 0, scrollWidth = 0, scrollHeight = 0;  // twips
        uint32_t background = 0xFFFFFFFF;

        bool operator==(const State&) const = default;
    };

    static inline BitmapCache* (*create)(DisplayList* list, Player* player) = nullptr;  // without references

    // The object's own, made when it has none; null when none can be made.
    static BitmapCache* ensure(DisplayObject& object);

    using RenderContext::RenderContext;

    // Null: none. Answers whether that changed anything; the picture is then filtered anew.
    virtual bool setFilters(const DisplayObjectFilterList* filters) = 0;
    virtual const DisplayObjectFilterList* filters() const = 0;
    virtual void releaseSurfaces() = 0;
    virtual void setPlace(const Matrix& matrix) = 0;  // for an object in space: back into its plane

    // Before the update walk: brings all pictures of the tree up to date that can be.
    static inline void (*updateTree)(DisplayList& list) = nullptr;
    // The update walk comes to the object, with its context. False: its picture still holds, and the walk
    // passes by what is in it. Marks what must be painted around it, also when its mask has changed, clears
    // the object's flags when it answers false, and adds kChanged to `walkFlags` when the picture is stale.
    virtual bool beginUpdate(DisplayObject& object, const DrawContext& context, uint32_t* walkFlags) = 0;
    virtual void endUpdate(DisplayObject& object, bool shown) = 0;  // after what is in it
    // Adds the picture to a pass, made anew if need be. False: the object is to be drawn directly.
    virtual bool render(DisplayObject& object, RenderPass& pass, const DrawContext& context,
                        FillColorRecord* clip) = 0;

    // --- For objects in space
    // Bounds with all that is in the object, in its parent's space or, below a flat parent, on the stage.
    virtual void boundsAround(DisplayObject& object, bool excludeStrokes, Rect* out) const = 0;
    virtual void projectToStage(const DisplayObject& object, Rect* rect) const = 0;  // from its plane
    virtual void mapIntoPlane(const DisplayObject& object, Point* point) const = 0;  // from the stage
    // As DisplayObject::stageWalk(), for the object itself.
    virtual bool leaveSpace(DisplayObject& object, DrawContext* context, Point* point) const = 0;

    bool hasSurface() const { return trackingEnabled; }

    State state, drawnState;  // now, and when the object was last drawn
    Rect shownArea;           // of the picture in the surface around it, sub-pixels; empty: none
    Matrix surfaceMatrix;     // from the picture's sub-pixels to those of the surface around it
    Matrix spaceMatrix;       // the same for an object in space
    Point surfaceOffset;      // of the picture's first pixel, in sub-pixels
    bool maskChanged = false;
    Cache3DState* place = nullptr;  // in space; null: in the plane
};
