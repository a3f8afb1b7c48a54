// A `...rest` or `arguments` that code only counts, indexes, iterates over and hands on by `apply` never
// becomes an Array: its elements are read where the caller has put them. Nor does a literal that `apply`
// gets. What is handed on otherwise becomes one there, if nobody can tell that it was none before.
#include <algorithm>

#include "vm2/core/pool.h"
#include "vm2/exec/layout.h"
#include "vm2/jit/lowering/lowering.h"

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
bool CodegenMIR::leaveRestInPlace(uint32_t local, Ref argc, Ref args) {
    const auto& method = static_cast<const BytecodeMethod&>(method_);
    const bool isRest = method.is(MethodInfo::kNeedRest);
    if (!(isRest || hasPlainArguments(method)) || method.is(MethodInfo::kHasExceptions) ||
        loopToEnter_ != kFromStart) {  // the interpreter has made one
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

bool CodegenMIR::isRestInPlace(uint32_t slot) const {
    const Ref ref = here_.held[slot].ref, rest = here_.held[method_.paramCount + 1].ref;
    return restCount_ && rest && (ref == rest || (b_[ref].op == MirOp::kBox && b_[ref].in[0] == rest));
}

void CodegenMIR::readRestLength(uint32_t slot) {
    write(slot, b_.use(*restCount_, Kind::kWord));
}

void CodegenMIR::readRestElement(PropertySite* site, uint32_t slot) {
    const Inputs inputs = {read(method_.paramCount + 1), box(operand(slot + 1)),
                           b_.use(*restCount_, Kind::kWord)};
    write(slot, element(MirOp::kGetElement, Storage::kRest, Routine::kRestElement, inputs, site));
}

// --- Loops over it. Their register then holds kRestInLoop, and something else behind the last element.

// Behind the last element the general rule goes on, with the prototype of Arrays in place of one.
void CodegenMIR::takeNextOfRest(const Iteration& loop) {
    const LabelId atEnd = b_.newLabel(), showsMore = b_.newLabel(), other = b_.newLabel();
    const Ref object = read(loop.object), index = read(loop.index);
    jumpUnlessEqual(object, b_.constant(Kind::kLong, kRestInLoop), other);
    b_.jumpIf(b_.compare(MirOp::kLt, MirOp::kCompareUint, index, b_.use(*restCount_, Kind::kWord)), false,
              atEnd);
    goOnWith(loop, index);

    startBlock(atEnd, loop.kept);
    endUnlessPrototypesShow(loop, prototypeOf(Layout::kToplevelArrayClass), showsMore);
    startBlock(showsMore, loop.kept, true);
    write(loop.object, box({prototypeOf(Layout::kToplevelArrayClass), Rep::kObject}));
    write(loop.index, b_.word(0));
    b_.jump(other);
    startBlock(other, loop.kept);
}

// Of one that such a loop may be for. The index counts from 1.
Ref CodegenMIR::nextOfRest(Ref object, Ref place) {
    const Ref count = b_.append({.op = MirOp::kSelect,
                                 .kind = Kind::kWord,
                                 .in = {object, b_.constant(Kind::kLong, kRestInLoop), b_.word(0),
                                        b_.use(*restCount_, Kind::kWord)}});
    return element(MirOp::kGetElement, Storage::kRest, Routine::kNextOfRest,
                   {object, place, count, read(method_.paramCount + 1)});
}

// After all, for a slot of that rep.
void CodegenMIR::makeRest(uint32_t slot, Rep rep) {
    const Ref rest = read(method_.paramCount + 1);
    const Ref array = call(Routine::kMakeRest, {rest, b_.use(*restCount_, Kind::kWord)});
    write(slot, rep == Rep::kAtom ? box({array, Rep::kObject}) : array);
}

void CodegenMIR::copyRest(uint32_t from, uint32_t to) {
    if (to < state_->localCount) return write(to, constantOf(Value::fromBits(kRestInLoop), Rep::kAtom));
    state_->pc == restUses_.escape ? makeRest(to, (*state_)[from].rep()) : write(to, peek(from));
}

// The count of elements of a long Array literal that only this operand names: it is not made then, and they
// lie in the argument area.
std::optional<Ref> CodegenMIR::takeLongLiteral(uint32_t slot) {
    const Ref operand = here_.held[slot].ref,
              array = b_[operand].op == MirOp::kBox ? b_[operand].in[0] : operand;
    if (b_[array].routine != Routine::kNewLongArray || !isNamedOnlyBy(slot, array)) return std::nullopt;
    for (Ref ref = array + 1; ref < b_.size(); ++ref) {
        if (b_[ref].effect > Effect::kCheck) return std::nullopt;
    }
    const uint32_t count = b_[array].count();
    b_.forget(array);
    return b_.word(count);
}

// `function.apply(receiver, row)`
bool CodegenMIR::applyRow(CallSite* site, uint32_t function) {
    const bool isCandidate =
        site->argumentCount == 2 && (isApply(site->name) || site->access == Shortcut::Access::kFunctionApply);
    if (!isCandidate || isBare()) return false;
    const uint32_t row = function + 2;
    const Ref callee = box(operand(function)), receiver = box(operand(function + 1));
    if (isRestInPlace(row)) {
        const Inputs inputs = {callee, receiver, here_.held[method_.paramCount + 1].ref,
                               b_.use(*restCount_, Kind::kWord)};
        return write(function, call(Routine::kApplyRest, inputs, ::toWord(site))), true;
    }
    if (const auto elements = takeElements(row)) return applyElements(site, function, *elements), true;
    const std::optional<Ref> count = takeLongLiteral(row);
    if (!count) return false;
    const Inputs inputs = {callee, receiver, b_.area(FrameArea::kArguments, 0), *count};
    return write(function, call(Routine::kApplyLiteral, inputs, ::toWord(site))), true;
}

// `function.apply(receiver, row)` of a Function by its type. Any other method gets an Array.
bool CodegenMIR::applyEarly(const EarlyCall& early, uint32_t function) {
    if (early.kind == EarlyCall::kVirtual && early.method->library == LibraryMethod::kFunctionApply &&
        early.argc == 2) {
        auto* site = Site::make<CallSite>(method_);
        site->access = Shortcut::Access::kFunctionApply;
        site->offset = early.index;
        site->argumentCount = 2;
        if (applyRow(site, function)) return true;
    }
    const uint32_t last = function + early.argc;
    if (early.argc && isRestInPlace(last)) makeRest(last, (*state_)[last].rep());
    return false;
}

}  // namespace ork2::jit
