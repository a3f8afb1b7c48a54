#pragma once

#include <functional>
#include <vector>

#include "foundation/geometry/quad_curve.h"
#include "raster/scan/raster_edge.h"

class PostScript;
struct FillColorRecord;

// Joins the edges that display objects have drawn into outlines and writes them as paths. Edges lie between
// two fills in no order, so each is followed by one that begins where it ends, or ends there. Outlines that
// lie off the page are left out: a plan or a long text may go on over many pages.

// Told of each path: its fill, its area, and the width of its lines or 0.
using PaintPath = std::function<void(const FillColorRecord& fill, const Rect& area, int lineWidth)>;

// A path for each fill of the list, from back to front; `paint` then says what it looks like.
void printOutlines(const RasterEdge* edges, const Rect& page, PostScript& out, const PaintPath& paint);

// What one or more objects cover together. One alone may have holes.
class MaskOutline {
  public:
    explicit MaskOutline(bool isJoined) : isJoined_(isJoined) {}
    void add(const RasterEdge* edges);                   // all that one object has drawn
    void clip(const Rect& page, PostScript& out) const;  // everything that follows stays inside

  private:
    const bool isJoined_;
    bool isWinding_ = isJoined_;
    std::vector<QuadCurve> curves_;
};
