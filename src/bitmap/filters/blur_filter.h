/*
 * Holds the settings of a blur, two box sizes and a number of passes, and offers them through the
 * filter interface.
 */
#pragma once

#include "bitmap/filters/filter.h"

// Blurs all four channels; see box_blur.h.
class BlurFilter final : public BitmapFilter {
  public:
    BlurFilter() : BitmapFilter(kBlur) {}
    // Defaulted, so a field added here is compared without further code.
    bool operator==(const BlurFilter&) const = default;

    std::unique_ptr<BitmapFilter> clone() const override { return std::make_unique<BlurFilter>(*this); }
    bool equals(const BitmapFilter& other) const override { return areEqual(*this, other); }
    Rect generateFilterRect(const Rect& bounds, const Rect& source, int32_t unit = 1,
                            FilterScale scale = {}) const override;
    Rect influence(const Rect& changed, FilterScale scale) const override;

    // 1 or less leaves that direction unblurred.
    BlurSize blurX = 4, blurY = 4;  // of the box
    int32_t quality = 1;            // passes

  private:
    bool applyRect(const FilterJob& job, const Area& area) const override;
    int64_t reach(double blur, double scale) const;
};
