#pragma once

#include "display/render_context.h"

class Cache3DState;
class DisplayObject;
class DisplayObjectFilterList;
struct Matrix;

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

    bool hasSurface() const { return trackingEnabled; }

    State state, drawnState;  // now, and when the object was last drawn
    Rect shownArea;           // of the picture in the surface around it, sub-pixels; empty: none
    bool maskChanged = false;
    Cache3DState* place = nullptr;  // in space; null: in the plane
};
