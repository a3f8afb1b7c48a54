#pragma once

#include <array>

#include "bitmap/filters/filter.h"
#include "bitmap/filters/kernels/kernels.h"

// Makes each channel of a pixel's straight colour a weighted sum of all four, plus an offset.
class ColorMatrixFilter final : public BitmapFilter {
  public:
    ColorMatrixFilter() : BitmapFilter(kColorMatrix) {}
    bool operator==(const ColorMatrixFilter& other) const { return matrix == other.matrix; }

    std::unique_ptr<BitmapFilter> clone() const override {
        return std::make_unique<ColorMatrixFilter>(*this);
    }
    bool equals(const BitmapFilter& other) const override { return areEqual(*this, other); }
    Rect generateFilterRect(const Rect&, const Rect& source, int32_t = 1, FilterScale = {}) const override {
        return source;
    }
    Rect influence(const Rect& changed, FilterScale) const override { return changed; }

    // Rows for red, green, blue and alpha: the weights of those four, and the offset.
    using Values = std::array<float, 20>;
    static constexpr Values kIdentity = {1, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 1, 0};
    Values matrix = kIdentity;
    void prepare();  // after a change

  private:
    // They round differently.
    enum Path { kFloating, kAlphaOnly, kFixed };

    bool applyRect(const FilterJob& job, const Area& area) const override;
    uint32_t colorOfNothing(bool opaque) const;

    Path path_ = kFloating;
    FixedColorMatrix fixed_{};
};
