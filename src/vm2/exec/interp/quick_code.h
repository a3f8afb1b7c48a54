// The code that the interpreter runs. The verifier's walk writes it (quick_code_writer.h); a file's own bytes
// are never run.
//
// Every slot of the verifier's frame is a register, and holds a Value in the form of its static type: an int
// or uint as a whole number in its range, a Number as a double. So typed instructions test nothing, and
// untyped ones, the collector and the debugger can read any register.
#pragma once

#include <cstdint>
#include <span>

#include "vm2/exec/value.h"
#include "vm2/exec/verifier/intrinsics.h"

namespace ork2 {

struct Site;

enum class QuickOp : uint8_t {
#define QUICK(Name) k##Name,
#include "vm2/exec/interp/quick_ops.def"
};

// From an instruction to its twin with a constant, and from a comparison to its branch.
constexpr QuickOp withConstant(QuickOp op) {
    return static_cast<QuickOp>(static_cast<uint8_t>(op) + 1);
}
constexpr QuickOp asBranch(QuickOp comparison) {
    return static_cast<QuickOp>(static_cast<uint8_t>(comparison) + 2);
}

using Register = uint16_t;

struct QuickInstruction {
    explicit QuickInstruction(QuickOp op, bool sense = true) : op(op), sense(sense) {}

    QuickOp op;
    bool sense;
    Register a = 0;
    union {
        struct {
            Register b, c;
        };
        int32_t jump = 0;  // in instructions, from this one
    };
    union {
        struct {
            uint32_t x, y;
        };
        Value k;
        Site* site;
        Traits* type;
        String* text;
        MathFunction function;
        uint64_t none = 0;
    };
};
static_assert(sizeof(QuickInstruction) == 16);

// A collected block without pointers: the method's pool and sites keep alive what the instructions name.
// Behind the record lie the instructions, then the offset in the file's code of each, then the instruction of
// each handler.
struct alignas(8) QuickCode {
    const QuickInstruction* begin() const { return reinterpret_cast<const QuickInstruction*>(this + 1); }
    uint32_t offsetOf(const QuickInstruction* instruction) const { return offsets()[instruction - begin()]; }
    const QuickInstruction* handler(size_t index) const { return begin() + offsets()[length + index]; }
    const uint32_t* offsets() const { return reinterpret_cast<const uint32_t*>(begin() + length); }

    uint32_t length;
    uint32_t localCount, stackBase, registerCount;
    bool isPlain;  // entry has nothing to do but copy the arguments and clear the other locals

    // What the method may still do before it is compiled: a turn of a loop takes 1, a call kCostOfCall. 0: it
    // stays interpreted.
    static constexpr uint32_t kCostOfCall = 16;
    mutable uint32_t patience;
};

}  // namespace ork2
