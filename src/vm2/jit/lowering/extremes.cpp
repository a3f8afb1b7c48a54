// Math.min and Math.max.
#include "vm2/jit/lowering/lowering.h"

namespace ork2::jit {

// Of two numbers. Whole ones stay such.
CodegenMIR::Typed CodegenMIR::choose(MirOp op, Typed a, Typed b) {
    const bool isUntyped = a.rep == Rep::kAtom || b.rep == Rep::kAtom;
    // If one operand is a Value and neither tends to be a double, the choice is left to
    // `kAnyChoose` and the answer remains a Value.
    if (isUntyped && !isLikelyDouble(a) && !isLikelyDouble(b)) {
        const Ref first = box(a);
        return {
            b_.append({.op = MirOp::kAnyChoose, .kind = Kind::kValue, .variant = op, .in = {first, box(b)}}),
            Rep::kAtom};
    }
    const Ref first = toNumber(a), second = toNumber(b);
    const auto isInteger = [&](Ref real) {
        const std::optional<Integers::Whole> whole = integers_.wholeOf(real);
        // A long has no negative zero, so an operand that may be one has to be compared as a
        // double, or its sign would be lost.
        return whole && whole->isExact && !whole->mayBeNegativeZero && whole->bound < Value::kIntegerLimit;
    };
    if (!isInteger(first) || !isInteger(second))
        return {b_.pure(op, Kind::kDouble, first, second), Rep::kNumber};
    const Ref integer = integers_.from(first, Kind::kLong);
    const Ref chosen = b_.pure(op, Kind::kLong, integer, integers_.from(second, Kind::kLong));
    // For 3 and 7, `kMin` picks 3 among longs and this turns it into 3.0, which keeps the rep
    // `kNumber`.
    return {b_.pure(MirOp::kIntToReal, Kind::kDouble, chosen), Rep::kNumber};
}

// Of several operands. Without a label they are known to be numbers; otherwise it jumps there for any other.
CodegenMIR::Typed CodegenMIR::chooseAmong(MirOp op, uint32_t first, uint32_t count,
                                          std::optional<LabelId> other) {
    std::optional<Typed> best;
    for (uint32_t slot = first; slot < first + count; ++slot) {
        Typed value = operand(slot);
        if (other && !isNumber(value)) {
            value = {box(value), Rep::kAtom};
            b_.jumpIf(isPlain(value.ref), true, *other);
            // Past the jump the value is proven a number, which the rest of this block may rely
            // on.
            here_.numbers.insert(value.ref);
        }
        // Folds from the left, with the newest operand first: three operands a, b, c become
        // choose(c, choose(b, a)). The count must be at least 1, or there is no `best` to return.
        best = best ? choose(op, value, *best) : value;
    }
    return *best;
}

// Any count. What is no number yet is left to the native.
bool CodegenMIR::chooseNumber(const EarlyCall& early, uint32_t receiver) {
    constexpr uint32_t kMostArguments = 8;
    const bool isLeast = early.method->library == LibraryMethod::kMathMin,
               isMost = early.method->library == LibraryMethod::kMathMax;
    if (early.kind != EarlyCall::kVirtual || (!isLeast && !isMost) || !early.argc ||
        early.argc > kMostArguments) {
        return false;
    }
    const MirOp op = isLeast ? MirOp::kMin : MirOp::kMax;
    bool areNumbers = true;
    for (uint32_t i = 1; i <= early.argc; ++i) areNumbers = areNumbers && isNumber(operand(receiver + i));
    if (areNumbers) {
        write(receiver, toNumber(chooseAmong(op, receiver + 1, early.argc, std::nullopt)));
        return true;
    }
    if (isBare() || !canBranchInCall(early.argc + 1)) return false;

    Kept kept = keepOperands();
    const LabelId other = b_.newLabel(), done = b_.newLabel();
    callIfWatched(other);
    const Typed best = chooseAmong(op, receiver + 1, early.argc, other);
    // Decided once for both paths: the two definitions of the receiver's variable must agree on
    // whether it holds a Value or a double.
    const bool isValue = best.rep == Rep::kAtom || integers_.isLongAsReal(best.ref);
    b_.def(variableOf(receiver), isValue ? box(best) : toNumber(best));
    b_.jump(done);
    // The native needs the original operands, so they are made again from `kept` in this block.
    startBlock(other, kept, true);
    callBound(early, receiver);
    const Typed answer = {here_.held[receiver].ref, Rep::kNumber};
    b_.def(variableOf(receiver), isValue ? box(answer) : answer.ref);
    b_.jump(done);
    // The call has used up the receiver and its arguments. Just the operands below them live on
    // behind `done`.
    std::erase_if(kept, [&](const auto& operand) { return operand.first >= receiver; });
    startBlock(done, kept);
    if (!isValue) return true;
    const Ref value = b_.use(variableOf(receiver), Kind::kValue);
    here_.numbers.insert(value);
    // The variable holds the boxed form while the slot now stands for a double, so it counts as
    // unsaved and will be stored again when the block ends.
    here_.held[receiver] = {toNumber({value, Rep::kAtom}), false};
    return true;
}

}  // namespace ork2::jit
