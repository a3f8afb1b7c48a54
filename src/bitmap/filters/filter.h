#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>

#include "foundation/geometry/point.h"
#include "foundation/geometry/rect.h"

class Player;
class RasterTarget;
class WorkerPool;

// A filter makes new pixels of old ones: of a display object's picture, or of a script's bitmap.
//
// Filters are plain values; whoever keeps one has a clone of his own. A result never depends on the number of
// threads, on how much of it is asked for at once, or on whether the source is the destination too.

// Distances in filters are pixels of the stage; this many pixels of the picture make one.
struct FilterScale {
    double x = 1, y = 1;

    bool operator==(const FilterScale&) const = default;
};

// A filter's size of blur. Up to 1 nothing is blurred, so these are equal: movies that ease one to 0 never
// quite arrive.
class BlurSize {
  public:
    BlurSize(double size) : size_(size) {}
    operator double() const { return size_; }
    bool operator==(const BlurSize& other) const {
        return std::max(size_, 1.0) == std::max(other.size_, 1.0);
    }

  private:
    double size_;
};

// One use of a filter. All in pixels of 32-bit targets; rectangles and points may lie anywhere.
struct FilterJob {
    // With all that the two targets hold.
    FilterJob(const RasterTarget& source, const Rect& sourceRect, RasterTarget& destination, Point destPoint);
    void setPlayer(Player& player);  // takes its threads, its rule for sizes and its movie's version

    const RasterTarget* source;
    RasterTarget* destination;
    Rect sourceRect;                // what is filtered; what lies around it is read too
    Point destPoint;                // where its corner lands; the result reaches beyond it
    Rect sourceBounds, destBounds;  // the pictures in the two targets, from (0, 0)
    Rect wanted;                    // of the destination: nothing else is written
    FilterScale scale;
    int movieVersion = 10;
    WorkerPool* workers = nullptr;
    const Player* player = nullptr;  // null: every size is allowed
};

class BitmapFilter {
  public:
    enum Type : uint8_t {  // as movies number them
        kDropShadow = 0,
        kBlur = 1,
        kGlow = 2,
        kBevel = 3,
        kGradientGlow = 4,
        kConvolution = 5,
        kColorMatrix = 6,
        kGradientBevel = 7,
        kDisplacementMap = 8,
        kShader = 9,  // in no movie
        kTypeCount
    };

    virtual ~BitmapFilter() = default;

    Type filterType() const { return type_; }
    const char* className() const;  // for scripts, with its package
    virtual std::unique_ptr<BitmapFilter> clone() const = 0;
    virtual bool equals(const BitmapFilter& other) const = 0;
    bool operator==(const BitmapFilter&) const = default;  // only the type: a part of the subclasses' own

    // What the result covers when `source` is filtered, a part of a picture with those `bounds`. A pixel is
    // `unit` wide in both.
    virtual Rect generateFilterRect(const Rect& bounds, const Rect& source, int32_t unit = 1,
                                    FilterScale scale = {}) const = 0;
    // All pixels of the result that `changed` pixels of the source have a say in, maybe more. That is not the
    // above, which cuts off faint borders.
    virtual Rect influence(const Rect& changed, FilterScale scale) const = 0;

    // False: the filter does not work on such a destination, or at that size. `written`: of the destination.
    // One that takes too long (patience.h) leaves pixels out.
    bool apply(FilterJob job, Rect* written = nullptr) const;

  protected:
    // Where a job's result lies, in the source's pixels: each rectangle is a part of the one before it.
    struct Area {
        Rect covered;  // by all of it
        Rect visible;  // in the destination
        Rect wanted;   // to be written; not empty
        Point shift;   // from there to the destination

        uint32_t* destRow(const FilterJob& job, int32_t y) const;  // at the left side of `wanted`
    };

    explicit BitmapFilter(Type type) : type_(type) {}
    BitmapFilter(const BitmapFilter&) = default;
    BitmapFilter& operator=(const BitmapFilter&) = default;

    template <class Self>
    static bool areEqual(const Self& self, const BitmapFilter& other) {
        return self.filterType() == other.filterType() && self == static_cast<const Self&>(other);
    }

    virtual bool worksOn(const RasterTarget& /*destination*/) const { return true; }
    // The job's source is not its destination.
    virtual bool applyRect(const FilterJob& job, const Area& area) const = 0;

    static Rect grown(const Rect& rect, int64_t left, int64_t right, int64_t top, int64_t bottom);
    static Rect grown(const Rect& rect, int64_t x, int64_t y) { return grown(rect, x, x, y, y); }

    // `count` pixels from (x, y) on; 0 for those outside of `inside`, a part of the source.
    static void readRow(const RasterTarget& source, const Rect& inside, int32_t x, int32_t y, int32_t count,
                        uint32_t* out);
    static void copySource(const FilterJob& job, Rect part, Point shift);  // as far as there is one

  private:
    Type type_;
};
