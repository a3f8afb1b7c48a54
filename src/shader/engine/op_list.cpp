/*
 * Looks up operand kinds in a table that ops.def expands in the order of ShaderOpCode.
 */
#include "shader/engine/op_list.h"

#include <iterator>

ShaderOperands operandsOf(ShaderOpCode code) {
    using enum ShaderOperands;
    static constexpr ShaderOperands kOperands[] = {
#define SHADER_OP(name, operands) operands,
#include "shader/engine/ops.def"
#undef SHADER_OP
    };
    return kOperands[static_cast<size_t>(code)];
}
