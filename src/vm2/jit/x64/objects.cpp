// The code that makes instances of classes.
#include "memory/gc_layout.h"
#include "vm2/exec/layout.h"
#include "vm2/jit/x64/generator.h"

namespace ork2::jit {

using namespace x64;

// The first free one of that size becomes a living counted object. Leaves nothing in rax, rcx and rdx.
void Generator::takeBlock(const GC& gc, Reg block, uint32_t size, bool holdsNothing, Label other) {
    constexpr auto kOffsetInPage = static_cast<int32_t>(region::kPageSize - 1);
    const GCLayout places(gc, size);
    as_.movImm(kRdx, reinterpret_cast<uintptr_t>(&gc));
    as_.mov(Width::k32, kRax, at(kRdx, places.entryCount));
    as_.alu(Alu::kCmp, Width::k32, kRax, at(kRdx, places.openSize));
    as_.jump(Cond::kAboveEqual, other);
    as_.mov(Width::k32, block, at(kRdx, places.firstFree));
    as_.test(Width::k32, block, block);
    as_.jump(Cond::kEqual, other);

    as_.mov(Width::k64, kRcx, at(kRdx, places.entries));
    as_.store(Width::k32, at(kRcx, kRax, 2), block);
    as_.lea(Width::k32, kRcx, at(kRax, 1));
    as_.store(Width::k32, at(kRdx, places.entryCount), kRcx);
    as_.mov(Width::k32, kRcx, at(block));
    as_.store(Width::k32, at(kRdx, places.firstFree), kRcx);
    as_.shift(Shift::kLeft, Width::k32, kRax, GCLayout::kIndexShift);
    const uint32_t word = GCRefCounted::kInTable | (holdsNothing ? GCRefCounted::kHoldsNothing : 0) | 1;
    as_.aluImm(Alu::kOr, Width::k32, kRax, static_cast<int32_t>(word));
    as_.store(Width::k64, at(block, GCLayout::kCountWord), kRax);

    const uint32_t count = size_classes::blocksPerPage(size);
    as_.mov(Width::k32, kRax, block);
    as_.aluImm(Alu::kAnd, Width::k32, kRax, kOffsetInPage);
    as_.aluImm(Alu::kSub, Width::k32, kRax, static_cast<int32_t>(size_classes::firstBlock(count)));
    as_.imulImm(Width::k64, kRax, kRax, static_cast<int32_t>((uint64_t{1} << 32) / size + 1));
    as_.shift(Shift::kRight, Width::k64, kRax, 32);
    as_.mov(Width::k32, kRcx, block);
    as_.aluImm(Alu::kAnd, Width::k32, kRcx, ~kOffsetInPage);
    as_.movImm(kRdx, GCPage::kLive);
    as_.store8(at(kRcx, kRax, 0, size_classes::kHeader), kRdx);
}

// With room for its properties, which come next.
void Generator::newPlain(const MirInstruction& record) {
    const Shape& shape = *::fromWord<Shape>(static_cast<uint32_t>(record.number));
    const OrkCore& core = *shape.type->core;
    const auto size = static_cast<int32_t>(shape.type->totalSize + shape.extraBytes);
    const Reg toplevel = general(record.in[0]), function = record.in[1] ? general(record.in[1]) : kNoReg,
              object = generalResult();
    const SlowPath slow = slowPath(record);
    const auto loadPlainPrototype = [&](Reg to) {
        as_.mov(Width::k32, to, at(toplevel, Layout::kToplevelObjectClass));
        as_.mov(Width::k32, to, at(to, Layout::kClassPrototype));
    };
    const auto loadPrototype = [&] {
        if (function == kNoReg) return loadPlainPrototype(kRax);
        as_.mov(Width::k32, kRax, at(function, Layout::kClassPrototype));
    };
    loadPrototype();
    if (function != kNoReg) {  // it may have none yet
        as_.test(Width::k32, kRax, kRax);
        as_.jump(Cond::kEqual, slow.start);
    }
    as_.testImm(at(kRax, GCLayout::kCountWord), GCRefCounted::kPermanent);
    as_.jump(Cond::kEqual, slow.start);
    as_.aluImm(Alu::kCmp, Width::k64, at(kNoReg, static_cast<int32_t>(::toWord(&core.hooks))), 0);
    as_.jump(Cond::kNotEqual, slow.start);
    takeBlock(*core.gc, object, static_cast<uint32_t>(size), true, slow.start);

    loadPrototype();
    as_.store(Width::k64, at(object, Layout::kObjectDelegate), kRax);
    if (function != kNoReg) loadPlainPrototype(kRax);
    as_.mov(Width::k64, kRax, at(kRax));
    as_.store(Width::k64, at(object), kRax);
    as_.mov(Width::k32, kRax, at(toplevel, Layout::kToplevelObjectTable));
    as_.store(Width::k64, at(object, Layout::kObjectVTable), kRax);
    as_.storeImm(Width::k32, at(object, Layout::kObjectShape), static_cast<int32_t>(record.number));
    const int32_t end = shape.count ? static_cast<int32_t>(shape.firstPlace) : size;
    for (int32_t place = sizeof(ScriptObject); place < end; place += sizeof(uint64_t))
        as_.storeImm(Width::k64, at(object, place), 0);
    as_.bind(slow.done);
}

void Generator::startPlace(const MirInstruction& record) {
    startField(record, static_cast<int32_t>(record.number), [](Reg) {});
}

// In line, unless there is more to it than slots: one that begins like its prototype, which is a plain object
// of C++. Code runs neither between marking and sweeping nor between two steps of its own, so a new object is
// not marked yet, and what is put into it needs no barrier.
void Generator::newObject(const MirInstruction& record) {
    const auto& type = *::fromWord<Traits>(static_cast<uint32_t>(record.number));
    const uint32_t size = (type.totalSize + 7) & ~7u;
    const bool isPlain = type.isLinked() && !type.isDynamic() &&
                         type.sizeofInstance == sizeof(ScriptObject) && size <= GCLayout::kLargestBlock;
    if (!isPlain) return call(record);

    const Reg classObject = general(record.in[0]), object = generalResult();
    const SlowPath slow = slowPath(record);
    const auto loadTable = [&] {
        as_.mov(Width::k32, kRax, at(classObject, Layout::kObjectVTable));
        as_.mov(Width::k32, kRax, at(kRax, Layout::kVTableInstances));
    };
    loadTable();
    as_.mov(Width::k32, kRcx, at(kRax, Layout::kVTableToplevel));
    as_.mov(Width::k32, kRcx, at(kRcx, Layout::kToplevelObjectClass));
    as_.alu(Alu::kCmp, Width::k32, kRcx, at(kRax, Layout::kVTableFactory));
    as_.jump(Cond::kNotEqual, slow.start);
    as_.mov(Width::k32, kRcx, at(classObject, Layout::kClassPrototype));
    as_.testImm(at(kRcx, GCLayout::kCountWord), GCRefCounted::kPermanent);
    as_.jump(Cond::kEqual, slow.start);
    const auto hooks =
        static_cast<int32_t>(::toWord(&type.core->hooks));  // a sampler wants to know of objects too
    as_.aluImm(Alu::kCmp, Width::k64, at(kNoReg, hooks), 0);
    as_.jump(Cond::kNotEqual, slow.start);
    takeBlock(*type.core->gc, object, size, !Layout::hasCountedSlots(type), slow.start);

    loadTable();
    as_.store(Width::k64, at(object, Layout::kObjectVTable), kRax);
    as_.mov(Width::k32, kRax, at(classObject, Layout::kClassPrototype));
    as_.store(Width::k64, at(object, Layout::kObjectDelegate), kRax);
    as_.mov(Width::k64, kRax, at(kRax));
    as_.store(Width::k64, at(object), kRax);
    for (int32_t place = sizeof(ScriptObject); place < static_cast<int32_t>(size); place += sizeof(uint64_t))
        as_.storeImm(Width::k64, at(object, place), 0);
    as_.bind(slow.done);
}

}  // namespace ork2::jit
