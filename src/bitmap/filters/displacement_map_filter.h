#pragma once

#include <optional>

#include "bitmap/filters/filter.h"

class BitmapData;

enum DisplacementMode : int32_t {  // what is read beyond the source
    kDisplaceWrap = 0,
    kDisplaceClamp = 1,
    kDisplaceIgnore = 2,  // the pixel that is not displaced
    kDisplaceColor = 3,
};

const char* displacementModeToString(DisplacementMode mode);
DisplacementMode displacementModeFromString(const char* name);  // in any case; unknown ones wrap

// Moves pixels: each is read from as far away as two channels of a map say, 128 being no distance.
class DisplacementMapFilter final : public BitmapFilter {
  public:
    DisplacementMapFilter() : BitmapFilter(kDisplacementMap) {}
    bool operator==(const DisplacementMapFilter& other) const;

    std::unique_ptr<BitmapFilter> clone() const override;
    bool equals(const BitmapFilter& other) const override { return areEqual(*this, other); }
    Rect generateFilterRect(const Rect& bounds, const Rect& source, int32_t unit = 1,
                            FilterScale scale = {}) const override;
    Rect influence(const Rect& changed, FilterScale scale) const override;

    std::shared_ptr<BitmapData> mapBitmap;        // or null
    int32_t componentX = 0, componentY = 0;       // 1 red, 2 green, 4 blue, 8 alpha; others move nothing
    void mapChanged() { maxDeviation_.reset(); }  // after a change of those three

    Point mapPoint;                // where the map lies on the source; pixels beside it stay
    float scaleX = 0, scaleY = 0;  // pixels for the whole range of a channel
    DisplacementMode mode = kDisplaceWrap;
    uint32_t color = 0;  // straight

  private:
    bool applyRect(const FilterJob& job, const Area& area) const override;
    Point measureMap() const;
    const RasterTarget* mapAt(FilterScale scale) const;

    mutable std::optional<Point> maxDeviation_;  // of the two channels from 128, when first needed
};
