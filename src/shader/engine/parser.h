#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "shader/engine/op_list.h"

// Types of parameters and their values, as bytecode numbers them. The rest of the numbers below
// kShaderTypeCount are vectors and matrices of floats, integers and truth values.
constexpr uint8_t kShaderFloat4 = 4, kShaderFloat4x4 = 7, kShaderInt = 8, kShaderString = 12,
                  kShaderTypeCount = 17;
int shaderValueCount(uint8_t type);           // how many numbers one has
constexpr bool isShaderFloat(uint8_t type) {  // else they are integers
    return type <= kShaderFloat4x4;
}

// What bytecode tells about the program, for scripts. In the order of the bytes: a later one may replace an
// earlier.
struct ShaderDeclaration {
    enum Kind : uint8_t {
        kKernelName,         // value
        kKernelMetadata,     // key, value
        kParameter,          // name, type, index, firstValue
        kParameterMetadata,  // name, type, key, value
        kDefaultValue,       // name, type, value
        kTexture,            // name, index, channels
    };
    using Value = std::variant<int32_t, std::string, std::vector<float>, std::vector<int32_t>>;

    Kind kind = kKernelName;
    uint8_t type = 0;
    int index = 0, channels = 0;
    uint32_t firstValue = 0;  // the parameter's first kConst record; the others follow
    std::string name, key;
    Value value;
};

enum class ShaderParseResult {
    kAccepted,
    kRefused,
    kEndOfData,  // in the middle of an item
};

// Turns bytecode, which may come from anywhere, into a program. The rest is of use only when that succeeds.
ShaderParseResult parseShaderBytecode(std::span<const uint8_t> bytes, ShaderOpList* program,
                                      std::vector<ShaderDeclaration>* declarations);
