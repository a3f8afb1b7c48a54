// One instruction of a method's code, decoded. The bytes are hostile; nothing outside them is read.
#pragma once

#include <cstdint>
#include <span>

#include "vm2/kob/opcodes.h"

namespace ork2 {

struct Instruction {
    // `offset` lies inside the code. An illegal opcode has no operands.
    static Instruction decode(std::span<const uint8_t> code, uint32_t offset);

    // Of a branch, or the default of a lookupswitch. It may lie anywhere.
    int64_t target() const {
        return int64_t{op == Op::kLookupSwitch ? offset : end} + static_cast<int32_t>(first);
    }
    // A lookupswitch has `second` + 1 cases; `next` says whether they are all there.
    int64_t caseTarget(std::span<const uint8_t> code, uint32_t index) const;
    uint64_t next() const;

    Op op;
    bool cutOff = false;    // its operands pass the end of the code
    bool tooLarge = false;  // one that may have 30 bits has more
    uint32_t offset, end;   // of the operands; the cases of a lookupswitch lie behind
    uint32_t first = 0, second = 0;
};

}  // namespace ork2
