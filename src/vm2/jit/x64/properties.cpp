// The code that reads and writes the dynamic properties of plain objects where the site found them last.
#include "vm2/exec/layout.h"
#include "vm2/exec/value.h"
#include "vm2/jit/x64/generator.h"

namespace ork2::jit {

using namespace x64;

// The routine does the same, so code that runs once is better short.
bool Generator::isWorthwhileInLine(const MirInstruction& record) const {
    const Multiname& name = ::fromWord<Site>(static_cast<uint32_t>(record.number))->name;
    return loop_ && name.name;
}

// In the table of the object's properties. Uses rax, rcx and rdx.
Operand Generator::findPair(const MirInstruction& record, Reg object, Label other) {
    const auto site = static_cast<int32_t>(record.number);
    const String* name = ::fromWord<Site>(static_cast<uint32_t>(record.number))->name.name;
    as_.mov(Width::k64, kRcx, object);
    as_.alu(Alu::kSub, Width::k64, kRcx, as_.constant(Value::null().bits()));
    as_.jump(Cond::kEqual, other);
    as_.test(Width::k64, kRcx, as_.constant(~uint64_t{UINT32_MAX} | Atom::kTagMask));
    as_.jump(Cond::kNotEqual, other);
    as_.mov(Width::k32, kRax, at(kRcx, Layout::kObjectVTable));
    as_.mov(Width::k32, kRax, at(kRax, Layout::kVTableTraits));
    as_.alu(Alu::kCmp, Width::k32, kRax, at(kNoReg, site + Layout::kSiteType));
    as_.jump(Cond::kNotEqual, other);
    as_.extend(kMovzx8, Width::k32, kRax, at(kNoReg, site + Layout::kSiteAccess));
    as_.aluImm(Alu::kCmp, Width::k32, kRax, static_cast<int32_t>(Site::Access::kTable));
    as_.jump(Cond::kNotEqual, other);

    as_.alu(Alu::kAdd, Width::k32, kRcx, at(kNoReg, site + Layout::kSiteOffset));
    as_.mov(Width::k32, kRdx, at(kNoReg, site + Layout::kSitePairIndex));
    as_.alu(Alu::kCmp, Width::k32, kRdx, at(kRcx, Layout::kTableMask));
    as_.jump(Cond::kAbove, other);
    as_.mov(Width::k32, kRax, at(kRcx, Layout::kTablePairs));
    as_.test(Width::k32, kRax, kRax);
    as_.jump(Cond::kEqual, other);
    as_.aluImm(Alu::kCmp, Width::k32, at(kRax, kRdx, 3), static_cast<int32_t>(Atom::fromString(name).word()));
    as_.jump(Cond::kNotEqual, other);
    return at(kRax, kRdx, 3, Layout::kPairValue);
}

void Generator::getNamed(const MirInstruction& record) {
    if (!isWorthwhileInLine(record)) return call(record);
    const Reg object = general(record.in[0]), result = generalResult();
    const SlowPath slow = slowPath(record);
    as_.mov(Width::k32, result, findPair(record, object, slow.start));
    atomToValueInPlace(result);
    as_.bind(slow.done);
}

// In line: a small whole number in place of a number.
void Generator::setNamed(const MirInstruction& record) {
    if (!isWorthwhileInLine(record)) return call(record);
    const Reg object = general(record.in[0]), value = general(record.in[1]);
    const SlowPath slow = slowPath(record);
    as_.mov(Width::k64, kRax, value);
    as_.alu(Alu::kSub, Width::k64, kRax, as_.constant(Value::kZero - Value::kSmallLimit));
    as_.aluImm(Alu::kCmp, Width::k64, kRax, 2 * Value::kSmallLimit);
    as_.jump(Cond::kAboveEqual, slow.start);
    const Operand place = findPair(record, object, slow.start);
    as_.mov(Width::k32, kRcx, place);
    as_.aluImm(Alu::kAnd, Width::k32, kRcx, Atom::kTagMask);
    as_.aluImm(Alu::kCmp, Width::k32, kRcx, Atom::kInt);
    as_.jump(Cond::kBelow, slow.start);
    as_.lea(Width::k32, kRcx, at(kNoReg, value, Atom::kTagBits, Atom::kInt));
    as_.store(Width::k32, place, kRcx);
    as_.bind(slow.done);
}

}  // namespace ork2::jit
