#pragma once

#include <vector>

#include "bitmap/filters/filter.h"

// Makes each pixel a weighted sum of the straight colours around it, divided by `divisor`, plus `bias`.
class ConvolutionFilter final : public BitmapFilter {
  public:
    static constexpr int32_t kLargestSide = 15;  // a larger or an empty matrix leaves the pixels as they are

    ConvolutionFilter() : BitmapFilter(kConvolution) {}
    bool operator==(const ConvolutionFilter&) const = default;

    std::unique_ptr<BitmapFilter> clone() const override {
        return std::make_unique<ConvolutionFilter>(*this);
    }
    bool equals(const BitmapFilter& other) const override { return areEqual(*this, other); }
    Rect generateFilterRect(const Rect& bounds, const Rect& source, int32_t unit = 1,
                            FilterScale scale = {}) const override;
    Rect influence(const Rect& changed, FilterScale scale) const override;

    int32_t matrixX = 0, matrixY = 0;
    std::vector<float> matrix;  // row by row; the first value weights the top left pixel
    void fitMatrix();           // after a change of those: it grows by zeros as needed, and never shrinks

    float divisor = 1, bias = 0;
    bool preserveAlpha = true;
    bool clamp = true;   // the source's outermost pixels repeat around it
    uint32_t color = 0;  // straight; else this lies there

  private:
    bool applyRect(const FilterJob& job, const Area& area) const override;
    bool isFast3x3() const;
    void readStraightRow(const FilterJob& job, int32_t x, int32_t y, int32_t count, uint32_t* out) const;
};
