// The code that the interpreter runs. The verifier's walk writes it (quick_code_writer.h); a file's own bytes
// are never run.
//
// Every slot of the verifier's frame is a register, and holds a Value in the form of its static type: an int
// or uint as a whole number in its range, a Number as a double. So typed instructions test nothing, and
// untyped ones, the collector and the debugger can read any register.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "vm2/core/value.h"
#include "vm2/exec/verifier/intrinsics.h"

namespace ork2 {

class Traits;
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

constexpr bool isComparison(QuickOp op) {
    return op >= QuickOp::kEq && op <= QuickOp::kJumpGeK;
}
constexpr int formOfComparison(QuickOp op) {  // 0 and 1 give a Boolean, 2 and 3 branch; the odd ones take k
    return (static_cast<int>(op) - static_cast<int>(QuickOp::kEq)) % 4;
}
constexpr bool isConditionalJump(QuickOp op) {
    return op == QuickOp::kJumpTest || (isComparison(op) && formOfComparison(op) >= 2);
}

// `Number` is the type of a register's number.
template <class Number>
struct InstructionOn {
    explicit InstructionOn(QuickOp op, bool sense = true) : op(op), sense(sense) {}

    // Of one whose registers this one can name.
    template <class Other>
    explicit InstructionOn(const InstructionOn<Other>& other)
        : op(other.op), sense(other.sense), a(static_cast<Number>(other.a)), none(other.none) {
        if (op == QuickOp::kJump || isConditionalJump(op)) {
            jump = other.jump;
        } else {
            b = static_cast<Number>(other.b);
            c = static_cast<Number>(other.c);
        }
    }

    QuickOp op;
    mutable bool sense;  // of a Turn: has the loop not run yet?
    Number a = 0;
    union {
        struct {
            Number b, c;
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

// Nearly every method has a frame that the short form can name. The other is for those that hold a long
// literal.
using QuickInstruction = InstructionOn<uint16_t>;
using WideInstruction = InstructionOn<uint32_t>;
static_assert(sizeof(QuickInstruction) == 16);

// A collected block without pointers: the method's pool and sites keep alive what the instructions name.
// Behind the record lie the instructions, then the offset in the file's code of each, then the instruction of
// each handler.
struct alignas(8) QuickCode {
    template <class Instruction>  // the form that isWide tells
    const Instruction* at(uint32_t index) const {
        return reinterpret_cast<const Instruction*>(this + 1) + index;
    }
    uint32_t offsetOf(const void* instruction) const {
        const auto bytes = static_cast<const char*>(instruction) - reinterpret_cast<const char*>(this + 1);
        return offsets()[bytes / (isWide ? sizeof(WideInstruction) : sizeof(QuickInstruction))];
    }
    // The heads of the loops that have not run yet, as offsets in the file's code.
    std::vector<uint32_t> loopsNotRun() const;
    uint32_t turnAt(uint32_t offset) const;  // the instruction
    uint32_t handler(size_t index) const { return offsets()[length + index]; }
    const uint32_t* offsets() const {
        return isWide ? reinterpret_cast<const uint32_t*>(at<WideInstruction>(length))
                      : reinterpret_cast<const uint32_t*>(at<QuickInstruction>(length));
    }

    uint32_t length;
    uint32_t localCount, stackBase, registerCount;
    bool isWide;   // its instructions are WideInstructions
    bool isPlain;  // not wide, and entry only copies the arguments and clears the other locals

    // What the method may still do before it is compiled: a turn of a loop takes 1, a call kCostOfCall. 0: it
    // stays interpreted.
    static constexpr uint32_t kCostOfCall = 16;
    mutable uint32_t patience;
    // How often compiled code may still come back, at a loop that has not run yet.
    mutable uint32_t returnsLeft = 8;
};

}  // namespace ork2
