#pragma once

#include <cstdint>
#include <vector>

// A shader program as the engine runs it: a list of steps on cells, each of which holds one 32-bit value for
// every pixel that is being made.

enum class ShaderOpCode : uint8_t {
#define SHADER_OP(name, operands) k##name,
#include "shader/engine/ops.def"
#undef SHADER_OP
};

enum class ShaderOperands : uint8_t { kNothing, kRight, kBoth, kSelection };
ShaderOperands operandsOf(ShaderOpCode code);

struct ShaderOpRecord {
    ShaderOpCode code = ShaderOpCode::kMove;
    bool linear = false;  // kSample: between four pixels
    uint8_t mask = 0;     // kSample, kOutput: which of the cells from `dest` on; bit 3 is the first
    uint8_t texture = 0;  // kSample
    uint32_t dest = 0, right = 0, left = 0;
    uint32_t extra = 0;  // kSelect: a cell; kConst: the value
};

constexpr int kMostShaderTextures = 15;

constexpr bool hasComponent(uint8_t mask, int component) {
    return mask & 8 >> component;
}

struct ShaderOpList {
    std::vector<ShaderOpRecord> records;  // the last one is kOutput; blocks are closed
    uint32_t cellCount = 0;
    int outputChannels = 0;  // 1 to 4
};
