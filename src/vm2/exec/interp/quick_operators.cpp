// The writer's choice of instructions for constants, conversions and operators.
#include <algorithm>
#include <cmath>

#include "vm2/core/core.h"
#include "vm2/exec/interp/quick_code_writer.h"
#include "vm2/exec/late/operators.h"

namespace ork2 {

namespace {

constexpr double kExactLimit = 0x1p53;  // whole numbers up to here are exact as doubles

// One operator in three forms: for operands of any kind, for two known doubles, and for 32-bit
// words. kNop in the last place means that the low bits of the result cannot be had from words, as
// with division.
struct Arithmetic {
    QuickOp any, onDoubles, onWords;
};

// The rows follow the order of QuickOp from kAdd on, where each operator is followed by its form
// with a constant. Position 5 is thus row 2, multiplication, with a constant.
constexpr Arithmetic kArithmetic[] = {
    {QuickOp::kAdd, QuickOp::kAddD, QuickOp::kAddI}, {QuickOp::kSub, QuickOp::kSubD, QuickOp::kSubI},
    {QuickOp::kMul, QuickOp::kMulD, QuickOp::kMulI}, {QuickOp::kDiv, QuickOp::kDivD, QuickOp::kNop},
    {QuickOp::kMod, QuickOp::kModD, QuickOp::kNop},
};

// Of an instruction from Add to ModK.
constexpr int positionInArithmetic(QuickOp op) {
    return static_cast<int>(op) - static_cast<int>(QuickOp::kAdd);
}

}  // namespace

QuickCodeWriter::Note QuickCodeWriter::constantNote(uint32_t slot, Value value) {
    // A source of kNone is what marks a constant. The bound is its own magnitude, 7 for -7, which
    // is tighter than that of its type.
    Note note{.slot = slot, .source = kNone, .constant = value};
    if (value.isNumber()) {
        note.form = value.isInteger() ? Form::kInteger : Form::kDouble;
        note.bound = std::fabs(value.asNumber());
    }
    return note;
}

void QuickCodeWriter::emitConst(uint32_t slot, Value value, Rep rep) {
    Note note = constantNote(slot, rep == Rep::kNumber ? late::settled(value) : value);
    // A Number that settles to an integer stays one while it can, so that arithmetic with it may
    // still count as whole.
    if (rep == Rep::kNumber && note.form == Form::kInteger) note.pending = QuickOp::kToNumber;
    setNote(note);
}

// --- Conversions

void QuickCodeWriter::emitCoerce(uint32_t slot, Traits* type) {
    const Rep from = (*state_)[slot].rep(), to = repOf(type);
    if (to == Rep::kInt || to == Rep::kUint)
        return convertToInteger(slot, to == Rep::kInt ? QuickOp::kToInt : QuickOp::kToUint);

    // The copy comes back without a waiting kToNumber. For an untyped target or Object it stays
    // off, as either form will do there; for Number it is put back unless the value is a double
    // already.
    Note note = prepare(slot, Need::kAnyNumber);
    if (to == Rep::kNumber && note.form != Form::kAny) {
        if (note.form != Form::kDouble) note.pending = QuickOp::kToNumber;
        setNote(note);
    } else if (!type || (type == type->core->traits.object && from != Rep::kAtom)) {
        setNote(note);
    } else {
        const QuickOp op = to == Rep::kNumber    ? QuickOp::kToNumber
                           : to == Rep::kBoolean ? QuickOp::kTest
                                                 : QuickOp::kCoerce;
        // The type is stored for each of these conversions, though it is kCoerce that stands for
        // the types without an instruction of their own.
        produce(op, slot, registerOf(slot, Need::kAnyNumber)).type = type;
    }
}

void QuickCodeWriter::convertToInteger(uint32_t slot, QuickOp conversion) {
    Note note = noteOf(slot);
    if (note.isConstant() && note.form != Form::kAny) {
        // Converted here and now: 4294967295 gives -1 as int and itself as uint, and 3.7 gives 3.
        // Constants that are not numbers go on to a run-time conversion.
        const int32_t low = doubleToInt32(note.constant.asNumber());
        return setNote(constantNote(
            slot, Value::integer(conversion == QuickOp::kToInt ? int64_t{low} : static_cast<uint32_t>(low))));
    }
    // Up to 2^53 the double result is exact, so word arithmetic yields the same low 32 bits. The
    // sum of two ints is bounded by 2^32 and narrows; their product may reach 2^62 and does so
    // only if the verifier marks it as a product.
    const bool narrows = note.tree != kNone && (note.bound <= kExactLimit || (*state_)[slot].isProduct);
    if (!narrows && note.form != Form::kInteger)
        return void(produce(conversion, slot, registerOf(slot, Need::kAnyNumber)));

    if (narrows) narrow(note.tree);
    // Narrowed instructions already leave an int, so only kToUint has something left to do.
    const bool isDone = narrows && conversion == QuickOp::kToInt;
    setNote({.slot = slot,
             .source = note.source,
             .form = Form::kInteger,
             .pending = isDone ? QuickOp::kMove : conversion,
             .bound = 0x1p32});
}

void QuickCodeWriter::narrow(uint32_t tree) {
    // The low 32 bits of a sum, difference or product depend only on those of its operands, so the
    // whole tree can change, registers and constants staying as they are. Nothing else may have
    // read any of its results. Division and remainder never get here, as arithmetic() makes no
    // trees of them.
    for (std::vector<uint32_t> open{tree}; !open.empty();) {
        Written& node = code_[open.back()];
        open.pop_back();
        const int position = positionInArithmetic(node.instruction.op);
        const QuickOp onWords = kArithmetic[position / 2].onWords;
        node.instruction.op = position % 2 ? withConstant(onWords) : onWords;
        if (node.left != kNone) open.push_back(node.left);
        if (node.right != kNone) open.push_back(node.right);
    }
}

// --- Operators

void QuickCodeWriter::binary(QuickOp op, uint32_t slot, Note left, Note right) {
    // kAdd is missing because it also joins texts, where order matters. The range from kMulI to
    // kXor relies on the order of QuickOp and must hold only operators that commute.
    const bool commutes = op == QuickOp::kMul || op == QuickOp::kMulD || op == QuickOp::kAddD ||
                          op == QuickOp::kAddI || (op >= QuickOp::kMulI && op <= QuickOp::kXor);
    // A constant is wanted on the right, where it can go into the instruction itself.
    if (left.isConstant() && left.form != Form::kAny && commutes) std::swap(left, right);
    // With one operand, or on a local, slot + 1 is not part of the operation. kNone then matches
    // no note.
    dropNote(slot + 1 < state_->stackEnd() && slot >= state_->stackBase ? slot + 1 : kNone);
    if (left.isConstant()) {
        // Not into the slot: that may be what the other operand names.
        left.source = static_cast<uint32_t>(state_->values.size() - 1);
        produce(QuickOp::kConst, left.source).k = left.constant;
    }
    const auto b = left.source;
    if (right.isConstant()) {
        produce(withConstant(op), slot, b).k = right.constant;
    } else {
        produce(op, slot, b, right.source);
    }
}

void QuickCodeWriter::arithmetic(QuickOp anyOp, uint32_t slot, Note left, Note right, bool givesNumber) {
    const Arithmetic& choice = kArithmetic[positionInArithmetic(anyOp) / 2];
    const bool hasDouble =
        left.form == Form::kDouble || right.form == Form::kDouble || anyOp == QuickOp::kDiv;
    for (Note* operand : {&left, &right}) {
        // Beside a double, 2 becomes 2.0, so that x * 2 with a double x can use the instruction
        // for two doubles.
        if (hasDouble && operand->isConstant() && operand->form == Form::kInteger) {
            *operand = constantNote(operand->slot, Value::number(operand->constant.asNumber()));
        }
    }
    binary(left.form == Form::kDouble && right.form == Form::kDouble ? choice.onDoubles : anyOp, slot, left,
           right);
    // An untyped sum may be a text, so nothing is noted about it. With a double among the operands
    // the verifier's type says enough.
    if (!givesNumber || hasDouble) return;

    Note result{.slot = slot, .source = slot, .form = Form::kNumber, .pending = QuickOp::kToNumber};
    const bool operandsAreExact = left.bound <= kExactLimit && right.bound <= kExactLimit;
    // For ints a, b and c, a + b is bounded by 2^32 and (a + b) * c by 2^63. The product is still
    // a tree, but past 2^53 it can be no operand of a larger one.
    if (left.isWhole() && right.isWhole() && operandsAreExact && choice.onWords != QuickOp::kNop) {
        // The instruction is the one binary() has just written. These links are what narrow()
        // follows.
        code_.back().left = left.tree;
        code_.back().right = right.tree;
        result.tree = lastResult_;
        result.bound = anyOp == QuickOp::kMul ? left.bound * right.bound : left.bound + right.bound;
    }
    // A local cannot have a note, so there the conversion is written at once and the tree is given
    // up.
    setNote(result);
}

void QuickCodeWriter::negateBoolean(uint32_t slot) {
    WideInstruction* last = lastResultIn(slot);
    if (last && last->op >= QuickOp::kEq && last->op <= QuickOp::kTest) {
        // Turning the sense is right for NaN too: a < b is then false and its negation true,
        // whereas a >= b would be false. The range relies on the order of QuickOp.
        last->sense = !last->sense;
    } else {
        produce(QuickOp::kTest, slot, registerOf(slot)).sense = false;
    }
}

void QuickCodeWriter::emit(Op op, uint32_t slot) {
    // Such a constant belongs to no slot, hence kNone.
    const auto constant = [](int32_t n) { return constantNote(kNone, Value::integer(n)); };
    const auto onAny = [&](QuickOp quick) {
        // Prepared in its own statement, so that the lower operand certainly comes first.
        const Note left = prepare(slot, Need::kAnyNumber);
        arithmetic(quick, slot, left, prepare(slot + 1, Need::kAnyNumber), op != Op::kAdd);
    };
    const auto onAnyAnd = [&](QuickOp quick, int32_t k) {
        arithmetic(quick, slot, prepare(slot, Need::kAnyNumber), constant(k), true);
    };
    const auto onPair = [&](QuickOp quick, Need need) {
        const Note left = prepare(slot, need);
        binary(quick, slot, left, prepare(slot + 1, need));
    };
    const auto onWords = [&](QuickOp quick) { onPair(quick, Need::kLowHalf); };
    const auto onWordAnd = [&](QuickOp quick, int32_t k) {
        binary(quick, slot, prepare(slot, Need::kLowHalf), constant(k));
    };
    const auto signExtend = [&](int32_t bits) {
        // For 8 bits both shifts are by 24: 0xFF becomes 0xFF000000 and then -1, while 0x7F comes
        // back as 127.
        onWordAnd(QuickOp::kShl, 32 - bits);
        onWordAnd(QuickOp::kSar, 32 - bits);
    };
    const auto compare = [&](QuickOp quick) {
        carryOutBelow(state_->stackBase);  // now, so that a branch can take the comparison's place
        onPair(quick, Need::kAnyNumber);
    };

    switch (op) {
        case Op::kAdd:
        case Op::kAddD:
            return onAny(QuickOp::kAdd);
        case Op::kSubtract:
            return onAny(QuickOp::kSub);
        case Op::kMultiply:
            return onAny(QuickOp::kMul);
        case Op::kDivide:
            return onAny(QuickOp::kDiv);
        case Op::kModulo:
            return onAny(QuickOp::kMod);
        case Op::kNegate:
            // Zero times -1 is -0 in double arithmetic, which 0 - x would not give.
            return onAnyAnd(QuickOp::kMul, -1);
        case Op::kIncrement:
            return onAnyAnd(QuickOp::kSub, -1);  // adding would join texts
        case Op::kDecrement:
            return onAnyAnd(QuickOp::kSub, 1);

        case Op::kAddI:
            return onWords(QuickOp::kAddI);
        case Op::kSubtractI:
            return onWords(QuickOp::kSubI);
        case Op::kMultiplyI:
            return onWords(QuickOp::kMulI);
        case Op::kBitAnd:
            return onWords(QuickOp::kAnd);
        case Op::kBitOr:
            return onWords(QuickOp::kOr);
        case Op::kBitXor:
            return onWords(QuickOp::kXor);
        case Op::kLShift:
            return onWords(QuickOp::kShl);
        case Op::kRShift:
            return onWords(QuickOp::kSar);
        case Op::kURShift:
            return onWords(QuickOp::kShr);
        case Op::kNegateI:
            return onWordAnd(QuickOp::kMulI, -1);
        case Op::kIncrementI:
            return onWordAnd(QuickOp::kAddI, 1);
        case Op::kDecrementI:
            return onWordAnd(QuickOp::kAddI, -1);
        case Op::kBitNot:
            return onWordAnd(QuickOp::kXor, -1);
        case Op::kSxi1:
            return signExtend(1);
        case Op::kSxi8:
            return signExtend(8);
        case Op::kSxi16:
            return signExtend(16);

        case Op::kEquals:
            return compare(QuickOp::kEq);
        case Op::kStrictEquals:
            return compare(QuickOp::kStrictEq);
        case Op::kLessThan:
            return compare(QuickOp::kLt);
        case Op::kLessEquals:
            return compare(QuickOp::kLe);
        case Op::kGreaterThan:
            return compare(QuickOp::kGt);
        case Op::kGreaterEquals:
            return compare(QuickOp::kGe);
        case Op::kNot:
            return negateBoolean(slot);

        case Op::kConvertS:
            return void(produce(QuickOp::kToString, slot, registerOf(slot, Need::kAnyNumber)));
        case Op::kConcat:
            return void(produceFromTwo(QuickOp::kConcat, slot, Need::kAnyNumber));
        default:
            // Whatever has no case above is taken for a memory access, so a new operator needs a
            // case before this.
            return accessMemory(op, slot);
    }
}

// Values have room for one NaN only, and whoever copies memory by these may come by any: compiled code keeps
// their bits, so it takes over at the first call.
void QuickCodeWriter::accessMemory(Op op, uint32_t slot) {
    readsReals_ |= op == Op::kLf32 || op == Op::kLf64;
    writesReals_ |= op == Op::kSf32 || op == Op::kSf64;
    // The two flags last for the whole method, so the order of loads and stores does not matter. A
    // patience of 0 stays 0, and install() stores the outcome.
    if (readsReals_ && writesReals_) patience_ = std::min(patience_, 1u);
    // Relies on the order of Op: the loads come before the stores, and kLf64 is the last of them.
    if (op <= Op::kLf64) {
        produce(QuickOp::kLoadMemory, slot, registerOf(slot, Need::kLowHalf)).x = static_cast<uint32_t>(op);
        return;
    }
    // The value lies below the address, so it is fetched first. At this need a waiting kToNumber
    // is still carried out, so a real is stored from its converted form.
    const Register value = registerOf(slot, Need::kLowHalf);
    append(QuickOp::kStoreMemory, registerOf(slot + 1, Need::kLowHalf), value).x = static_cast<uint32_t>(op);
}

}  // namespace ork2
