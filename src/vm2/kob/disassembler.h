// The text of an instruction in verbose listings: its mnemonic and operands, with constants looked up and
// branch targets made absolute. The instruction need not have been verified.
#pragma once

#include <cstdint>
#include <span>

namespace ork2 {

class ConstantPool;
class PrintWriter;

struct KobDisassembler {
    static void printOp(PrintWriter& out, std::span<const uint8_t> code, uint32_t offset,
                        const ConstantPool& pool);
};

}  // namespace ork2
