/*
 * Builds a table at compile time with an entry for each value of a byte, so a lookup needs no
 * range check.
 */
#include "vm2/kob/opcodes.h"

#include <array>

namespace ork2 {

namespace {

constexpr std::array<OpcodeInfo, kOpcodeCount> kOpcodes = [] {
    constexpr std::string_view kDigits = "0123456789ABCDEF";
    std::array<OpcodeInfo, kOpcodeCount> table{};
    // Defaults come first, 10 giving "OP_0x0A" with null operands; rows of the list then overwrite
    // them.
    for (int code = 0; code < kOpcodeCount; ++code) {
        table[code] = {{'O', 'P', '_', '0', 'x', kDigits[code >> 4], kDigits[code & 15]}, nullptr, false};
    }
#define OPCODE(code, Name, mnemonic, operands, mayThrow) table[code] = {mnemonic, operands, mayThrow};
#define RESERVED(code, Name, mnemonic) table[code] = {mnemonic, nullptr, false};
#include "vm2/kob/opcodes.def"
    return table;
}();

}  // namespace

const OpcodeInfo& opcodeInfo(Op op) {
    return kOpcodes[static_cast<uint8_t>(op)];
}

}  // namespace ork2
