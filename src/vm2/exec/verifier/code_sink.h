// Where the verifier's walk goes: to the writer of interpreted code, or to the compiler.
//
// The verifier has checked and bound everything that arrives here, and calls nothing for code that it skips
// as unreachable. Operands are named by their slots in the frame state. That state is as it was before the
// operation; a result replaces the lowest operand, and the verifier then gives the slot its type. Nothing
// here throws.
#pragma once

#include <cstdint>
#include <span>

#include "vm2/exec/late/operations.h"
#include "vm2/exec/verifier/frame_state.h"
#include "vm2/exec/verifier/intrinsics.h"
#include "vm2/kob/opcodes.h"

namespace ork2 {

struct DefinitionSite;
struct InterfaceSite;
struct PropertySite;

// Targets are numbered from 0 on.
using TargetId = uint32_t;

// A call whose method is known. The arguments have the types of its parameters, and the receiver is not null.
struct EarlyCall {
    enum Kind : uint8_t {
        kVirtual,      // `index` is a dispatch id of the receiver
        kInterface,    // the site names the method
        kSuper,        // a dispatch id of the running method's base class
        kSuperInit,    // that class's constructor
        kStatic,       // `index` is the method's in the pool
        kConstructor,  // the receiver is a class object; it and the result are a new instance
    };

    Kind kind;
    MethodInfo* method;
    uint32_t argc;
    uint32_t index = 0;
    InterfaceSite* site = nullptr;
};

class CodeSink {
  public:
    // The state is the same object all through the walk. The method's handler table is filled.
    virtual void prologue(const FrameState& state) = 0;
    virtual void beginInstruction(Op op) = 0;
    virtual void epilogue(std::span<const TargetId> handlers) = 0;  // in the table's order
    virtual void printSlot(uint32_t) const {}                       // behind its type in the verbose listing
    virtual bool hasGivenUp() const { return false; }               // the walk then ends at once

    // --- Moving values

    virtual void emitConst(uint32_t slot, Value value, Rep rep) = 0;
    virtual void emitCopy(uint32_t from, uint32_t to) = 0;
    virtual void emitSwap(uint32_t slot) = 0;  // with the next
    virtual void emitGetOuterScope(uint32_t index, uint32_t slot, Rep rep) = 0;
    virtual void emitFindDef(DefinitionSite* site, uint32_t slot) = 0;

    // --- Operators

    virtual void emitCoerce(uint32_t slot, Traits* type) = 0;
    virtual void emitNullCheck(uint32_t slot) = 0;
    // Arithmetic, comparisons, `not`, `convert_s`, `concat` and domain memory. Operations on integers,
    // booleans and strings find their operands converted; the others take any types. Increments may work on a
    // register.
    // `concat` may have a number on its right.
    virtual void emit(Op op, uint32_t slot) = 0;
    virtual void emitIntrinsic(Intrinsic which, uint32_t slot) = 0;  // in place of an EarlyCall

    // --- Properties and calls

    // Of an object that is not null. The value has the slot's type.
    virtual void emitGetSlot(uint32_t object, const Traits* owner, uint32_t index) = 0;
    virtual void emitSetSlot(uint32_t object, uint32_t value, const Traits* owner, uint32_t index) = 0;
    virtual void emitCall(const EarlyCall& call, uint32_t receiver) = 0;

    // These take any types, and their result is of type *.
    virtual void emitGetProperty(PropertySite* site, uint32_t object) = 0;  // by a fixed name
    virtual void emitSetProperty(PropertySite* site, uint32_t object) = 0;
    virtual void emitGetElement(PropertySite* site, uint32_t object) = 0;  // by a public name from the stack
    virtual void emitSetElement(PropertySite* site, uint32_t object) = 0;
    virtual void emitLate(LateOp op, Site* site, uint32_t first, uint32_t count) = 0;

    // Of a Vector of int, uint or Number that is not null, by an int or uint. The element has the Vector's
    // type.
    virtual void emitGetTypedElement(uint32_t vector, Rep element) = 0;
    virtual void emitSetTypedElement(uint32_t vector, Rep element) = 0;

    virtual void emitHasNext2(uint32_t objectRegister, uint32_t indexRegister, uint32_t result) = 0;

    // --- Control. Only what lies below a branch's operand lives on.

    virtual void emitBlockEnd() = 0;              // before a label that the code falls into
    virtual void emitLabel(TargetId target) = 0;  // the state is the target's
    virtual void emitJump(TargetId target) = 0;
    virtual void emitIf(uint32_t boolean, bool sense, TargetId target) = 0;
    virtual void emitSwitch(uint32_t index, std::span<const TargetId> cases, TargetId otherwise) = 0;
    virtual void emitReturn(uint32_t slot) = 0;  // which has the method's return type
    virtual void emitThrow(uint32_t slot) = 0;

    virtual void emitDebugFile(String* name) = 0;
    virtual void emitDebugLine(uint32_t line) = 0;

  protected:
    ~CodeSink() = default;
};

}  // namespace ork2
