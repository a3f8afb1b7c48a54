/*
 * Replaces arithmetic on doubles by integer instructions where both give the same. describeTree
 * follows the records behind a double and finds a bound for it, whether it is exact, whether it
 * may be -0 and which parts may make it a NaN. Given that, from builds the same computation on
 * integers and unlessNaN puts in a value for the NaN. toInt and compare join these steps and fall
 * back to real instructions where the description does not suffice. from itself checks nothing, so
 * its caller has to know that the double is whole.
 */
#include "vm2/jit/lowering/integers.h"

#include <algorithm>
#include <cmath>

#include "vm2/exec/late/operators.h"
#include "vm2/jit/mir/numbers.h"
#include "vm2/jit/routines.h"

namespace ork2::jit {

namespace {

constexpr double kExactLimit = 0x1p53;
constexpr int kMaxNodes = 32;  // a value may be used twice, so a short text can describe a huge tree

// False when they are too many.
bool addDoubts(Integers::Whole& whole, const Integers::Whole& part) {
    // The same record counts once however often it is used; a third different one finds no room,
    // and the whole description is given up.
    for (Ref doubtful : part.doubtful) {
        if (!doubtful || std::ranges::count(whole.doubtful, doubtful)) continue;
        const auto free = std::ranges::find(whole.doubtful, Ref{0});
        if (free == whole.doubtful.end()) return false;
        *free = doubtful;
    }
    return true;
}

}  // namespace

bool Integers::isLongAsReal(Ref ref) const {
    return b_[ref].op == MirOp::kIntToReal && b_[b_[ref].in[0]].kind == Kind::kLong;
}

double Integers::boundOfLong(Ref ref, int depth) const {
    const MirInstruction& record = b_[ref];
    const double limit{Value::kIntegerLimit};
    // At depth 0 kBlock stands in for the operation, so that the default answers with the general
    // limit.
    switch (depth > 0 ? record.op : MirOp::kBlock) {
        case MirOp::kUse:
            return kCounterLimit;
        case MirOp::kImm:
            return std::fabs(static_cast<double>(record.integer()));
        case MirOp::kIntToLong:
        case MirOp::kUintToLong:
            return 0x1p32;
        case MirOp::kMin:
        case MirOp::kMax:
            // The larger bound also for kMin: the smaller of -100 and 5 has the magnitude 100.
            return std::max(boundOfLong(record.in[0], depth - 1), boundOfLong(record.in[1], depth - 1));
        case MirOp::kAdd:
        case MirOp::kSub:
            // An unsigned word plus the constant 5 gives 2^32 + 5, far below the general limit.
            return std::min(limit,
                            boundOfLong(record.in[0], depth - 1) + boundOfLong(record.in[1], depth - 1));
        default:
            return limit;
    }
}

std::optional<Integers::Whole> Integers::wholeOrNaN(Ref real) const {
    int budget = kMaxNodes;
    return describeTree(real, budget);
}

std::optional<Integers::Whole> Integers::wholeOf(Ref real) const {
    const std::optional<Whole> whole = wholeOrNaN(real);
    return whole && whole->isNumber() ? whole : std::nullopt;
}

std::optional<Integers::Whole> Integers::describeTree(Ref real, int& budget) const {
    const MirInstruction& record = b_[real];
    // A shared operand costs its share at each use, which keeps the walk short also where the tree
    // doubles at each step.
    if (--budget < 0) return std::nullopt;
    switch (record.op) {
        case MirOp::kIntToReal:
            return Whole{b_[record.in[0]].kind == Kind::kWord ? 0x1p31 : boundOfLong(record.in[0])};
        case MirOp::kUintToReal:
            return Whole{0x1p32};
        case MirOp::kCodeToReal:
            return Whole{.bound = UINT16_MAX, .doubtful = {real}};
        case MirOp::kImm: {
            const auto value = record.real();
            // A NaN passes the first test but differs from its own trunc, so it is refused as
            // well.
            if (std::fabs(value) > kExactLimit || value != std::trunc(value)) return std::nullopt;
            return Whole{.bound = std::fabs(value), .mayBeNegativeZero = value == 0 && std::signbit(value)};
        }
        case MirOp::kAdd:
        case MirOp::kSub:
        case MirOp::kMul:
        case MirOp::kRem:
        case MirOp::kNeg:
            break;
        default:
            return std::nullopt;
    }

    const std::optional<Whole> left = describeTree(record.in[0], budget);
    // A negation is treated as a sum with 0, so the bound and the doubts of its operand carry
    // over.
    const std::optional<Whole> right = record.op == MirOp::kNeg ? Whole{0}
                                       : left                   ? describeTree(record.in[1], budget)
                                                                : std::nullopt;
    if (!left || !right) return std::nullopt;
    // Filled in as for a sum, with -0 taken as possible. That stays so for negations and
    // remainders: -4 % 2 is -0.
    Whole whole{left->bound + right->bound, left->products + right->products, left->isExact && right->isExact,
                true};
    if (!addDoubts(whole, *left) || !addDoubts(whole, *right)) return std::nullopt;
    if (record.op == MirOp::kMul) {
        if (!whole.isExact) return std::nullopt;
        whole.bound = left->bound * right->bound;
        ++whole.products;
        // This compares the bits of the double as an integer, which are above 0 just for positive
        // constants. A factor of 0 does not count, as -3 * 0 is -0.
        const bool byPositive = b_.constantOf(record.in[1]) > 0;
        whole.mayBeNegativeZero = left->mayBeNegativeZero || !byPositive;
    } else if (record.op == MirOp::kRem) {
        const bool isByConstant = b_.constantOf(record.in[1]).has_value();
        if (!whole.isExact || right->bound == 0) return std::nullopt;
        // A divisor that is not constant may be 0, so the remainder itself becomes a doubt. A
        // constant 0 has the bound 0 and was refused above.
        if (!isByConstant && !addDoubts(whole, {.bound = 0, .doubtful = {real}})) return std::nullopt;
        whole.bound = std::min(left->bound, right->bound);
    } else if (record.op != MirOp::kNeg) {
        // A sum is -0 only if both sides are, and a difference only for -0 - 0. So x - 5 cannot be
        // -0, whatever x is.
        const std::optional<int64_t> known = b_.constantOf(record.in[1]);
        const bool takesSomething = known && std::bit_cast<double>(*known) != 0;
        whole.mayBeNegativeZero = left->mayBeNegativeZero && !takesSomething &&
                                  (record.op == MirOp::kSub || right->mayBeNegativeZero);
    }
    // From 2^53 on a result may have been rounded. The value is still whole, but what is built on
    // it by a product or a remainder is refused.
    whole.isExact &= whole.bound < kExactLimit;
    return whole;
}

bool Integers::isExactWhole(Ref real) const {
    const std::optional<Whole> whole = wholeOf(real);
    return whole && whole->isExact;
}

Ref Integers::from(Ref real, Kind kind) {
    const MirInstruction record = b_[real];
    const auto narrowed = [&](Ref wide) {
        return kind == Kind::kWord ? b_.pure(MirOp::kLowWord, kind, wide) : wide;
    };
    switch (record.op) {
        case MirOp::kImm:
            return narrowed(
                b_.constant(Kind::kLong, static_cast<uint64_t>(static_cast<int64_t>(record.real()))));
        case MirOp::kCodeToReal:
        case MirOp::kIntToReal:
        case MirOp::kUintToReal:
            if (b_[record.in[0]].kind == Kind::kLong) return narrowed(record.in[0]);
            if (kind == Kind::kWord) return record.in[0];
            return b_.pure(record.op == MirOp::kUintToReal ? MirOp::kUintToLong : MirOp::kIntToLong, kind,
                           record.in[0]);
        case MirOp::kNeg:
            return b_.pure(MirOp::kNeg, kind, from(record.in[0], kind));
        default:
            // The low 32 bits of sums and products depend only on those of the operands, so words
            // suffice. For division they do not: 4294967302 % 10 is 2, but its low word is 6, and
            // 6 % 10 is 6. So that is done in Longs and cut afterwards.
            const Kind inside = record.op == MirOp::kDiv || record.op == MirOp::kRem ? Kind::kLong : kind;
            const Ref left = from(record.in[0], inside);
            const Ref result = b_.pure(record.op, inside, left, from(record.in[1], inside));
            return inside == kind ? result : narrowed(result);
    }
}

Ref Integers::unlessNaN(const Whole& whole, Ref integer, int64_t otherwise) {
    const Kind kind = b_[integer].kind;
    for (Ref doubtful : whole.doubtful) {
        if (!doubtful) break;
        const MirInstruction record = b_[doubtful];
        const bool isLetter = record.op == MirOp::kCodeToReal;
        // A letter behind the text's end has the code UINT32_MAX, and a remainder is a NaN for the
        // divisor 0. If the tested value equals the refused one, kSelect takes `otherwise`.
        const Ref tested = isLetter ? record.in[0] : from(record.in[1], Kind::kLong);
        const Ref refused = isLetter ? b_.word(UINT32_MAX) : b_.constant(Kind::kLong, 0);
        integer = b_.append(
            {.op = MirOp::kSelect,
             .kind = kind,
             .in = {tested, refused, integer, b_.constant(kind, static_cast<uint64_t>(otherwise))}});
    }
    return integer;
}

// Dividing by 0 gives an infinity or a NaN, and so the int 0.
Ref Integers::toInt(Ref real, bool isProduct) {
    const MirInstruction record = b_[real];
    if (record.op == MirOp::kImm) return b_.word(static_cast<uint32_t>(doubleToInt32(record.real())));
    // describeTree refuses a quotient, since it need not be whole. As an int it is cut anyway: 7 /
    // 2 is 3.5 and becomes 3, just what the integer division gives.
    const bool dividesWholes = (record.op == MirOp::kDiv || record.op == MirOp::kRem) &&
                               isExactWhole(record.in[0]) && isExactWhole(record.in[1]);
    const std::optional<Whole> whole = wholeOrNaN(real);
    if ((isProduct && whole) || dividesWholes) return from(real, Kind::kWord);
    if (!whole || !whole->isExact)
        return b_.append(
            {.op = MirOp::kRealToInt, .kind = Kind::kWord, .routine = Routine::kRealToInt, .in = {real}});
    return unlessNaN(*whole, from(real, Kind::kWord), 0);
}

// A NaN makes every outcome false: as an integer it lies on the wrong side of all others, or is 0 for "not
// 0".
Ref Integers::compare(MirOp outcome, Ref left, Ref right) {
    const std::optional<Whole> a = wholeOrNaN(left), b = wholeOrNaN(right);
    if (!a || !a->isExact || !b || !b->isExact || (!a->isNumber() && !b->isNumber()))
        return b_.compare(outcome, MirOp::kCompareReal, left, right);
    const auto isWord = [&](Ref real, MirOp conversion, double least, double most) {
        const MirInstruction& record = b_[real];
        if (record.op != MirOp::kImm) return record.op == conversion && b_[record.in[0]].kind == Kind::kWord;
        return record.real() >= least && record.real() <= most;
    };
    // A constant may pass as both: 10 is compared as a word with ints and with uints. An int
    // against 3000000000 has no common word type, so both sides become Longs.
    const auto isInt = [&](Ref real) { return isWord(real, MirOp::kIntToReal, INT32_MIN, INT32_MAX); };
    const auto isUint = [&](Ref real) { return isWord(real, MirOp::kUintToReal, 0, UINT32_MAX); };
    const bool areUints = isUint(left) && isUint(right);
    const Kind kind = areUints || (isInt(left) && isInt(right)) ? Kind::kWord : Kind::kLong;
    // For a < b a NaN on the left becomes INT64_MAX, which is below no exact whole, and one on the
    // right INT64_MIN. Letters and remainders pass neither test for words, so these values always
    // have a Long to lie in.
    const Ref first = unlessNaN(*a, from(left, kind), outcome == MirOp::kNe ? 0 : INT64_MAX);
    const Ref second = unlessNaN(*b, from(right, kind), INT64_MIN);
    return b_.compare(outcome, areUints ? MirOp::kCompareUint : MirOp::kCompareInt, first, second);
}

}  // namespace ork2::jit
