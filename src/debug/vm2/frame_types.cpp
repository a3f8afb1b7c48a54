/*
 * Answers which types a method's registers hold at one instruction, by running the verifier over
 * the method with a sink that generates no code. The sink gets hold of the verifier's frame state
 * in prologue() and looks at it as each instruction begins. At the wanted offset it copies the
 * values, and from then on it says that it has given up. frameTypesAt() hands out that copy, or
 * nothing if the verifier never began an instruction there.
 */
#include "debug/vm2/frame_types.h"

#include <algorithm>

#include "vm2/exec/exception.h"
#include "vm2/exec/verifier/verifier.h"

namespace ork2 {
namespace {

// Goes along with the verifier as far as the instruction, and writes nothing.
class TypeReader final : public CodeSink {
  public:
    explicit TypeReader(uint32_t offset) : offset_(offset) {}

    std::optional<FrameTypes> found;

    void prologue(const FrameState& state) override { state_ = &state; }
    void beginInstruction(Op op) override {
        // A scope popped since the last line or label no longer counts, even if another is pushed
        // in its place: with 3 counted, a depth that goes to 2 and back to 3 leaves 2.
        scopesInFrame_ = std::min(scopesInFrame_, state_->scopeDepth);
        // This comes before the offset is compared, so a line instruction that is itself the one
        // looked for already counts the full depth.
        if (op == Op::kDebugLine) scopesInFrame_ = state_->scopeDepth;
        if (found || state_->pc != offset_) return;
        const auto first = state_->values.begin();
        // Only the first localCount values are registers; what the state holds after them is left
        // out.
        found = {{first, first + state_->localCount}, scopesInFrame_};
    }
    bool hasGivenUp() const override { return found.has_value(); }

    // Values may be late in coming to their places, but never later than the end of a block.
    void emitLabel(TargetId) override { scopesInFrame_ = state_->scopeDepth; }

    void epilogue(std::span<const TargetId>) override {}
    void emitConst(uint32_t, Value, Rep) override {}
    void emitCopy(uint32_t, uint32_t) override {}
    void emitSwap(uint32_t) override {}
    void emitGetOuterScope(uint32_t, uint32_t, Rep) override {}
    void emitFindDef(DefinitionSite*, uint32_t) override {}
    void emitCoerce(uint32_t, Traits*) override {}
    void emitNullCheck(uint32_t) override {}
    void emit(Op, uint32_t) override {}
    void emitIntrinsic(Intrinsic, uint32_t) override {}
    void emitGetSlot(uint32_t, const Traits*, uint32_t) override {}
    void emitSetSlot(uint32_t, uint32_t, const Traits*, uint32_t) override {}
    void emitCall(const EarlyCall&, uint32_t) override {}
    void emitGetProperty(PropertySite*, uint32_t) override {}
    void emitSetProperty(PropertySite*, uint32_t) override {}
    void emitGetElement(PropertySite*, uint32_t) override {}
    void emitSetElement(PropertySite*, uint32_t) override {}
    void emitLate(LateOp, Site*, uint32_t, uint32_t) override {}
    void emitGetTypedElement(uint32_t, Rep) override {}
    void emitSetTypedElement(uint32_t, Rep) override {}
    void emitHasNext2(uint32_t, uint32_t, uint32_t) override {}
    void emitBlockEnd() override {}
    void emitJump(TargetId) override {}
    void emitIf(uint32_t, bool, TargetId) override {}
    void emitSwitch(uint32_t, std::span<const TargetId>, TargetId) override {}
    void emitReturn(uint32_t) override {}
    void emitThrow(uint32_t) override {}
    void emitDebugFile(String*) override {}
    void emitDebugLine(uint32_t) override {}

  private:
    const uint32_t offset_;
    const FrameState* state_ = nullptr;
    uint32_t scopesInFrame_ = 0;
};

}  // namespace

std::optional<FrameTypes> frameTypesAt(BytecodeMethod& method, Toplevel& toplevel, uint32_t offset) {
    // The reader is declared first because the verifier is given it, and C++ destroys the two in
    // reverse order.
    Unwound<TypeReader> reader(offset);
    Unwound<Verifier> verifier(method, &toplevel, *reader);
    verifier->verify();
    return std::move(reader->found);
}

}  // namespace ork2
