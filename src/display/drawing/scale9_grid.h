#pragma once

#include "foundation/geometry/matrix.h"
#include "foundation/geometry/point.h"
#include "foundation/geometry/rect.h"

class DisplayObject;

// How an object with a scale-9 grid is stretched: its corners keep their size, its sides grow in one
// direction, its middle in both. Only the shapes directly in it take part.
struct Scale9Grid {
    Rect grid;            // in the space of the object that has it
    Matrix toGridObject;  // from the object that is drawn
    Matrix regions[9];    // row by row
    // To sub-pixels, from the space that the regions lead to: that around the object that has the grid, but
    // with this one's origin. Where the origin lies counts in whole sub-pixels, as without a grid.
    Matrix toDevice;

    void mapPoint(const Point& in, Point* out) const;
    void mapPointFloat(const FloatPoint& in, FloatPoint* out) const;
    void mapRect(const Rect& in, Rect* out) const;
    int32_t mapDistance(int32_t distance) const;  // without the regions: lines keep their width

  private:
    const Matrix& regionOf(const Point& p) const;
};

// If the object directly above it has a grid.
bool takesPartInGridAround(const DisplayObject& object);

// The grid to draw `object` with, or null: its own one, built in `out`, or the one around it. `toDevice` maps
// from the object's parent to sub-pixels, `contentOffset` tells how far the object's content has moved back
// there. A grid that leaves no border, or an object that is turned, is stretched plainly.
const Scale9Grid* prepareScale9Grid(DisplayObject& object, const Matrix& toDevice, Point contentOffset,
                                    Scale9Grid* out, const Scale9Grid* inherited);

// The grid of `owner`, for what is in it. Here and below `toDevice` maps from the object itself. False: there
// is no grid that counts.
bool scale9GridInside(DisplayObject& owner, const Matrix& toDevice, Scale9Grid* out);

// For the update walk, at each change in `owner`: whether what its grid holds is now stretched otherwise than
// when this was last asked, also what has not changed itself.
bool takeNewStretch(DisplayObject& owner);

// Where a part of an object's drawing ends up in its own grid, or in that of its parent.
bool stretchInScale9Grid(DisplayObject& object, const Matrix& toDevice, const Rect& part, Rect* out);
