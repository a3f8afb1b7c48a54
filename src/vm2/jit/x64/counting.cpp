// The code that stores texts and objects into collected blocks, which count who names them
// (memory/gc_object.h).
#include "memory/gc_layout.h"
#include "vm2/core/core.h"
#include "vm2/jit/x64/generator.h"

namespace ork2::jit {

using namespace x64;

static constexpr Reg kCollector = kRsi;  // in the subroutine that counts

// What edx holds is about to replace what ecx holds: pointers, atoms, or with Value::kAtomBase taken from
// them Values. Jumps to `other`, with nothing done, where that takes the collector. Uses rax, rcx and rdx.
void Generator::recount(Label other) {
    if (!recounting_) recounting_ = as_.newLabel();
    as_.callHere(recounting_);
    as_.jump(Cond::kBelow, other);
}

// The Value is to be stored in the object's Shape, where so far is the one in rcx, or nothing counted.
void Generator::recountValue(Reg object, Reg value, bool isFirst, Label other) {
    const Label base = as_.constant(Value::kAtomBase);
    isFirst ? as_.movImm(kRcx, 0) : as_.alu(Alu::kSub, Width::k64, kRcx, base);
    as_.mov(Width::k64, kRdx, value);
    as_.alu(Alu::kSub, Width::k64, kRdx, base);
    recount(other);
    as_.aluImm(Alu::kAnd, Width::k32, at(object, GCLayout::kCountWord),
               ~static_cast<int32_t>(GCRefCounted::kHoldsNothing));
}

// The field at `offset` in the new object a = b. When that is counted, `noteCounted` tells the object.
void Generator::startField(const MirInstruction& record, int32_t offset,
                           const std::function<void(Reg object)>& noteCounted) {
    const Reg object = general(record.in[0]), value = general(record.in[1]);
    const SlowPath slow = slowPath(record);
    if (!isUncounted(record.in[1])) {
        const Label counted = as_.newLabel(), store = as_.newLabel();
        jumpIfCounted(value, counted);
        as_.bind(store);
        const ColdSection cold(as_);
        as_.bind(counted);
        recountValue(object, value, true, slow.start);
        noteCounted(object);
        as_.jump(store);
    }
    as_.store(Width::k64, at(object, offset), value);
    as_.bind(slow.done);
}

// One more names the object, whose address has the tag. As GCRefCounted::incrementRef; uses rcx.
void Generator::countUp(Reg object, int32_t tag) {
    const Label becomesPermanent = as_.newLabel(), done = as_.newLabel();
    const Operand count = at(object, GCLayout::kCountWord - tag);
    as_.extend(kMovzx8, Width::k32, kRcx, count);
    as_.aluImm(Alu::kCmp, Width::k32, kRcx, GCRefCounted::kMostCounted);
    as_.jump(Cond::kEqual, becomesPermanent);
    as_.aluImm(Alu::kAddCarry, Width::k32, count, 0);
    as_.bind(done);

    const ColdSection cold(as_);
    as_.bind(becomesPermanent);
    as_.aluImm(Alu::kOr, Width::k32, count,
               static_cast<int32_t>(GCRefCounted::kPermanent | GCRefCounted::kCountMask));
    as_.jump(done);
}

// Leaves only the address of a counted object.
void Generator::countedIn(Reg word, Label none) {
    as_.mov(Width::k32, kRax, word);
    as_.alu(Alu::kCmp, Width::k64, kRax, word);
    as_.jump(Cond::kNotEqual, none);
    as_.testImm(word, kUncountedTagBit);
    as_.jump(Cond::kNotEqual, none);
    as_.aluImm(Alu::kAnd, Width::k32, word, ~static_cast<int32_t>(Atom::kTagMask));
    as_.jump(Cond::kEqual, none);
}

// The subroutine of all recounts, which answers with the carry flag. It does what GCRefCounted does in
// incrementRef and decrementRef.
void Generator::writeRecounting() {
    if (!recounting_) return;
    const GCLayout places(*core_.gc, sizeof(uint64_t));
    const Label fail = as_.newLabel(), leave = as_.newLabel();
    as_.bind(recounting_);
    as_.push(kCollector);
    as_.movImm(kCollector, reinterpret_cast<uintptr_t>(GCLayout::markers()));
    as_.aluImm(Alu::kCmp, Width::k32, at(kCollector), 0);
    as_.jump(Cond::kNotEqual, fail);
    as_.movImm(kCollector, reinterpret_cast<uintptr_t>(core_.gc));
    as_.aluImm(Alu::kCmp, Width::k32, at(kCollector, places.openSize), 0);
    as_.jump(Cond::kEqual, fail);
    as_.aluImm(Alu::kCmp, Width::k32, at(kCollector, places.entryCount), ZeroCountTable::kCapacity);
    as_.jump(Cond::kAboveEqual, fail);
    countNew(fail);
    countOld(places);
    as_.test(Width::k32, kRax, kRax);  // clears the carry flag
    as_.bind(leave);
    as_.pop(kCollector);
    as_.ret();

    as_.bind(fail);
    as_.movImm(kRax, 0);
    as_.aluImm(Alu::kCmp, Width::k32, kRax, 1);  // sets it
    as_.jump(leave);
}

// One that is named so often becomes permanent elsewhere; a permanent object's count stays as it is.
void Generator::countNew(Label fail) {
    const Label done = as_.newLabel();
    countedIn(kRdx, done);
    as_.extend(kMovzx8, Width::k32, kRax, at(kRdx, GCLayout::kCountWord));
    as_.aluImm(Alu::kCmp, Width::k32, kRax, GCRefCounted::kMostCounted);
    as_.jump(Cond::kEqual, fail);
    as_.aluImm(Alu::kAddCarry, Width::k32, at(kRdx, GCLayout::kCountWord), 0);
    as_.bind(done);
}

void Generator::countOld(const GCLayout& places) {
    constexpr int32_t kNone = 1;
    const Label unreferenced = as_.newLabel(), done = as_.newLabel();
    countedIn(kRcx, done);
    as_.mov(Width::k32, kRax, at(kRcx, GCLayout::kCountWord));
    as_.extend(kMovzx8, Width::k32, kRdx, kRax);
    as_.aluImm(Alu::kCmp, Width::k32, kRdx, kNone);
    as_.jump(Cond::kBelowEqual, done);
    as_.aluImm(Alu::kCmp, Width::k32, kRdx, GCRefCounted::kCountMask);
    as_.aluImm(Alu::kSubBorrow, Width::k32, kRax, 0);
    as_.store(Width::k32, at(kRcx, GCLayout::kCountWord), kRax);
    as_.aluImm(Alu::kAnd, Width::k32, kRax,
               static_cast<int32_t>(GCRefCounted::kInTable | GCRefCounted::kCountMask));
    as_.aluImm(Alu::kCmp, Width::k32, kRax, kNone);
    as_.jump(Cond::kEqual, unreferenced);
    as_.bind(done);

    const ColdSection cold(as_);
    as_.bind(unreferenced);
    putIntoTable(places);
    as_.jump(done);
}

// The object in rcx, behind the last entry.
void Generator::putIntoTable(const GCLayout& places) {
    as_.mov(Width::k32, kRax, at(kCollector, places.entryCount));
    as_.mov(Width::k64, kRdx, at(kCollector, places.entries));
    as_.store(Width::k32, at(kRdx, kRax, 2), kRcx);
    as_.aluImm(Alu::kAdd, Width::k32, at(kCollector, places.entryCount), 1);
    as_.shift(Shift::kLeft, Width::k32, kRax, GCLayout::kIndexShift);
    as_.aluImm(Alu::kOr, Width::k32, kRax, static_cast<int32_t>(GCRefCounted::kInTable));
    as_.alu(Alu::kOr, Width::k32, kRax, at(kRcx, GCLayout::kCountWord));
    as_.store(Width::k32, at(kRcx, GCLayout::kCountWord), kRax);
}

void Generator::setPointer(const MirInstruction& record) {
    const Reg place = general(record.in[0]), value = general(record.in[1]);
    const SlowPath slow = slowPath(record);
    as_.mov(Width::k32, kRcx, at(place));
    as_.mov(Width::k32, kRdx, value);
    recount(slow.start);
    as_.store(Width::k32, at(place), value);
    as_.bind(slow.done);
}

}  // namespace ork2::jit
