// The code that makes short Arrays, whose elements lie in the object, and that stores into Arrays what is
// counted.
#include <cstring>

#include "memory/gc_layout.h"
#include "vm2/core/core.h"
#include "vm2/exec/layout.h"
#include "vm2/jit/x64/generator.h"

namespace ork2::jit {

using namespace x64;

namespace {

// The elements of a short Array start right behind its hash table: element i lies at kFirstInside
// + 8 * i.
constexpr int32_t kElements = Layout::kArrayElements, kTable = Layout::kArrayTable,
                  kFirstInside = kTable + sizeof(Hashtable);

}  // namespace

// Its elements are still open.
void Generator::newArray(const MirInstruction& record) {
    const auto count = static_cast<int32_t>(record.count());
    // The room may be greater than the count; the places left over are cleared below.
    const uint32_t room = ArrayObject::roomInside(record.count());
    const Reg type = general(record.in[0]), array = generalResult();
    const SlowPath slow = slowPath(record);
    leaveIfWatched(slow.start);
    as_.mov(Width::k32, kRax, at(type, Layout::kClassPrototype));
    makeAgain(record, array, [&] {
        // The prototype is stored below without being counted, which is right only once it is
        // marked as permanent. Until then the routine makes the Array.
        as_.testImm(at(kRax, GCLayout::kCountWord), GCRefCounted::kPermanent);
        as_.jump(Cond::kEqual, slow.start);
        takeBlock(array, kFirstInside + room * sizeof(Value), true, slow.start);
        // Loaded again, since rax need not have outlived takeBlock.
        as_.mov(Width::k32, kRax, at(type, Layout::kClassPrototype));
        as_.store(Width::k64, at(array, Layout::kObjectDelegate), kRax);
        // The first eight bytes are taken over from the prototype, so they have to be the same for
        // it and for the Arrays.
        as_.mov(Width::k64, kRax, at(kRax));
        as_.store(Width::k64, at(array), kRax);
        // The class object's own VTable leads to the one of its instances. The 32-bit loads clear
        // the upper half, so all 64 bits can be stored.
        as_.mov(Width::k32, kRax, at(type, Layout::kObjectVTable));
        as_.mov(Width::k32, kRax, at(kRax, Layout::kVTableInstances));
        as_.store(Width::k64, at(array, Layout::kObjectVTable), kRax);

        // The pointer leads into the object itself, so a copy of these bytes elsewhere would still
        // point here.
        as_.lea(Width::k64, kRax, at(array, kFirstInside));
        as_.store(Width::k64, at(array, kElements + Layout::kElementsData), kRax);
        // Count and length are final at once, although nothing has been written below count:
        // startElement has to follow for each of these elements.
        as_.storeImm(Width::k32, at(array, kElements + Layout::kElementsCount), count);
        as_.storeImm(Width::k32, at(array, kElements + Layout::kElementsRoom), static_cast<int32_t>(room));
        as_.storeImm(Width::k32, at(array, kElements + Layout::kElementsLead), 0);
        as_.storeImm(Width::k32, at(array, kElements + Layout::kElementsForm), Layout::kAreInside);
        as_.storeImm(Width::k64, at(array, Layout::kArrayLength), count);

        // An empty table is made now, while the method is compiled, and its bytes become constants
        // in the code. They go in pieces of 32 bits because the processor stores no longer
        // constant.
        Hashtable table{};
        table.initialize(0, Hashtable::Keys::kPropertyNames);
        int32_t words[sizeof table / sizeof(int32_t)];
        std::memcpy(words, &table, sizeof table);
        for (size_t i = 0; i < std::size(words); ++i)
            as_.storeImm(Width::k32, at(array, kTable + static_cast<int32_t>(i * sizeof(int32_t))), words[i]);
        // Only what lies behind the count is cleared: with 3 elements and room for 4, just the
        // place with index 3.
        for (uint32_t i = static_cast<uint32_t>(count); i < room; ++i)
            as_.storeImm(Width::k64, at(array, kFirstInside + static_cast<int32_t>(i * sizeof(Value))), 0);
    });
    as_.bind(slow.done);
}

void Generator::startElement(const MirInstruction& record) {
    startField(record, kFirstInside + static_cast<int32_t>(record.element() * sizeof(Value)),
               [this](Reg array) {
                   // An "or" and not a store, for the same word also holds the kAreInside that
                   // newArray put there.
                   as_.aluImm(Alu::kOr, Width::k32, at(array, kElements + Layout::kElementsForm), true);
               });
}

// The Value at the place, or the new one, may be counted.
void Generator::replaceCounted(Operand place, Reg value, const SlowPath& slow) {
    // The address waits on the stack while recount works with the registers. rcx gets the old
    // Value and rdx the new one, both less kAtomBase. Each way out has to pop once, or the stack
    // would be out of balance in the code that follows.
    as_.lea(Width::k64, kRax, place);
    as_.push(kRax);
    as_.mov(Width::k64, kRcx, at(kRax));
    as_.alu(Alu::kSub, Width::k64, kRcx, as_.constant(Value::kAtomBase));
    as_.mov(Width::k64, kRdx, value);
    as_.alu(Alu::kSub, Width::k64, kRdx, as_.constant(Value::kAtomBase));
    const Label failed = as_.newLabel();
    // Counts before storing: if that fails, the place still holds its old Value and the routine
    // can do the whole store.
    recount(failed);
    as_.pop(kRax);
    as_.store(Width::k64, at(kRax), value);
    as_.jump(slow.done);
    as_.bind(failed);
    as_.pop(kRax);
    as_.jump(slow.start);
}

// Behind the last one of the dense part, whose length is in rax. What lies behind a hole is left to the
// Array.
void Generator::appendElement(Reg array, Reg value, bool isNumber, const SlowPath& slow) {
    const Label isPlain = as_.newLabel(), isInside = as_.newLabel();
    // The length is also the index of the new element, so a length of 4 with room for 4 is already
    // too much.
    as_.alu(Alu::kCmp, Width::k32, kRax, at(array, kElements + Layout::kElementsRoom));
    as_.jump(Cond::kAboveEqual, slow.start);
    // Anything in the table may be an element behind a hole, which the dense part must not grow
    // past unseen.
    as_.aluImm(Alu::kCmp, Width::k32, at(array, kTable + Layout::kTableCount), 0);
    as_.jump(Cond::kNotEqual, slow.start);
    if (!isNumber) {
        jumpUnlessCounted(value, isPlain);
        // An Array that is not yet marked as scanned may not take its first counted Value here;
        // the routine sees to the mark.
        as_.testImm(at(array, Layout::kArrayIsScanned), true);
        as_.jump(Cond::kEqual, slow.start);
        recountValue(array, value, true, slow.start);
    }
    as_.bind(isPlain);
    // Read again, since counting may have used rax. rcx stays the index of the new element, and
    // rax becomes the new count.
    as_.mov(Width::k32, kRcx, at(array, kElements + Layout::kElementsCount));
    as_.lea(Width::k32, kRax, at(kRcx, 1));
    as_.store(Width::k32, at(array, kElements + Layout::kElementsCount), kRax);
    // The length grows only if the new count exceeds it: with 2 dense elements a length of 2
    // becomes 3, but a length of 10 stays.
    as_.alu(Alu::kCmp, Width::k32, kRax, at(array, Layout::kArrayLength));
    as_.jump(Cond::kBelowEqual, isInside);
    as_.store(Width::k32, at(array, Layout::kArrayLength), kRax);
    as_.bind(isInside);
    as_.mov(Width::k64, kRax, at(array, kElements + Layout::kElementsData));
    as_.store(Width::k64, at(kRax, kRcx, 3), value);
    as_.jump(slow.done);
}

}  // namespace ork2::jit
