// The code that stores texts and objects into collected blocks, which count who names them
// (memory/gc_object.h).
#include "memory/gc_layout.h"
#include "vm2/core/core.h"
#include "vm2/jit/x64/generator.h"

namespace ork2::jit {

using namespace x64;

// In the subroutine that counts: the GC, and its zero-count table's entries.
static constexpr Reg kCollector = kRsi, kEntries = kRdi;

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
               ~static_cast<int32_t>(GCLayout::kHoldsNothing));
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
    as_.push(kEntries);
    as_.movImm(kCollector, reinterpret_cast<uintptr_t>(GCLayout::markers()));
    as_.aluImm(Alu::kCmp, Width::k32, at(kCollector), 0);
    as_.jump(Cond::kNotEqual, fail);
    as_.movImm(kCollector, reinterpret_cast<uintptr_t>(core_.gc));
    as_.mov(Width::k32, kRax, at(kCollector, places.entryCount));
    as_.alu(Alu::kCmp, Width::k32, kRax, at(kCollector, places.openSize));
    as_.jump(Cond::kAboveEqual, fail);
    as_.mov(Width::k64, kEntries, at(kCollector, places.entries));
    countNew(places, fail);
    countOld(places);
    as_.test(Width::k32, kRax, kRax);  // clears the carry flag
    as_.bind(leave);
    as_.pop(kEntries);
    as_.pop(kCollector);
    as_.ret();

    as_.bind(fail);
    as_.movImm(kRax, 0);
    as_.aluImm(Alu::kCmp, Width::k32, kRax, 1);  // sets it
    as_.jump(leave);
}

void Generator::countNew(const GCLayout& places, Label fail) {
    constexpr int32_t kFirstPermanent = 0xFF;
    const Label special = as_.newLabel(), done = as_.newLabel();
    countedIn(kRdx, done);
    as_.mov(Width::k32, kRax, at(kRdx, GCLayout::kCountWord));
    as_.aluImm(Alu::kSub, Width::k32, kRax, 1);
    as_.aluImm(Alu::kCmp, Width::k32, kRax, kFirstPermanent - 2);
    as_.jump(Cond::kAboveEqual, special);
    as_.aluImm(Alu::kAdd, Width::k32, at(kRdx, GCLayout::kCountWord), 1);
    as_.bind(done);

    const ColdSection cold(as_);
    as_.bind(special);
    as_.jump(Cond::kEqual, fail);
    as_.aluImm(Alu::kAdd, Width::k32, kRax, 1);
    as_.jump(Cond::kEqual, done);
    as_.testImm(kRax, GCRefCounted::kPermanent);
    as_.jump(Cond::kNotEqual, done);
    as_.storeImm(Width::k32, at(kRdx, GCLayout::kCountWord), 2);
    takeFromTable(places);
    as_.jump(done);
}

// The entry that the count word in rax tells, and then the holes at the end.
void Generator::takeFromTable(const GCLayout& places) {
    constexpr int32_t kLastEntry = -static_cast<int32_t>(sizeof(uint32_t));
    const Label next = as_.newLabel(), isShort = as_.newLabel();
    as_.shift(Shift::kRight, Width::k32, kRax, GCLayout::kIndexShift);
    as_.aluImm(Alu::kAnd, Width::k32, kRax, ZeroCountTable::kCapacity);
    as_.storeImm(Width::k32, at(kEntries, kRax, 2), 0);
    as_.mov(Width::k32, kRax, at(kCollector, places.entryCount));
    as_.bind(next);
    as_.aluImm(Alu::kCmp, Width::k32, at(kEntries, kRax, 2, kLastEntry), 0);
    as_.jump(Cond::kNotEqual, isShort);
    as_.aluImm(Alu::kSub, Width::k32, kRax, 1);
    as_.jump(Cond::kNotEqual, next);
    as_.bind(isShort);
    as_.store(Width::k32, at(kCollector, places.entryCount), kRax);
}

void Generator::countOld(const GCLayout& places) {
    const Label done = as_.newLabel();
    countedIn(kRcx, done);
    as_.mov(Width::k32, kRax, at(kRcx, GCLayout::kCountWord));
    as_.testImm(kRax, GCRefCounted::kPermanent);
    as_.jump(Cond::kNotEqual, done);
    as_.extend(kMovzx8, Width::k32, kRdx, kRax);
    as_.aluImm(Alu::kCmp, Width::k32, kRdx, 1);
    as_.jump(Cond::kBelowEqual, done);
    as_.aluImm(Alu::kSub, Width::k32, at(kRcx, GCLayout::kCountWord), 1);
    as_.aluImm(Alu::kCmp, Width::k32, kRdx, 2);
    as_.jump(Cond::kNotEqual, done);
    as_.mov(Width::k32, kRax, at(kCollector, places.entryCount));
    as_.store(Width::k32, at(kEntries, kRax, 2), kRcx);
    as_.lea(Width::k32, kRdx, at(kRax, 1));
    as_.store(Width::k32, at(kCollector, places.entryCount), kRdx);
    as_.shift(Shift::kLeft, Width::k32, kRax, GCLayout::kIndexShift);
    as_.aluImm(Alu::kOr, Width::k32, kRax, static_cast<int32_t>(GCRefCounted::kInTable | 1));
    as_.store(Width::k32, at(kRcx, GCLayout::kCountWord), kRax);
    as_.bind(done);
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
