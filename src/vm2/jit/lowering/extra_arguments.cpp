// A `...rest` or `arguments` that code only counts, indexes, iterates over and hands on by `apply` never
// becomes an Array: its elements are read where the caller has put them. What is handed on otherwise becomes
// one there, if nobody can tell that it was none before.
#include "vm2/core/pool.h"
#include "vm2/exec/layout.h"
#include "vm2/jit/lowering/frame.h"

namespace ork2::jit {

namespace {

// All of them arrive as Values.
bool hasPlainArguments(const MethodInfo& method) {
    bool arePlain = method.is(MethodInfo::kNeedArguments);
    for (int32_t i = 1; i <= method.paramCount; ++i) arePlain = arePlain && method.paramRep(i) == Rep::kAtom;
    return arePlain;
}

}  // namespace

// False when there has to be an Array.
bool FrameCode::leaveRestInPlace(uint32_t local, Ref argc, Ref args) {
    const auto& method = static_cast<const BytecodeMethod&>(method_);
    const bool isRest = method.is(MethodInfo::kNeedRest);
    if (!(isRest || hasPlainArguments(method)) || method.is(MethodInfo::kHasExceptions)) {
        return false;
    }
    const std::optional<RestUses> uses = findRestUses(method);
    if (!uses) return false;
    restUses_ = *uses;
    const uint32_t before = isRest ? static_cast<uint32_t>(method.paramCount) : 0;
    const Ref extra = b_.pure(MirOp::kSub, Kind::kWord, argc, b_.word(before));
    const Ref isNegative = b_.pure(MirOp::kShiftRight, Kind::kWord, extra, b_.word(31));
    restCount_ = b_.mir().variableCount++;
    b_.def(*restCount_, b_.pure(MirOp::kAnd, Kind::kWord, extra,
                                b_.pure(MirOp::kXor, Kind::kWord, isNegative, b_.word(UINT32_MAX))));
    write(local, b_.pure(MirOp::kAdd, Kind::kWord, args, b_.word((before + 1) * sizeof(Value))));
    return true;
}

bool FrameCode::isRestInPlace(uint32_t slot) const {
    const Ref ref = here_.held[slot].ref, rest = here_.held[method_.paramCount + 1].ref;
    return restCount_ && rest && (ref == rest || (b_[ref].op == MirOp::kBox && b_[ref].in[0] == rest));
}

void FrameCode::readRestLength(uint32_t slot) {
    write(slot, b_.use(*restCount_, Kind::kWord));
}

// After all, for a slot of that rep.
void FrameCode::makeRest(uint32_t slot, Rep rep) {
    const Ref rest = read(method_.paramCount + 1);
    const Ref array = call(Routine::kMakeRest, {rest, b_.use(*restCount_, Kind::kWord)});
    write(slot, rep == Rep::kAtom ? box({array, Rep::kObject}) : array);
}

void FrameCode::copyRest(uint32_t from, uint32_t to) {
    if (to < state_->localCount) return write(to, constantOf(Value::fromBits(kRestInLoop), Rep::kAtom));
    state_->pc == restUses_.escape ? makeRest(to, (*state_)[from].rep()) : write(to, peek(from));
}

}  // namespace ork2::jit
