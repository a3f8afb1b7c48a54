// The instructions of a method that has been verified.
#pragma once

#include <cstdint>
#include <span>

#include "vm2/core/pool.h"
#include "vm2/kob/instruction.h"

namespace ork2::jit {

inline std::span<const uint8_t> codeOf(const MethodInfo& method) {  // one in bytecode
    const MethodBody& body = static_cast<const BytecodeMethod&>(method).body;
    return std::span(method.pool->bytes).subspan(body.codePos, body.codeLength);
}

template <class Test>
bool anyInstruction(const MethodInfo& method, Test test) {
    const std::span<const uint8_t> code = codeOf(method);
    for (uint64_t pc = 0; pc < code.size();) {
        const Instruction instruction = Instruction::decode(code, static_cast<uint32_t>(pc));
        if (test(instruction.op)) return true;
        pc = instruction.next();
    }
    return false;
}

}  // namespace ork2::jit
