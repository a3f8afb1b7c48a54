#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "shader/engine/image.h"
#include "shader/engine/op_list.h"
#include "shader/engine/strips.h"

class StripCode;

// How programs are run. Tests hold all the ways against each other.
struct ShaderEngine {
    const StripKernels* kernels = &stripKernels();
    bool generatesCode = true;  // else the steps are interpreted
};

// An image that a program brings along.
class ShaderTexture {
  public:
    virtual ~ShaderTexture() = default;
    virtual ShaderImage image() const = 0;  // as it is now; several threads may ask while no script runs
};
using ShaderTextures = std::vector<std::shared_ptr<const ShaderTexture>>;  // by number; null: none

// A shader that is ready to run. Several threads may run it at once.
class ShaderProgram {
  public:
    // `isFast`: functions need not be right where their results have no end or are no numbers.
    ShaderProgram(ShaderOpList code, bool isFast, ShaderTextures textures = {}, ShaderEngine engine = {});
    ~ShaderProgram();
    ShaderProgram(const ShaderProgram&) = delete;
    ShaderProgram& operator=(const ShaderProgram&) = delete;

    int outputChannels() const { return code_.outputChannels; }

    void readTextures(ShaderImage (&images)[kMostShaderTextures]) const;

    // Makes `rows` rows of `count` pixels, from the first one of `target` on. That one lies at (x, y), each
    // further one (dx, dy) from the last, and each row one below the other. `inputs`: kMostShaderTextures
    // images.
    void renderSpan(const ShaderImage& target, const ShaderImage* inputs, float x, float y, float dx,
                    float dy, int count, int rows) const;

  private:
    struct Constant {
        uint32_t cell, value;
    };

    void findStartValues();
    void findBlockEnds();
    void runStrip(Strip& strip) const;

    ShaderOpList code_;
    const bool isFast_;
    const ShaderTextures textures_;
    const ShaderEngine engine_;
    uint32_t deepestBlock_ = 0;
    int stripLanes_;
    std::vector<Constant> constants_;    // which no step changes
    std::vector<Constant> startValues_;  // of cells that steps may change: every pixel begins with them
    std::unique_ptr<StripCode> generated_;
};
