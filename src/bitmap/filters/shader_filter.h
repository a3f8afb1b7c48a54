#pragma once

#include "bitmap/filters/filter.h"

class ShaderProgram;

// Lets a script's program make each pixel. It reads the picture as its first texture, with nothing around it,
// and its places are in pixels of the stage.
class ShaderFilter final : public BitmapFilter {
  public:
    ShaderFilter() : BitmapFilter(kShader) {}
    bool operator==(const ShaderFilter&) const = default;

    std::unique_ptr<BitmapFilter> clone() const override { return std::make_unique<ShaderFilter>(*this); }
    bool equals(const BitmapFilter& other) const override { return areEqual(*this, other); }
    Rect generateFilterRect(const Rect& bounds, const Rect& source, int32_t unit = 1,
                            FilterScale scale = {}) const override;
    Rect influence(const Rect& changed, FilterScale scale) const override;

    std::shared_ptr<const ShaderProgram> program;  // null: the destination stays as it is
    std::shared_ptr<const void> script;            // the shader it was made of, for scripts
    int32_t leftExtension = 0, rightExtension = 0, topExtension = 0, bottomExtension = 0;

  private:
    bool applyRect(const FilterJob& job, const Area& area) const override;
};
