#pragma once

#include <cstdint>

#include "vm1/object/ork1_atom.h"

struct Ork1ConstantPool;

// Actions as the interpreter runs them: decoded once, when the code first comes there.
//
// Lengths, branches, register and constant numbers are checked while decoding, so running checks none of
// them. Code may branch to any byte, therefore nothing is decoded ahead but one straight stretch; a branch
// finds the stretch at its destination when it is first taken, and keeps it. Stretches may overlap.

// Where a stretch begins, and all else that its instructions depend on.
struct Ork1StretchStart {
    const uint8_t* data = nullptr;  // of the list; positions count from here
    Ork1ConstantPool* pool = nullptr;
    uint32_t end = 0;  // of the list
    uint32_t position = 0;
    // While the code stays between these, no Try or With block ends.
    uint32_t blockStart = 0, blockEnd = 0;
    // Nothing between the fields: the collector takes what is left there for references.
    uint16_t version = 0, registerCount = 0;
    uint32_t debugForm = 0;  // see Ork1Machine::debugging

    bool operator==(const Ork1StretchStart&) const = default;
    bool staysInBlock(uint32_t at) const { return at >= blockStart && at < blockEnd; }
};

// One action with the value that was pushed just before it, which is its `operand` and never reaches the
// stack.
struct Ork1Instruction {
    enum Operation : uint8_t {
        // These take their topmost value as the operand.
        kAction,  // has no shortcut
        kPush,
        kPop,
        kDuplicate,
        kSwap,
        kCopyToRegister,
        kMoveToRegister,  // StoreRegister and Pop
        kAdd,
        kSubtract,
        kMultiply,
        kDivide,
        kModulo,
        kIncrement,
        kDecrement,
        kBitAnd,
        kBitOr,
        kBitXor,
        kShiftLeft,
        kShiftRight,
        kLess,
        kGreater,
        kEquals,
        kStrictEquals,
        kNot,
        kIf,
        kIfNot,
        kReturn,
        kGetVariable,
        kSetVariable,
        kGetMember,
        kSetMember,
        // These have none.
        kJump,
        kLeave,  // back to the action loop, which looks at the blocks and goes on at `position`
        kLine,   // a line of the source begins, where a debugger may stop the code
    };
    enum Source : uint8_t { kStack, kConstant, kRegister };
    static constexpr uint8_t kSources = 3;

    static constexpr uint8_t formOf(Operation operation, Source source) {
        return operation * kSources + source;
    }
    Operation operation() const { return Operation(form / kSources); }
    Source source() const { return Source(form % kSources); }

    uint8_t form;
    uint8_t fromRegister, toRegister;
    bool knowsName;  // nothing but member reads and pushes has come since the last variable was read
    Ork1Atom constant;
    uint32_t position;  // of the action's record; for a branch and kLeave, where the code goes on
    union {
        uint32_t recordHint;  // for Ork1Object::findRecord()
        uint32_t link;        // of a branch: address of the instruction at `position`, or 0
    };
};

// Instructions in a row, of which the last is kJump or kLeave. Collected.
struct Ork1Stretch {
    Ork1StretchStart place;
    Ork1Instruction* instructions() { return reinterpret_cast<Ork1Instruction*>(this + 1); }
};

class Ork1Machine;

// The action at the place belongs to the stretch wherever the block ends. Null: no memory.
Ork1Stretch* decodeStretch(Ork1Machine& machine, const Ork1StretchStart& place);
