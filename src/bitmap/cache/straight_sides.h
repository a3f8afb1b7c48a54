#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "bitmap/cache/box_sides.h"
#include "foundation/geometry/rect.h"

class DisplayObject;
struct DirtyRegion;
class Matrix;
class RasterTarget;

// Lets kept pictures touch without lines in a window that enlarges their movie.
//
// A box that ends between two pixels covers the last one in part. Where two touch, one would be painted on
// the other, and a third of what lies below would shine through. So where its side is straight, a picture
// goes on to the pixel's end, and is shown as far as its box goes: as a fill, so that it meets what touches
// it as drawings do.
//
// What has changed in a picture is told with `touch`. Before that is shown, all along each side that it may
// have changed is drawn anew; then the sides are found and painted.
class StraightSides {
  public:
    // Of the box in the surface; sub-pixels. Without a box there are no sides.
    struct Place {
        Rect surface, box;
        int32_t pixel;
    };

    bool areThere() const { return kinds_ != BoxSides::Kinds(); }
    bool areAllStraight() const {
        return std::ranges::count(kinds_, BoxSides::Kind::kStraight) == BoxSides::kCount;
    }
    void addTo(BoxSides* around, const Rect& box) const { around->add(box, kinds_); }

    void boxHasChanged() { changed_.fill(true); }
    void touch(const DirtyRegion& changed, const Place& place);
    std::vector<Rect> changedParts(const Place& place) const;  // to be drawn anew

    // Of the object that has been drawn there.
    void find(DisplayObject& object, const Matrix& toSurface, const Place& place,
              const RasterTarget& surface);
    void paint(RasterTarget* surface, const Place& place, std::span<const Rect> drawnPixels) const;

    // Both without what lies beyond a side. `box`: where that is now.
    Rect shownPart(const Rect& picture, const Rect& box) const;
    Rect pixelsBetween(const Rect& pixels, const Place& place) const;

  private:
    BoxSides::Kinds kinds_{};                          // as the surface has them
    std::array<int32_t, BoxSides::kCount> drawnAt_{};  // there
    std::array<bool, BoxSides::kCount> changed_{};     // perhaps, since then
};
