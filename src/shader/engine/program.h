#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "shader/engine/code.h"
#include "shader/engine/image.h"

// An image that a program brings along.
class ShaderTexture {
  public:
    virtual ~ShaderTexture() = default;
    virtual ShaderImage image() const = 0;  // as it is now; several threads may ask while no script runs
};
using ShaderTextures = std::vector<std::shared_ptr<const ShaderTexture>>;  // by number; null: none

// A shader with values for its parameters and its textures. Several threads may run it at once.
class ShaderProgram {
  public:
    // `isFast`: functions need not be right where their results have no end or are no numbers.
    ShaderProgram(std::shared_ptr<const ShaderCode> code, bool isFast, ShaderTextures textures = {});

    int outputChannels() const { return code_->list().outputChannels; }

    void setValue(uint32_t record, uint32_t bits);  // of a parameter, in place of the bytecode's
    void readTextures(ShaderImage (&images)[kMostShaderTextures]) const;

    // Makes `rows` rows of `count` pixels, from the first one of `target` on. That one lies at (x, y), each
    // further one (dx, dy) from the last, and each row one below the other. `inputs`: kMostShaderTextures
    // images.
    void renderSpan(const ShaderImage& target, const ShaderImage* inputs, float x, float y, float dx,
                    float dy, int count, int rows) const;

  private:
    const std::shared_ptr<const ShaderCode> code_;
    const bool isFast_;
    const ShaderTextures textures_;
    std::vector<ShaderCode::StartValue> constants_, startValues_;
};
