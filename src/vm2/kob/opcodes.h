// The opcodes of opcodes.def as an enumeration, and what the list says about each byte.
#pragma once

#include <cstdint>
#include <string_view>

namespace ork2 {

enum class Op : uint8_t {
#define OPCODE(code, Name, mnemonic, operands, mayThrow) k##Name = code,
#define RESERVED(code, Name, mnemonic) k##Name = code,
#include "vm2/kob/opcodes.def"
};

constexpr int kOpcodeCount = 256;

struct OpcodeInfo {
    char mnemonic[16];     // "OP_0x0A" for a byte without a row
    const char* operands;  // in the letters of opcodes.def; null when no file may hold the byte
    bool mayThrow;
};

const OpcodeInfo& opcodeInfo(Op op);

inline std::string_view opcodeName(Op op) {
    return opcodeInfo(op).mnemonic;
}

}  // namespace ork2
