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

// Lets cached pictures touch without a line between them in a window that enlarges their movie.
//
// There the box of a picture may end between two pixels, and covers its last pixels only in part. Where two
// pictures share such a pixel, what lies below them would shine through. So a picture is completed along its
// straight sides, as if the box covered its last pixels whole, and shown only as far as the box goes. That is
// done with a fill, and fills that meet in a pixel leave no gap.
//
// The order of work: `touch` notes which sides a change in the picture may have changed. Then the picture is
// drawn anew in `changedParts`, `find` looks at these sides again, and `paint` completes their last pixels.
class StraightSides {
  public:
    // The picture's surface and the box in it, in sub-pixels. An empty box has no sides.
    struct Place {
        Rect surface, box;
        int32_t pixel;  // the length of one
    };

    bool areThere() const { return kinds_ != BoxSides::Kinds(); }
    bool areAllStraight() const {
        return std::ranges::count(kinds_, BoxSides::Kind::kStraight) == BoxSides::kCount;
    }
    // For a picture around this one, in which this box lies at `box`.
    void addTo(BoxSides* around, const Rect& box) const { around->add(box, kinds_); }

    void boxHasChanged() { changed_.fill(true); }
    void touch(const DirtyRegion& changed, const Place& place);
    std::vector<Rect> changedParts(const Place& place) const;

    // `object` has just been drawn into the surface, to which `toSurface` leads.
    void find(DisplayObject& object, const Matrix& toSurface, const Place& place,
              const RasterTarget& surface);
    void paint(RasterTarget* surface, const Place& place, std::span<const Rect> drawnPixels) const;

    // The part of a picture that is shown, which ends at the straight sides. `picture` and `box` are where
    // both are now, in sub-pixels.
    Rect shownPart(const Rect& picture, const Rect& box) const;
    // The pixels of the surface up to the last ones at its straight sides.
    Rect pixelsBetween(const Rect& pixels, const Place& place) const;

  private:
    BoxSides::Kinds kinds_{};  // as the surface shows them
    std::array<int32_t, BoxSides::kCount>
        drawnAt_{};                                 // where each side's outermost outline is in the surface
    std::array<bool, BoxSides::kCount> changed_{};  // the side may have changed since `find`
};
