/*
 * Turns shader text into a program: assembles it, parses the bytecode into an op list and wraps
 * that.
 */
#pragma once

#include <gtest/gtest.h>

#include <memory>

#include "odc/shader.h"
#include "shader/engine/parser.h"
#include "shader/engine/program.h"

// The program of a shader text (tools/odc/README.md).
inline std::shared_ptr<const ShaderProgram> shaderProgram(std::string_view text) {
    ShaderOpList code;
    std::vector<ShaderDeclaration> declarations;
    // A rejected text is recorded as a failure, but the function goes on and returns a program.
    EXPECT_EQ(parseShaderBytecode(odc::assembleShader(text), &code, &declarations),
              ShaderParseResult::kAccepted);
    return std::make_shared<ShaderProgram>(std::make_shared<ShaderCode>(std::move(code)), false);
}
