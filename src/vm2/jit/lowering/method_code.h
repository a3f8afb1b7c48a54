// The instructions of a method that has been verified.
#pragma once

#include <concepts>
#include <cstdint>
#include <span>

#include "vm2/core/pool.h"
#include "vm2/kob/instruction.h"

namespace ork2::jit {

// Answers questions about a whole bytecode method in one linear pass over its bytes: codeOf cuts
// the body out of the pool, anyInstruction decodes it from the start until a test says yes, and
// changesLocal uses that to look for writes to a local.
inline std::span<const uint8_t> codeOf(const MethodInfo& method) {  // one in bytecode
    const MethodBody& body = static_cast<const BytecodeMethod&>(method).body;
    return std::span(method.pool->bytes).subspan(body.codePos, body.codeLength);
}

template <class Test>
bool anyInstruction(const MethodInfo& method, Test test) {
    const std::span<const uint8_t> code = codeOf(method);
    for (uint64_t pc = 0; pc < code.size();) {
        const Instruction instruction = Instruction::decode(code, static_cast<uint32_t>(pc));
        if constexpr (std::invocable<Test, Op>) {
            if (test(instruction.op)) return true;
        } else {
            if (test(instruction)) return true;
        }
        pc = instruction.next();
    }
    return false;
}

// Does it store another value there?
inline bool changesLocal(const MethodInfo& method, uint32_t local) {
    return anyInstruction(method, [=](const Instruction& instruction) {
        // The subtraction is unsigned, so an op before kSetLocal0 wraps to a huge number, and
        // number < 4 lets through just the four short forms.
        const auto number = static_cast<uint32_t>(instruction.op) - static_cast<uint32_t>(Op::kSetLocal0);
        return instruction.op == Op::kSetLocal ? instruction.first == local : number < 4 && number == local;
    });
}

}  // namespace ork2::jit
