#pragma once

#include <array>

#include "bitmap/filters/filter.h"
#include "raster/fills/gradient.h"

// Shadows, glows and bevels are one effect. The source's alpha is blurred and read at an offset; a bevel
// reads it on both sides and takes the difference. That value, times the strength, chooses a colour, which is
// put under, onto or into the source.
class DropShadowFilter : public BitmapFilter {
  public:
    DropShadowFilter() : BitmapFilter(kDropShadow) {}
    bool operator==(const DropShadowFilter&) const = default;

    std::unique_ptr<BitmapFilter> clone() const override { return std::make_unique<DropShadowFilter>(*this); }
    bool equals(const BitmapFilter& other) const override { return areEqual(*this, other); }
    Rect generateFilterRect(const Rect& bounds, const Rect& source, int32_t unit = 1,
                            FilterScale scale = {}) const override;
    Rect influence(const Rect& changed, FilterScale scale) const override;

    bool isPlain() const { return filterType() == kDropShadow || filterType() == kGlow; }  // of one colour
    bool isBevel() const { return filterType() == kBevel || filterType() == kGradientBevel; }

    uint32_t color = 0xFF000000;        // straight; a bevel's highlight
    uint32_t shadowColor = 0xFF000000;  // of a bevel
    BlurSize blurX = 4, blurY = 4;
    int32_t quality = 1;
    int32_t strength = 256;  // 8.8
    double angle = 0.785398163, distance = 4;
    bool inner = false;           // only where the source is
    bool knockout = false;        // the source shapes the effect and is not seen itself
    bool compositeSource = true;  // else it is hidden
    bool onTop = false;           // in front of the source, and around it

  protected:
    explicit DropShadowFilter(Type type) : BitmapFilter(type) {}

    // Premultiplied, for a value times the strength; 255 is the full effect, a bevel's dark side is below 0.
    virtual uint32_t colorOf(int32_t level) const;

  private:
    struct Offset;
    class Mask;

    Offset offset(FilterScale scale) const;
    Point blurReach(FilterScale scale) const;
    Rect maskRect(const Rect& visible, const Offset& offset, FilterScale scale) const;
    bool worksOn(const RasterTarget& destination) const override;
    bool applyRect(const FilterJob& job, const Area& area) const override;
    void composite(const FilterJob& job, const Area& area, int32_t y, uint32_t* lines) const;
};

class GlowFilter final : public DropShadowFilter {
  public:
    GlowFilter();
    std::unique_ptr<BitmapFilter> clone() const override { return std::make_unique<GlowFilter>(*this); }
};

class BevelFilter final : public DropShadowFilter {
  public:
    BevelFilter();
    std::unique_ptr<BitmapFilter> clone() const override { return std::make_unique<BevelFilter>(*this); }
};

// A glow or a bevel with the colours of a gradient. A bevel's flat parts show the middle of it.
class GradientFilter final : public DropShadowFilter {
  public:
    explicit GradientFilter(bool isBevel);
    bool operator==(const GradientFilter& other) const;

    std::unique_ptr<BitmapFilter> clone() const override { return std::make_unique<GradientFilter>(*this); }
    bool equals(const BitmapFilter& other) const override { return areEqual(*this, other); }

    GradientRecord stops;
    void buildRamp();  // after they have changed

  private:
    uint32_t colorOf(int32_t level) const override;

    GradientRamp ramp_{};
};
