// The verifier's frame. Each slot stands for the record that computes it, in the form of its static type:
// int, uint and Boolean as a word, Number as a double, classes as a pointer without tag, * and Object as a
// Value. A local is put into its variable at every store, scopes and operands when a block ends.
#pragma once

#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "vm2/jit/lowering/rest_uses.h"
#include "vm2/jit/lowering/values.h"

namespace ork2::jit {

class FrameCode : public ValueCode {
  public:
    void printSlot(uint32_t slot) const override;
    void emitConst(uint32_t slot, Value value, Rep rep) override;
    void emitCopy(uint32_t from, uint32_t to) override;
    void emitSwap(uint32_t slot) override;
    void emitCoerce(uint32_t slot, Traits* type) override;
    void emitNullCheck(uint32_t slot) override;
    void emit(Op op, uint32_t slot) override;
    void emitIntrinsic(Intrinsic which, uint32_t slot) override;
    void emitBlockEnd() override;
    void emitLabel(TargetId target) override;
    void emitJump(TargetId target) override;
    void emitIf(uint32_t boolean, bool sense, TargetId target) override;
    void emitSwitch(uint32_t index, std::span<const TargetId> cases, TargetId otherwise) override;
    void emitThrow(uint32_t slot) override;

  protected:
    class Guess;  // guess.h

    // Operands that are made anew behind a label: the slot, and the records for it, the value last. Their
    // inputs count from 1 in the list.
    using Kept = std::vector<std::pair<uint32_t, std::vector<MirInstruction>>>;

    using ValueCode::ValueCode;

    // --- Slots

    uint32_t variableOf(uint32_t slot) const { return firstVariable_ + slot; }
    Form formOf(uint32_t slot) const { return slot < forms_.size() ? forms_[slot].form : Form::kValue; }
    Ref useOf(uint32_t slot, bool givesBack = false);
    void define(uint32_t slot, Ref value);
    Ref read(uint32_t slot);  // by somebody who may keep it
    Typed operand(uint32_t slot);
    Typed peekOperand(uint32_t slot) { return unwrap({peek(slot), (*state_)[slot].rep()}); }
    void write(uint32_t slot, Ref value);
    Ref storeValues(FrameArea area, uint32_t first, uint32_t count);

    // --- Blocks

    LabelId labelOf(TargetId target);
    enum class Locals : uint8_t { kStay, kChange };  // until the operands are read again
    Kept keepOperands(uint32_t passing = UINT32_MAX, Locals locals = Locals::kStay);
    void startBlock(LabelId label, const Kept& kept = {}, bool isSeldom = false);

    // --- Several ways to do one operation (guess.cpp)

    std::optional<Guess> guessAt(uint32_t slot, uint32_t operands);
    Guess guessBodiesAt(uint32_t slot);

    // --- What instructions make of their operands (operators.cpp)

    bool testType(LateOp op, Site* site, uint32_t first);

    // --- Texts that grow (own_texts.cpp)

    void findOwnTexts();

    // --- Arguments behind the parameters (extra_arguments.cpp)

    bool leaveRestInPlace(uint32_t local, Ref argc, Ref args);
    bool isRestInPlace(uint32_t slot) const;
    bool isLoopOverRest(uint32_t local) const {
        return restUses_.loops.contains(local) && (*state_)[local].rep() == Rep::kAtom;
    }
    void readRestLength(uint32_t slot);
    void makeRest(uint32_t slot, Rep rep);

    uint32_t firstVariable_ = 0;
    std::vector<bool> tendToDouble_;   // by slot: what a Value in it was last, other than a whole constant
    std::vector<VariableForm> forms_;  // of the locals; empty when all are plain
    uint32_t firstAnswer_ = 0;         // the variables beside those of Form::kObject
    LabelId newestLabel_ = 0;
    std::optional<uint32_t> restCount_;  // the variable, when the rest array's register holds only an address
    RestUses restUses_;

  private:
    Ref peek(uint32_t slot);
    MirInstruction questionOf(uint32_t slot, Ref value) const;
    void noteTendency(uint32_t slot, Ref value);
    void saveBelow(uint32_t end);
    std::optional<MirInstruction> localHolding(Ref value) const;
    bool describe(Ref value, std::vector<MirInstruction>& records) const;
    bool describeProduct(Ref value, std::vector<MirInstruction>& records);
    void attendBeforeLoopingTo(LabelId label);

    // --- What instructions make of their operands (operators.cpp)

    Ref compareEqual(uint32_t slot, bool strict);
    void accessMemory(Op op, uint32_t slot);
    const Traits* testedType(LateOp op, Site* site, uint32_t first);

    // --- Texts that grow (own_texts.cpp)

    Ref textIn(Ref value) const;
    void share(uint32_t slot, Ref value);
    void noteStored(uint32_t local, Ref value);
    Ref ownTextFor(uint32_t slot, Ref left);
    std::optional<MirInstruction> takeBackJoin(Ref text);
    Ref join(uint32_t slot);
    std::optional<Ref> joinAny(uint32_t slot);

    // --- Arguments behind the parameters (extra_arguments.cpp)

    void copyRest(uint32_t from, uint32_t to);

    std::vector<LabelId> labels_;            // by target
    std::map<uint32_t, uint32_t> ownTexts_;  // by local: the variable for the text that only it knows, or 0
};

}  // namespace ork2::jit
