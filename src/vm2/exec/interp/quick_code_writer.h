// Writes QuickCode for the verifier.
//
// Moving values costs nothing at first: the writer notes that an operand "is register r" or "is this
// constant", or that it still has to be converted, and carries the note out only when an instruction cannot
// do without, before r changes, and at the end of a block. Locals never have notes, so a handler finds them
// in their registers. The last instruction may still be changed: its result goes straight to the local that
// takes it, a comparison becomes the branch that tests it.
#pragma once

#include <vector>

#include "vm2/core/method.h"
#include "vm2/exec/interp/quick_code.h"
#include "vm2/exec/verifier/code_sink.h"

namespace ork2 {

using Register = uint32_t;

class QuickCodeWriter final : public CodeSink {
  public:
    explicit QuickCodeWriter(BytecodeMethod& method);

    void install();  // after the walk; throws when there is no memory

    void prologue(const FrameState& state) override;
    void beginInstruction(Op op) override;
    void epilogue(std::span<const TargetId> handlers) override;
    void emitConst(uint32_t slot, Value value, Rep rep) override;
    void emitCopy(uint32_t from, uint32_t to) override;
    void emitSwap(uint32_t slot) override;
    void emitGetOuterScope(uint32_t index, uint32_t slot, Rep rep) override;
    void emitFindDef(DefinitionSite* site, uint32_t slot) override;
    void emitCoerce(uint32_t slot, Traits* type) override;
    void emitNullCheck(uint32_t slot) override;
    void emit(Op op, uint32_t slot) override;
    void emitIntrinsic(Intrinsic which, uint32_t slot) override;
    void emitGetSlot(uint32_t object, const Traits* owner, uint32_t index) override;
    void emitSetSlot(uint32_t object, uint32_t value, const Traits* owner, uint32_t index) override;
    void emitCall(const EarlyCall& call, uint32_t receiver) override;
    void emitGetProperty(PropertySite* site, uint32_t object) override;
    void emitSetProperty(PropertySite* site, uint32_t object) override;
    void emitGetElement(PropertySite* site, uint32_t object) override;
    void emitSetElement(PropertySite* site, uint32_t object) override;
    void emitLate(LateOp op, Site* site, uint32_t first, uint32_t count) override;
    void emitGetTypedElement(uint32_t vector, Rep element) override;
    void emitSetTypedElement(uint32_t vector, Rep element) override;
    void emitHasNext2(uint32_t objectRegister, uint32_t indexRegister, uint32_t result) override;
    void emitBlockEnd() override;
    void emitLabel(TargetId target) override;
    void emitJump(TargetId target) override;
    void emitIf(uint32_t boolean, bool sense, TargetId target) override;
    void emitSwitch(uint32_t index, std::span<const TargetId> cases, TargetId otherwise) override;
    void emitReturn(uint32_t slot) override;
    void emitThrow(uint32_t slot) override;
    void emitDebugFile(String* name) override;
    void emitDebugLine(uint32_t line) override;

  private:
    static constexpr uint32_t kNone = UINT32_MAX;

    // What a register or constant is known to hold.
    enum class Form : uint8_t { kAny, kInteger, kDouble, kNumber };

    // Where a slot's value is to be had.
    struct Note {
        uint32_t slot;
        uint32_t source;  // a register; kNone for the constant
        Value constant{};
        Form form = Form::kAny;
        QuickOp pending = QuickOp::kMove;  // or a conversion that cannot throw
        // A sum or product of whole numbers that nothing else has read: its instruction. If only its low 32
        // bits turn out to be wanted, that and the ones below it become integer instructions.
        uint32_t tree = kNone;
        double bound = 0;  // of a tree's or a whole number's magnitude

        bool isConstant() const { return source == kNone; }
        bool isWhole() const { return form == Form::kInteger || tree != kNone; }
    };
    // How much of a pending conversion an instruction can do without.
    enum class Need : uint8_t { kExact, kAnyNumber, kLowHalf };

    struct Written {
        WideInstruction instruction;
        uint32_t offset;
        uint32_t left = kNone, right = kNone;  // the trees among its operands
    };

    // --- Notes (quick_code_writer.cpp)

    Note noteOf(uint32_t slot) const;
    void setNote(const Note& note);
    void dropNote(uint32_t slot);
    void carryOut(uint32_t slot);
    void carryOutBelow(uint32_t end);
    void assign(uint32_t to, const Note& note);
    void beforeWriting(uint32_t reg);
    bool redirectLastResult(uint32_t from, uint32_t to);
    Note prepare(uint32_t slot, Need need);
    Register registerOf(uint32_t slot, Need need = Need::kExact);
    Register rowOf(uint32_t first, uint32_t count, Need need);

    WideInstruction& append(QuickOp op, Register b = 0, Register c = 0);
    WideInstruction& produce(QuickOp op, uint32_t slot, Register b = 0, Register c = 0);
    WideInstruction* lastResultIn(uint32_t slot);
    void absorbNullCheck(uint32_t object);
    uint32_t& labelOf(TargetId target);
    void appendJump(WideInstruction branch, uint32_t label);
    template <class Instruction>
    void* copyInstructions(void* place) const;  // answers their end

    // --- Operators (quick_operators.cpp)

    void convertToInteger(uint32_t slot, QuickOp conversion);
    void narrow(uint32_t tree);
    void binary(QuickOp op, uint32_t slot, Note left, Note right);
    void arithmetic(QuickOp anyOp, uint32_t slot, Note left, Note right, bool givesNumber);
    void negateBoolean(uint32_t slot);
    void accessMemory(Op op, uint32_t slot);
    static Note constantNote(uint32_t slot, Value value);

    // --- Objects (quick_objects.cpp)

    WideInstruction& produceFromTwo(QuickOp op, uint32_t slot, Need need);
    WideInstruction& storeElement(QuickOp op, uint32_t object, Need valueNeed);

    BytecodeMethod& method_;
    const FrameState* state_ = nullptr;
    const bool traced_;
    uint32_t patience_;
    bool readsReals_ = false, writesReals_ = false;  // in domain memory

    std::vector<Written> code_;
    std::vector<Note> notes_;
    std::vector<uint32_t> labels_;    // two for a target: its instruction and the one behind
    std::vector<uint32_t> handlers_;  // their instructions
    uint32_t lastResult_ = kNone;     // the last instruction, while its result may go elsewhere
    uint32_t nullCheck_ = kNone, nullCheckedSlot_ = kNone;  // one that only moves have followed
};

}  // namespace ork2
