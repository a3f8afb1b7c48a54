// The code that reads and writes the elements of Vectors, Arrays and strings in place.
#include <bit>
#include <cmath>

#include "vm2/core/value.h"
#include "vm2/exec/layout.h"
#include "vm2/jit/x64/generator.h"

namespace ork2::jit {

using namespace x64;

// Of a double: sums and products of whole numbers, which rounding leaves whole.
bool Generator::isWhole(Ref real, int depth) const {
    const MirInstruction& record = mir_[real];
    // The answer false costs no more than a check at run time, so an operation not listed here
    // needs no care. Depth bounds the walk through nested sums: at 0 an addition counts as not
    // whole. An infinite constant passes, and a sum of such may be NaN, but truncation turns both
    // into the most negative integer, which the range check refuses.
    switch (record.op) {
        case MirOp::kIntToReal:
        case MirOp::kUintToReal:
            return true;
        case MirOp::kImm:
            return std::trunc(record.real()) == record.real();
        case MirOp::kAdd:
        case MirOp::kSub:
        case MirOp::kMul:
            return depth && isWhole(record.in[0], depth - 1) && isWhole(record.in[1], depth - 1);
        default:
            return false;
    }
}

// The key as a 64-bit integer, which may be negative. It is left in its register, or in rcx.
Reg Generator::indexOf(AnyReg key, Kind kind, Label noIndex, bool isWhole) {
    const auto fromDouble = [&](Xmm from) {
        as_.truncate(Width::k64, kRcx, from);  // a NaN gives a negative number, and so does what is too large
        // Converting back and comparing finds fractions: 2.5 becomes 2, then 2.0, which differs. A
        // NaN compares as unordered, which sets the zero flag too, so it does not jump here but
        // goes on with a negative number. Whoever calls this must therefore compare all 64 bits
        // without sign before using the index.
        if (isWhole) return;
        as_.intToDouble(Width::k64, kXmm15, kRcx);
        as_.sse(kUcomisd, kXmm15, from);
        as_.jump(Cond::kNotEqual, noIndex);
    };
    // A Long stays in its own register, so the caller must not change the index it gets back.
    if (kind == Kind::kLong) return asGeneral(key);
    if (kind == Kind::kDouble) return fromDouble(asXmm(key)), kRcx;

    const Label noInteger = as_.newLabel(), done = as_.newLabel();
    as_.mov(Width::k64, kRcx, asGeneral(key));
    // Integers from 0 up are the Values from kZero up, so the difference is the index itself:
    // kZero + 5 gives 5. A borrow means that the Value lies below, as a double, an atom or a
    // negative integer.
    as_.alu(Alu::kSub, Width::k64, kRcx, as_.constant(Value::kZero));
    as_.jump(Cond::kBelow, noInteger);
    as_.bind(done);

    const ColdSection cold(as_);
    as_.bind(noInteger);
    as_.movBits(kXmm14, asGeneral(key));  // atoms and negative integers are NaNs
    // A double such as 3.0 is still a good index and goes back to the main path with 3 in rcx. An
    // atom or a negative integer goes back too, with the negative number that truncating a NaN
    // gives.
    fromDouble(kXmm14);
    as_.jump(done);
    return kRcx;
}

// The count is loaded as 32 bits, which clears the upper half of rax, and compared without sign as
// 64 bits. So a negative index looks huge and one test covers both ends. At `outside` rax still
// holds the count and the flags still hold the comparison; setArrayElement needs them. The index
// must not be in rax.
void Generator::checkIndex(Reg index, Reg object, int32_t elements, Label outside) {
    as_.mov(Width::k32, kRax, at(object, elements + Layout::kElementsCount));
    as_.alu(Alu::kCmp, Width::k64, index, kRax);
    as_.jump(Cond::kAboveEqual, outside);
}

// --- Of Vectors

Operand Generator::elementAt(const MirInstruction& record, Reg object, AnyReg key, Label outside) {
    const Kind kind = mir_[record.in[1]].kind;
    const Reg index = indexOf(key, kind, outside, kind == Kind::kDouble && isWhole(record.in[1]));
    checkIndex(index, object, Layout::kVectorElements, outside);
    // From here on rax is the address of the data instead of the count. The operand returned names
    // rax and the index register, often rcx, so it holds good only until one of them is written.
    as_.mov(Width::k64, kRax, at(object, Layout::kVectorElements + Layout::kElementsData));
    const Storage elements = record.storage();
    // The scale is a shift: index 5 lies 40 bytes in among doubles, 5 among bytes and 20 among the
    // 32-bit rest.
    return at(kRax, index, elements == Storage::kDoubles ? 3 : elements == Storage::kBytes ? 0 : 2);
}

void Generator::getElement(const MirInstruction& record) {
    switch (record.storage()) {
        case Storage::kInts:
        case Storage::kUints:
        case Storage::kDoubles:
        case Storage::kAtoms:
        case Storage::kBytes:
            return getVectorElement(record);
        case Storage::kArray:
        case Storage::kLikelyArray:
            return getArrayElement(record);
        case Storage::kRest:
            return getRestElement(record);
        case Storage::kTable:
            return getTableElement(record);
        case Storage::kNamed:
            return getElementByText(record);
    }
}

void Generator::getVectorElement(const MirInstruction& record) {
    const Storage elements = record.storage();
    const Reg object = general(record.holder());
    const AnyReg key = registers_.inRegister(record.in[1]), result = registers_.forResult();
    const SlowPath slow = slowPath(record);
    // A guessed holder is 0 where the guess was wrong, so this must come before the first read
    // through it.
    if (record.guessesHolder()) {
        as_.test(Width::k32, object, object);
        as_.jump(Cond::kEqual, slow.start);
    }
    const Operand element = elementAt(record, object, key, slow.start);

    const bool isBoxed = record.kind == Kind::kValue;
    if (elements == Storage::kBytes) {
        as_.extend(kMovzx8, Width::k32, asGeneral(result), element);
    } else {
        // When a Value is wanted, the 32-bit elements are loaded as plain words first and boxed
        // below; doubles are loaded whole.
        registers_.move(result, element,
                        isBoxed && elements != Storage::kDoubles ? Kind::kWord : record.kind);
    }
    if (elements == Storage::kAtoms) {  // one that was never stored is 0
        as_.test(Width::k32, asGeneral(result), asGeneral(result));
        as_.jump(Cond::kEqual, slow.start);
    }
    // This must follow the test for 0 above, since boxing changes the register in place.
    if (isBoxed) elementToValue(asGeneral(result), elements, record.likelyDouble);
    as_.bind(slow.done);
}

void Generator::elementToValue(Reg element, Storage elements, bool likelyDouble) {
    if (elements == Storage::kAtoms) return atomToValueInPlace(element, likelyDouble);
    // The 32-bit load cleared the upper half, so -1 is there as 4294967295. Extending the sign
    // makes it -1 again before it is boxed. Unsigned words and bytes are right with the upper half
    // clear.
    if (elements == Storage::kInts) as_.extend(kMovsx32, Width::k64, element, element);
    boxInPlace(element, elements == Storage::kDoubles ? Rep::kNumber
                        : elements == Storage::kInts  ? Rep::kInt
                                                      : Rep::kUint);
}

// One of numbers or bytes.
void Generator::storeElement(Operand element, AnyReg value, Kind kind, Storage elements) {
    // A byte takes the low eight bits of the register, so 300 is stored as 44.
    elements == Storage::kBytes ? as_.store8(element, asGeneral(value))
                                : registers_.store(element, value, kind);
}

void Generator::setElement(const MirInstruction& record) {
    switch (record.storage()) {
        case Storage::kArray:
        case Storage::kLikelyArray:
            return setArrayElement(record);
        case Storage::kTable:
            return setTableElement(record);
        case Storage::kAtoms:
            return setAtomElement(record);
        default:  // numbers and bytes
            return record.guessesHolder() ? setGuessedElement(record) : setNumberElement(record);
    }
}

// The holder is not tested for 0 here, because setElement sends guessed holders to
// setGuessedElement. An index out of range leaves for the slow path before anything is written.
void Generator::setNumberElement(const MirInstruction& record) {
    const Reg object = general(record.in[0]);
    const AnyReg key = registers_.inRegister(record.in[1]), value = registers_.inRegister(record.in[2]);
    const SlowPath slow = slowPath(record);
    const Operand element = elementAt(record, object, key, slow.start);
    storeElement(element, value, mir_[record.in[2]].kind, record.storage());
    as_.bind(slow.done);
}

// An object, as a Value.
void Generator::setAtomElement(const MirInstruction& record) {
    const Reg object = general(record.in[0]);
    const AnyReg key = registers_.inRegister(record.in[1]);
    const Reg value = general(record.in[2]);
    const SlowPath slow = slowPath(record);
    // The operand is made of rax and perhaps rcx, and recount uses rax, rcx and rdx. So the
    // address is worked out at once and waits in xmm15 until the counting is done.
    as_.lea(Width::k64, kRdx, elementAt(record, object, key, slow.start));
    as_.movBits(kXmm15, kRdx);
    // What is replaced goes into rcx and what replaces it into rdx, as recount expects. An element
    // that was never stored is 0, which countedIn passes over.
    as_.mov(Width::k32, kRcx, at(kRdx));
    as_.mov(Width::k32, kRdx, value);
    // The counts change before the store. Where recount gives up it has changed nothing, so the
    // slow path can do the whole assignment without counting twice.
    recount(slow.start);
    as_.movBits(kRax, kXmm15);
    as_.store(Width::k32, at(kRax), value);
    as_.bind(slow.done);
}

// A Value in what is likely to be a Vector of numbers, or bytes.
void Generator::setGuessedElement(const MirInstruction& record) {
    const Reg object = general(record.holder());
    const AnyReg key = registers_.inRegister(record.in[1]);
    const Reg value = general(record.in[2]);
    const SlowPath slow = slowPath(record);
    as_.test(Width::k32, object, object);
    as_.jump(Cond::kEqual, slow.start);
    const Operand element = elementAt(record, object, key, slow.start);
    if (record.storage() == Storage::kDoubles) {
        as_.lea(Width::k64, kRdx, element);
        // A Value that is no number leaves for the slow path before the element is touched. The
        // address is in rdx by now, so unboxing must leave rdx alone.
        unboxNumber(kXmm15, value, slow.start, true);
        as_.sse(kMovsdStore, kXmm15, at(kRdx));
    } else {
        // The index may be in rcx, which wordIn is about to overwrite, so the address has to be
        // taken first.
        as_.lea(Width::k64, kRdx, element);
        wordIn(kRcx, value, slow.start);
        storeElement(at(kRdx), AnyReg{kRcx}, Kind::kWord, record.storage());
    }
    as_.bind(slow.done);
}

// --- Of Arrays, which hold Values

// `outside` follows upon the comparison of the index with the count, which is in rax.
Operand Generator::elementOfArray(const MirInstruction& record, Reg array, Label other, Label outside) {
    if (record.guessesHolder()) {
        as_.test(Width::k32, array, array);
        as_.jump(Cond::kEqual, other);
    }
    const Kind kind = mir_[record.in[1]].kind;
    // A key that is no index goes to `other`, not to `outside`, because no comparison with the
    // count has been made for it and neither rax nor the flags would mean anything there.
    const Reg index = indexOf(registers_.inRegister(record.in[1]), kind, other,
                              kind == Kind::kDouble && isWhole(record.in[1]));
    checkIndex(index, array, Layout::kArrayElements, outside);
    as_.mov(Width::k64, kRax, at(array, Layout::kArrayElements + Layout::kElementsData));
    return at(kRax, index, 3);
}

void Generator::getArrayElement(const MirInstruction& record) {
    const Reg array = general(record.holder());
    // This is called for its effect: the key gets its register before the result does and before
    // the slow path is set up. elementOfArray then asks for it again.
    registers_.inRegister(record.in[1]);
    const Reg result = generalResult();
    const SlowPath slow = slowPath(record);
    const bool isOfLoop = !record.site();  // which counts what lies in the table too
    // An access without a site goes straight to the slow path when the index is not in the dense
    // part. One with a site first tries readBehindDense, in the cold section.
    const Label outside = isOfLoop ? slow.start : as_.newLabel();
    as_.mov(Width::k64, result, elementOfArray(record, array, slow.start, outside));
    as_.bind(slow.done);
    if (isOfLoop) return;

    const ColdSection cold(as_);
    as_.bind(outside);
    readBehindDense(record, array, result, slow);
}

void Generator::getRestElement(const MirInstruction& record) {
    const Reg first = general(record.holder()), count = general(record.restCount());
    const AnyReg key = registers_.inRegister(record.in[1]);
    const Reg result = generalResult();
    const SlowPath slow = slowPath(record);
    const Reg index = indexOf(key, mir_[record.in[1]].kind, slow.start);
    // The Values lie in a row from `first` on, eight bytes apart, so index 2 is read at first +
    // 16. The comparison is of 64 bits without sign, which also sends negative indexes and the
    // number from a NaN to the slow path.
    as_.alu(Alu::kCmp, Width::k64, index, count);
    as_.jump(Cond::kAboveEqual, slow.start);
    as_.mov(Width::k64, result, at(first, index, 3));
    as_.bind(slow.done);
}

// Of a plain object with a Hashtable, where the search for an index begins.
void Generator::getTableElement(const MirInstruction& record) {
    const auto table = static_cast<int32_t>(core_.traits.object->hashtableOffset);
    const Reg object = general(record.holder());
    const AnyReg key = registers_.inRegister(record.in[1]);
    const Reg result = generalResult();
    const SlowPath slow = slowPath(record);
    as_.test(Width::k32, object, object);
    as_.jump(Cond::kEqual, slow.start);
    const Reg index = indexOf(key, mir_[record.in[1]].kind, slow.start);
    // This refuses negative indexes as well, being without sign. The atom below is built in 32
    // bits, so a larger index could lose its upper bits there and match a key that is not its own.
    as_.aluImm(Alu::kCmp, Width::k64, index, static_cast<int32_t>(Value::kSmallLimit));
    as_.jump(Cond::kAboveEqual, slow.start);
    as_.mov(Width::k32, kRax, at(object, table + Layout::kTablePairs));
    as_.test(Width::k32, kRax, kRax);
    as_.jump(Cond::kEqual, slow.start);
    // The index itself, cut by the mask, picks the pair: with mask 7, index 13 gives 5, and the
    // pair lies 40 bytes behind the start.
    as_.mov(Width::k32, kRdx, at(object, table + Layout::kTableMask));
    as_.alu(Alu::kAnd, Width::k32, kRdx, index);
    as_.lea(Width::k32, kRdx, at(kRax, kRdx, 3));
    // The key as the table has it: the index shifted above the tag bits, with the tag of an
    // integer. Just this one pair is compared; when it has another key the slow path goes on with
    // the search.
    as_.lea(Width::k32, kRax, at(kNoReg, index, Atom::kTagBits, Atom::kInt));
    as_.alu(Alu::kCmp, Width::k32, kRax, at(kRdx));
    as_.jump(Cond::kNotEqual, slow.start);
    as_.mov(Width::k32, result, at(kRdx, Layout::kPairValue));
    atomToValueInPlace(result, record.likelyDouble);
    as_.bind(slow.done);
}

// Of a plain object, where the site found the last one or just behind, as in a loop over all names.
void Generator::getElementByText(const MirInstruction& record) {
    constexpr auto kAtoms = static_cast<int32_t>(Value::kAtomBase >> kWordBits);
    const Reg object = general(record.holder()), key = general(record.in[1]), result = generalResult();
    const SlowPath slow = slowPath(record);
    const Label before = as_.newLabel(), found = as_.newLabel(), outside = as_.newLabel();
    // Compares the key with name number rcx of the Shape in rax; the names are 32-bit atoms right
    // behind the Shape. The caller tests for equality afterwards. The check against the count is
    // without sign, so a number that went below 0 is refused as well.
    const auto compareName = [&](Label noPlace) {
        as_.alu(Alu::kCmp, Width::k32, kRcx, at(kRax, Layout::kShapeCount));
        as_.jump(Cond::kAboveEqual, noPlace);
        as_.alu(Alu::kCmp, Width::k32, key, at(kRax, kRcx, 2, sizeof(Shape)));
    };
    as_.test(Width::k32, object, object);
    as_.jump(Cond::kEqual, slow.start);
    as_.mov(Width::k32, kRax, at(object, Layout::kObjectShape));
    as_.test(Width::k32, kRax, kRax);
    as_.jump(Cond::kEqual, slow.start);
    as_.testImm(kRax, Layout::kHadShape);
    as_.jump(Cond::kNotEqual, slow.start);
    as_.aluImm(Alu::kCmp, Width::k32, at(kRax, Layout::kShapeNamesMember), 0);
    as_.jump(Cond::kNotEqual, slow.start);
    // The names are compared by their lower halves alone, so the upper half must first show that
    // the key is an atom. Otherwise a double with the same lower bits would match.
    as_.mov(Width::k64, kRdx, key);
    as_.shift(Shift::kRight, Width::k64, kRdx, kWordBits);
    as_.aluImm(Alu::kCmp, Width::k32, kRdx, kAtoms);
    as_.jump(Cond::kNotEqual, slow.start);
    // The place after the last one found is tried first, which suits a loop that takes the names
    // in order. The site is written only on success there, so a miss leaves the old place for the
    // second try at `before`.
    as_.mov(Width::k32, kRcx, inMemory(record.site(), Layout::kSitePairIndex));
    as_.aluImm(Alu::kAdd, Width::k32, kRcx, 1);
    compareName(before);
    as_.jump(Cond::kNotEqual, before);
    as_.store(Width::k32, inMemory(record.site(), Layout::kSitePairIndex), kRcx);
    as_.bind(found);
    // The first kShapeInside values lie in the object itself and the others in a row of their own.
    // With 4 inside, place 2 borrows, is restored by the addition and is read in the object; place
    // 6 becomes 2, its place in the row.
    as_.alu(Alu::kSub, Width::k32, kRcx, at(kRax, Layout::kShapeInside));
    as_.jump(Cond::kAboveEqual, outside);
    as_.alu(Alu::kAdd, Width::k32, kRcx, at(kRax, Layout::kShapeInside));
    as_.mov(Width::k32, kRax, at(kRax, Layout::kShapeFirstPlace));
    as_.alu(Alu::kAdd, Width::k32, kRax, object);
    as_.mov(Width::k64, result, at(kRax, kRcx, 3));
    as_.bind(slow.done);

    const ColdSection cold(as_);
    as_.bind(before);
    // Takes back the 1 added above, to try the place the site already has, as when one name is
    // used twice in a row. It need not be stored again.
    as_.aluImm(Alu::kSub, Width::k32, kRcx, 1);
    compareName(slow.start);
    as_.jump(Cond::kEqual, found);
    as_.jump(slow.start);
    as_.bind(outside);
    // rcx already counts from the start of the row. The Shape tells where in the object the row's
    // address is, so rax goes from Shape to offset to row.
    as_.mov(Width::k32, kRax, at(kRax, Layout::kShapeRowAt));
    as_.mov(Width::k32, kRax, at(object, kRax, 0));
    as_.mov(Width::k64, result, at(kRax, kRcx, 3));
    as_.jump(slow.done);
}

void Generator::setArrayElement(const MirInstruction& record) {
    const Reg array = general(record.holder());
    registers_.inRegister(record.in[1]);
    const Reg value = general(record.in[2]);
    const SlowPath slow = slowPath(record);
    const Label isScanned = as_.newLabel(), store = as_.newLabel();
    const Label outside = as_.newLabel();
    const Operand place = elementOfArray(record, array, slow.start, outside);
    // While the flag is clear, the old value is overwritten without being counted down. That is
    // right only as long as such an array holds nothing counted, so a counted value must take the
    // slow path instead of being stored here.
    as_.testImm(at(array, Layout::kArrayIsScanned), true);
    as_.jump(Cond::kNotEqual, isScanned);
    if (!isUncounted(record.in[2])) jumpIfCounted(value, slow.start);
    as_.bind(store);
    as_.store(Width::k64, place, value);
    as_.bind(slow.done);

    const ColdSection cold(as_);
    as_.bind(isScanned);
    // A number over something uncounted changes no count, even in a scanned array, and goes back
    // to the plain store. jumpUnlessCounted opens no cold section of its own, so it can be used
    // inside this one.
    if (isNumber(record.in[2])) jumpUnlessCounted(place, store);
    replaceCounted(place, value, slow);
    const Label isBehind = as_.newLabel();
    as_.bind(outside);
    // The flags are still those of checkIndex, so nothing that changes them may come before this
    // jump. With a count of 3, index 3 is equal and appends, while index 7 goes on to
    // writeBehindDense.
    as_.jump(Cond::kNotEqual, isBehind);
    jumpUnlessArrayItself(record, array, slow.start);
    appendElement(array, value, isNumber(record.in[2]), slow);
    as_.bind(isBehind);
    writeBehindDense(record, array, slow);
}

// Of a Value, by what has made it.
bool Generator::isNumber(Ref value) const {
    const MirInstruction& record = mir_[value];
    // False means no more than not known to be a number. An addition counts only where its record
    // says that it gives one.
    if (record.op == MirOp::kImm) return record.value().isNumber();
    if (record.op == MirOp::kBox) {
        const Rep rep = record.rep();
        return rep == Rep::kInt || rep == Rep::kUint || rep == Rep::kNumber;
    }
    return record.op == MirOp::kAnySub || record.op == MirOp::kAnyMul || record.op == MirOp::kAnyRem ||
           record.op == MirOp::kAnyChoose || (record.op == MirOp::kAnyAdd && record.givesNumber());
}

// So that nobody counts it: also by what has made it.
bool Generator::isUncounted(Ref value) const {
    const MirInstruction& record = mir_[value];
    if (record.op == MirOp::kImm) return !ValueField::isCounted(record.value());
    return isNumber(value) || (record.op == MirOp::kBox && record.rep() == Rep::kBoolean);
}

// In the main section only. Uses rdx. Most values are numbers.
void Generator::jumpIfCounted(Reg value, Label target) {
    as_.mov(Width::k64, kRdx, value);
    // Only the upper half is needed to tell atoms from the rest; the tag bit is tested in the
    // value itself.
    as_.shift(Shift::kRight, Width::k64, kRdx, kWordBits);
    jumpIfPlainAndCounted(kRdx, value, target);
}

// What is there where a Boolean comes mostly is one.
void Generator::jumpIfCounted(Operand value, Label target, bool isLikelyBoolean) {
    Operand upper = value;
    // The upper half of a Value in memory is four bytes further on, as x64 stores the low bytes
    // first.
    upper.disp += sizeof(uint32_t);
    if (!isLikelyBoolean) return jumpIfPlainAndCounted(upper, value, target);
    const Label noBoolean = as_.newLabel(), done = as_.newLabel();
    // A value is counted when its upper half is that of an atom and the tag bit is clear. The
    // order of the two tests does not change the answer; a Boolean has the bit set, so testing
    // that first settles it with one test.
    as_.testImm(value, kUncountedTagBit);
    as_.jump(Cond::kEqual, noBoolean);
    as_.bind(done);

    const ColdSection cold(as_);
    as_.bind(noBoolean);
    as_.aluImm(Alu::kCmp, Width::k32, upper, static_cast<int32_t>(Value::kAtomBase >> kWordBits));
    as_.jump(Cond::kEqual, target);
    as_.jump(done);
}

void Generator::jumpIfPlainAndCounted(Operand upperHalf, Operand value, Label target) {
    const Label isPlain = as_.newLabel(), done = as_.newLabel();
    as_.aluImm(Alu::kCmp, Width::k32, upperHalf, static_cast<int32_t>(Value::kAtomBase >> kWordBits));
    as_.jump(Cond::kEqual, isPlain);
    as_.bind(done);

    const ColdSection cold(as_);
    as_.bind(isPlain);
    as_.testImm(value, kUncountedTagBit);
    as_.jump(Cond::kEqual, target);
    as_.jump(done);
}

// Uses rdx.
void Generator::jumpUnlessCounted(Operand value, Label target) {
    as_.mov(Width::k64, kRdx, value);
    // What lies below kAtomBase wraps round to a very large number, so one comparison without sign
    // refuses values on both sides of the atoms. For an atom, rdx then holds its 32 bits with the
    // tag.
    as_.alu(Alu::kSub, Width::k64, kRdx, as_.constant(Value::kAtomBase));
    compareWith(kRdx, UINT32_MAX);
    as_.jump(Cond::kAbove, target);
    as_.testImm(kRdx, kUncountedTagBit);
    as_.jump(Cond::kNotEqual, target);
}

// --- Of strings

// The index may be a Long.
void Generator::unitAt(Reg to, Reg string, Reg index, Label outside) {
    as_.mov(Width::k32, kRax, at(string, Layout::kStringLength));
    // The word with the length has other bits in it too, which would make the limit too large.
    as_.aluImm(Alu::kAnd, Width::k32, kRax, Layout::kStringLengthMask);
    as_.alu(Alu::kCmp, Width::k64, index, kRax);
    as_.jump(Cond::kAboveEqual, outside);
    as_.mov(Width::k32, kRax, at(string, Layout::kStringUnits));
    // `to` is written last, after the check, so it keeps what it had when the index is outside.
    // Units are two bytes wide. `to` may be rax, as in letterAt, since the address is read before
    // it is overwritten.
    as_.extend(kMovzx16, Width::k32, to, at(kRax, index, 1));
}

void Generator::charCode(const MirInstruction& record) {
    const Reg string = general(record.in[0]), index = general(record.in[1]), result = generalResult();
    const Label done = as_.newLabel();
    // The answer for an index outside, set beforehand because unitAt then leaves the result as it
    // is. The result must therefore be in another register than the string and the index.
    as_.movImm(result, UINT32_MAX);
    unitAt(result, string, index, done);
    as_.bind(done);
}

void Generator::codeToReal(const MirInstruction& record) {
    const Reg code = general(record.in[0]);
    const Xmm result = asXmm(registers_.forResult());
    const Label outside = as_.newLabel(), done = as_.newLabel();
    // A code from charCode has at most 16 bits, so a set sign can only be its UINT32_MAX for an
    // index outside, which becomes NaN.
    as_.test(Width::k32, code, code);
    as_.jump(Cond::kSign, outside);
    as_.intToDouble(Width::k32, result, code);
    as_.bind(done);

    const ColdSection cold(as_);
    as_.bind(outside);
    as_.sse(kMovsd, result, as_.constant(Value::kNaN));
    as_.jump(done);
}

// As a string of its own.
void Generator::letterAt(Reg to, Reg string, Reg index, String* const* letters, Label other) {
    unitAt(kRax, string, index, other);
    as_.aluImm(Alu::kCmp, Width::k32, kRax, OrkCore::kCachedChars);
    as_.jump(Cond::kAboveEqual, other);
    // rcx may hold the index, so it is free for the table's address only after unitAt has read the
    // unit.
    as_.movImm(kRcx, reinterpret_cast<uintptr_t>(letters));
    // The entries are pointers of eight bytes, of which the lower half is loaded; strings are
    // addressed by 32 bits here.
    as_.mov(Width::k32, to, at(kRcx, kRax, 3));
}

void Generator::charAt(const MirInstruction& record) {
    const Reg string = general(record.in[0]);
    const AnyReg place = registers_.inRegister(record.in[1]);
    const Reg result = generalResult();
    const SlowPath slow = slowPath(record);
    // The code for the index comes first, as the argument is worked out before letterAt begins. A
    // fraction, an index outside the string and a unit from kCachedChars up end in the same slow
    // path.
    letterAt(result, string, indexOf(place, Kind::kValue, slow.start), record.letters(), slow.start);
    as_.bind(slow.done);
}

}  // namespace ork2::jit
