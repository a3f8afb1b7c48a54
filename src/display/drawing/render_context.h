#pragma once

#include <cstdint>

#include "display/drawing/dirty_region.h"
#include "foundation/geometry/rect.h"
#include "raster/raster.h"

class DisplayList;
class Player;
class RasterTarget;

// A surface that display objects draw into, with its raster and the parts of it that must be painted again:
// the stage's, or that of an object drawn through a bitmap of its own (BitmapCache derives from it).
//
// Plain memory, counted: every display object that draws into it holds a reference.
class RenderContext {
  public:
    static constexpr int32_t kNoPixelFormat = 9;

    RenderContext(DisplayList* displayList, Player* player);
    virtual ~RenderContext();  // frees the surface unless surfaceNotOwned
    RenderContext(const RenderContext&) = delete;
    RenderContext& operator=(const RenderContext&) = delete;

    void retain() { ++refCount_; }
    void release();  // the last reference deletes the context

    // Marks a rectangle in sub-pixels; `inflate` grows it by two pixels first, for smoothed borders. Ignored
    // while the context does not track, is frozen, or the rectangle misses the surface.
    void addDirty(const Rect& rect, bool inflate);
    void resetBounds();  // from the surface's size
    void clearDirty();   // after painting

    DisplayList* displayList;
    Player* player;
    Raster raster;
    RasterTarget* surface = nullptr;
    bool surfaceNotOwned = false;
    bool trackingEnabled = false;
    int32_t pixelFormat = kNoPixelFormat;
    Rect bounds;       // of the surface, in sub-pixels; 2000 by 2000 pixels without one
    Rect dirtyBounds;  // of everything marked since the last screen update
    DirtyRegion dirty;
    bool contentStale = true;  // something drawn here has changed or gone
    bool frozen = false;       // a bitmap is being drawn from this context

  private:
    uint32_t refCount_ = 0;
};
