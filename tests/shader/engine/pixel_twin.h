#pragma once

#include <span>

#include "shader/engine/image.h"
#include "shader/engine/op_list.h"

// The engine's second opinion: one pixel and one step at a time, in the plainest way.
struct PixelTwin {
    // The functions of the math library, which may differ in their last bits: the engine's own.
    using Math = float (*)(ShaderOpCode code, float left, float right);

    const ShaderOpList& code;
    Math math;

    void renderSpan(const ShaderImage& target, std::span<const ShaderImage> inputs, float x, float y,
                    float dx, float dy, int count, int rows) const;
};
