// The code that finds elements in a Hashtable: those of an Array behind its dense part, and those of plain
// objects.
#include "vm2/core/core.h"
#include "vm2/core/value.h"
#include "vm2/exec/layout.h"
#include "vm2/jit/x64/generator.h"

namespace ork2::jit {

using namespace x64;

// In the table at rax, by the small index in rcx. Leaves the address of the element in rcx, or 0 when it is
// not there. Uses rax and rdx too.
void Generator::searchTable() {
    if (!searching_) searching_ = as_.newLabel();
    as_.callHere(searching_);
}

// As Hashtable::probe does it. Mostly an index lies where the search for it begins.
void Generator::writeSearching() {
    if (!searching_) return;
    constexpr Reg kMask = kRsi, kStep = kRdi, kKey = kR8;
    const Label other = as_.newLabel(), isTaken = as_.newLabel(), next = as_.newLabel();
    const Label found = as_.newLabel(), none = as_.newLabel(), leave = as_.newLabel();
    const Operand pair = at(kRax, kRdx, 3);
    as_.bind(searching_);
    as_.movBits(kXmm15, kRax);
    as_.mov(Width::k32, kRdx, at(kRax, Layout::kTableMask));
    as_.mov(Width::k32, kRax, at(kRax, Layout::kTablePairs));
    as_.test(Width::k32, kRax, kRax);
    as_.jump(Cond::kEqual, none);
    as_.alu(Alu::kAnd, Width::k32, kRdx, kRcx);
    as_.lea(Width::k32, kRcx, at(kNoReg, kRcx, Atom::kTagBits, Atom::kInt));
    as_.alu(Alu::kCmp, Width::k32, kRcx, pair);
    as_.jump(Cond::kNotEqual, other);
    as_.lea(Width::k32, kRcx, at(kRax, kRdx, 3, Layout::kPairValue));
    as_.ret();
    as_.bind(other);
    as_.aluImm(Alu::kCmp, Width::k32, pair, 0);
    as_.jump(Cond::kNotEqual, isTaken);
    as_.bind(none);
    as_.movImm(kRcx, 0);
    as_.ret();

    const ColdSection cold(as_);
    as_.bind(isTaken);
    for (const Reg reg : {kMask, kStep, kKey}) as_.push(reg);
    as_.movBits(kMask, kXmm15);
    as_.mov(Width::k32, kMask, at(kMask, Layout::kTableMask));
    as_.movImm(kStep, Layout::kTableFirstStep);
    as_.bind(next);
    as_.mov(Width::k32, kKey, pair);
    as_.aluImm(Alu::kAnd, Width::k32, kKey, ~static_cast<int32_t>(Layout::kTableKeyMark));
    as_.alu(Alu::kCmp, Width::k32, kKey, kRcx);
    as_.jump(Cond::kEqual, found);
    as_.test(Width::k32, kKey, kKey);
    as_.cmov(Cond::kEqual, Width::k32, kRcx, kKey);
    as_.jump(Cond::kEqual, leave);
    as_.alu(Alu::kAdd, Width::k32, kRdx, kStep);
    as_.aluImm(Alu::kAdd, Width::k32, kStep, 1);
    as_.alu(Alu::kAnd, Width::k32, kRdx, kMask);
    as_.jump(next);
    as_.bind(found);
    as_.lea(Width::k32, kRcx, at(kRax, kRdx, 3, Layout::kPairValue));
    as_.bind(leave);
    for (const Reg reg : {kKey, kStep, kMask}) as_.pop(reg);
    as_.ret();
}

// Is it an Array, and not of a subclass? A Value that is one has been asked already.
void Generator::jumpUnlessArrayItself(const MirInstruction& record, Reg array, Label other) {
    if (record.storage() != Storage::kArray) return;
    as_.mov(Width::k32, kRdx, at(array, Layout::kObjectVTable));
    as_.aluImm(Alu::kCmp, Width::k32, at(kRdx, Layout::kVTableTraits), addressOf(core_.traits.array));
    as_.jump(Cond::kNotEqual, other);
}

// Leaves the small index behind the dense part in rcx, where it is unless it is a Long.
void Generator::indexBehindDense(const MirInstruction& record, Label other) {
    if (mir_[record.in[1]].kind == Kind::kLong) as_.mov(Width::k64, kRcx, general(record.in[1]));
    as_.aluImm(Alu::kCmp, Width::k64, kRcx, static_cast<int32_t>(Value::kSmallLimit));
    as_.jump(Cond::kAboveEqual, other);
}

// In the cold section. Mostly the table is empty, and no object inherits an index.
void Generator::readBehindDense(const MirInstruction& record, Reg array, Reg result, const SlowPath& slow) {
    const Label absent = as_.newLabel(), isBox = as_.newLabel();
    jumpUnlessArrayItself(record, array, slow.start);
    indexBehindDense(record, slow.start);
    as_.aluImm(Alu::kCmp, Width::k32, at(array, Layout::kArrayTable + Layout::kTablePairs), 0);
    as_.jump(Cond::kEqual, absent);
    as_.lea(Width::k32, kRax, at(array, Layout::kArrayTable));
    searchTable();
    as_.test(Width::k32, kRcx, kRcx);
    as_.jump(Cond::kEqual, absent);
    as_.mov(Width::k32, result, at(kRcx));
    plainToValue(result, isBox);
    as_.jump(slow.done);
    as_.bind(isBox);
    openBox(result);
    as_.jump(slow.done);
    as_.bind(absent);
    as_.aluImm(Alu::kCmp, Width::k32, inMemory(&core_.allInheritIndexes), 0);
    as_.jump(Cond::kNotEqual, slow.start);
    as_.mov(Width::k64, result, as_.constant(Value::undefined().bits()));
    as_.jump(slow.done);
}

// In the cold section. Only in place of what the table has already; the Array adds the others.
void Generator::writeBehindDense(const MirInstruction& record, Reg array, const SlowPath& slow) {
    const Reg value = general(record.in[2]);
    const Label isPlain = as_.newLabel();
    jumpUnlessArrayItself(record, array, slow.start);
    indexBehindDense(record, slow.start);
    as_.lea(Width::k32, kRax, at(array, Layout::kArrayTable));
    searchTable();
    as_.test(Width::k32, kRcx, kRcx);
    as_.jump(Cond::kEqual, slow.start);
    as_.mov(Width::k64, kRdx, value);
    as_.alu(Alu::kSub, Width::k64, kRdx, as_.constant(Value::kAtomBase));
    compareWith(kRdx, UINT32_MAX);
    as_.jump(Cond::kBelowEqual, isPlain);
    as_.mov(Width::k64, kRdx, value);
    as_.alu(Alu::kSub, Width::k64, kRdx, as_.constant(Value::kZero - Value::kSmallLimit));
    as_.aluImm(Alu::kCmp, Width::k64, kRdx, 2 * Value::kSmallLimit);
    as_.jump(Cond::kAboveEqual, slow.start);
    as_.lea(Width::k32, kRdx, at(kNoReg, value, Atom::kTagBits, Atom::kInt));
    as_.bind(isPlain);
    replaceAtom(slow.start);
    as_.jump(slow.done);
}

// By the one in edx, at rcx.
void Generator::replaceAtom(Label other) {
    as_.movBits(kXmm14, kRcx);
    as_.movBits(kXmm15, kRdx);
    as_.mov(Width::k32, kRcx, at(kRcx));
    recount(other);
    as_.movBits(kRax, kXmm14);
    as_.movBits(kRdx, kXmm15);
    as_.store(Width::k32, at(kRax), kRdx);
}

// Of a plain object with a Hashtable: also only in place of what the table has.
void Generator::setTableElement(const MirInstruction& record) {
    const Reg object = general(record.holder()), value = general(record.in[2]);
    const AnyReg key = registers_.inRegister(record.in[1]);
    const SlowPath slow = slowPath(record);
    const Label isPlain = as_.newLabel();
    as_.test(Width::k32, object, object);
    as_.jump(Cond::kEqual, slow.start);
    const Reg index = indexOf(key, mir_[record.in[1]].kind, slow.start);
    if (index != kRcx) as_.mov(Width::k64, kRcx, index);
    as_.aluImm(Alu::kCmp, Width::k64, kRcx, static_cast<int32_t>(Value::kSmallLimit));
    as_.jump(Cond::kAboveEqual, slow.start);
    as_.lea(Width::k32, kRax, at(object, static_cast<int32_t>(core_.traits.object->hashtableOffset)));
    searchTable();
    as_.test(Width::k32, kRcx, kRcx);
    as_.jump(Cond::kEqual, slow.start);
    if (!isNumber(record.in[2])) {
        as_.mov(Width::k64, kRdx, value);
        as_.alu(Alu::kSub, Width::k64, kRdx, as_.constant(Value::kAtomBase));
        compareWith(kRdx, UINT32_MAX);
        as_.jump(Cond::kBelowEqual, isPlain);
    }
    putInPlace(value, mir_[record.in[2]].likelyDouble, slow.start);
    as_.bind(slow.done);

    const ColdSection cold(as_);
    as_.bind(isPlain);
    replaceAtom(slow.start);
    as_.jump(slow.done);
}

}  // namespace ork2::jit
