/*
 * Builds a fast path in MIR around a general operation: open makes the labels and saves the
 * operands, give stores a way's result in the slot's variable and jumps to done_, and end adds the
 * general operation and goes on behind it all.
 */
#include "vm2/jit/lowering/guess.h"

#include <algorithm>

namespace ork2::jit {

// A bare body cannot call, and many operands cost more to keep than a guess gains.
std::optional<FrameCode::Guess> FrameCode::guessAt(uint32_t slot, uint32_t operands) {
    constexpr uint32_t kMostOperandsBelow = 16;
    if (isBare() || state_->stackDepth - operands > kMostOperandsBelow) return std::nullopt;
    return Guess(*this, slot);
}

// Anywhere: a call would save the operands as well, and a bare caller leaves to its own call.
FrameCode::Guess FrameCode::guessBodiesAt(uint32_t slot) {
    return {*this, slot};
}

void FrameCode::Guess::open(Need need) {
    next_ = other_ = code_.labelOfCall();
    done_ = code_.b_.newLabel();
    kept_ = code_.keepOperands(need == Need::kToTheEnd ? UINT32_MAX : slot_);
    start_ = code_.b_.size();
}

// The first way finds next_ equal to other_ and stays in the current block; each later one begins
// at the label where the way before it gives up.
void FrameCode::Guess::startWay(bool isLast) {
    if (next_ != other_) goOnAt(next_);
    next_ = isLast ? other_ : code_.b_.newLabel();
}

void FrameCode::Guess::give(Ref result) const {
    code_.b_.def(variable(), result);
    code_.b_.jump(done_);
}

void FrameCode::Guess::end(const std::function<Ref()>& operation) {
    if (!code_.isBare()) {
        code_.startBlock(other_, kept_, true);
        if (const Ref result = operation()) code_.b_.def(variable(), result);
        code_.b_.jump(done_);
    }
    // Operands from the result's slot on are used up, so the block at done_ must not bring them
    // back.
    std::erase_if(kept_, [&](const auto& operand) { return operand.first >= slot_; });
    goOnAt(done_);
}

void FrameCode::Guess::endWithValue(const std::function<Ref()>& operation) {
    end(operation);
    MirBuilder& b = code_.b_;
    bool isLikelyDouble = false;
    // One way that gives a likely double is enough.
    for (Ref ref = start_; ref < b.size(); ++ref) {
        const bool isResult = b[ref].op == MirOp::kDef && b[ref].variable() == variable();
        isLikelyDouble = isLikelyDouble || (isResult && b[b[ref].in[0]].likelyDouble);
    }
    code_.tendToDouble_[slot_] = isLikelyDouble;
    const MirInstruction use{
        .op = MirOp::kUse, .kind = Kind::kValue, .likelyDouble = isLikelyDouble, .number = variable()};
    code_.here_.held[slot_] = {b.append(use), true};
}

}  // namespace ork2::jit
