// The code that reads slots, and reads and writes the dynamic properties of plain objects, where the site
// found them last.
#include "vm2/exec/layout.h"
#include "vm2/exec/value.h"
#include "vm2/jit/x64/generator.h"

namespace ork2::jit {

using namespace x64;

bool Generator::hasFixedName(const MirInstruction& record) {
    return ::fromWord<Site>(static_cast<uint32_t>(record.number))->name.name;
}

// The site holds for the object's type. Leaves the object in rcx and the site's access in rax.
void Generator::matchSite(const MirInstruction& record, Reg object, Label other) {
    const auto site = static_cast<int32_t>(record.number);
    objectIn(object, kRcx, other);
    as_.alu(Alu::kCmp, Width::k32, kRax, at(kNoReg, site + Layout::kSiteType));
    as_.jump(Cond::kNotEqual, other);
    as_.extend(kMovzx8, Width::k32, kRax, at(kNoReg, site + Layout::kSiteAccess));
}

// In the table of the properties of the object in rcx, whose access is in rax. Uses rdx too.
Operand Generator::findPair(const MirInstruction& record, Label noTable, Label other) {
    const auto site = static_cast<int32_t>(record.number);
    const String* name = ::fromWord<Site>(static_cast<uint32_t>(record.number))->name.name;
    as_.aluImm(Alu::kCmp, Width::k32, kRax, static_cast<int32_t>(Site::Access::kTable));
    as_.jump(Cond::kNotEqual, noTable);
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

void Generator::objectIn(const MirInstruction& record) {
    const Reg result = asGeneral(registers_.forResultFrom(record.in[0]));
    as_.alu(Alu::kSub, Width::k64, result, as_.constant(Value::null().bits()));
    as_.test(Width::k64, result, as_.constant(~uint64_t{UINT32_MAX} | Atom::kTagMask));
    as_.cmov(Cond::kNotEqual, Width::k64, result, as_.constant(0));
}

// --- Slots of the types that a site has met before the method was compiled

void Generator::getMetSlot(const MirInstruction& record) {
    const Reg object = general(record.in[0]), result = generalResult();
    const SlowPath slow = slowPath(record);
    objectIn(object, kRcx, slow.start);
    const auto ways = ::fromWord<Site>(static_cast<uint32_t>(record.number))->known();
    for (const Shortcut* way : ways) {
        const Label next = way == ways.back() ? slow.start : as_.newLabel();
        as_.aluImm(Alu::kCmp, Width::k32, kRax, static_cast<int32_t>(::toWord(way->type.get())));
        as_.jump(Cond::kNotEqual, next);
        const Operand place = at(kRcx, static_cast<int32_t>(way->offset));
        if (way->rep == Rep::kInt) {
            as_.extend(kMovsx32, Width::k64, result, place);
        } else {
            as_.mov(way->rep == Rep::kNumber ? Width::k64 : Width::k32, result, place);
        }
        way->rep == Rep::kAtom ? atomToValueInPlace(result) : boxInPlace(result, way->rep);
        if (way == ways.back()) break;
        as_.jump(slow.done);
        as_.bind(next);
    }
    as_.bind(slow.done);
}

// In line: a number for a slot of the type that came last, if that is int or Number.
void Generator::setMetSlot(const MirInstruction& record) {
    const Site& site = *::fromWord<Site>(static_cast<uint32_t>(record.number));
    if (site.rep != Rep::kInt && site.rep != Rep::kNumber) return call(record);
    const Reg object = general(record.in[0]), value = general(record.in[1]);
    const SlowPath slow = slowPath(record);
    if (site.rep == Rep::kNumber) {
        unboxNumber(kXmm14, value, slow.start, false);
    } else {
        compareWith(value, Value::kLeastInteger);
        as_.jump(Cond::kBelow, slow.start);
    }
    objectIn(object, kRcx, slow.start);
    as_.aluImm(Alu::kCmp, Width::k32, kRax, static_cast<int32_t>(::toWord(site.type.get())));
    as_.jump(Cond::kNotEqual, slow.start);
    const Operand place = at(kRcx, static_cast<int32_t>(site.offset));
    site.rep == Rep::kNumber ? as_.sse(kMovsdStore, kXmm14, place) : as_.store(Width::k32, place, value);
    as_.bind(slow.done);
}

// --- What the site finds out while the code runs

void Generator::getNamed(const MirInstruction& record) {
    if (record.variant) return getMetSlot(record);
    if (!hasFixedName(record)) return call(record);
    const Reg object = general(record.in[0]), result = generalResult();
    const SlowPath slow = slowPath(record);
    const Label noTable = as_.newLabel(), isAtom = as_.newLabel();
    matchSite(record, object, slow.start);
    as_.mov(Width::k32, result, findPair(record, noTable, slow.start));
    as_.bind(isAtom);
    atomToValueInPlace(result);
    as_.bind(slow.done);

    const ColdSection cold(as_);
    as_.bind(noTable);
    const Label noSlot = as_.newLabel();
    as_.aluImm(Alu::kCmp, Width::k32, kRax, static_cast<int32_t>(Site::Access::kSlot));
    as_.jump(Cond::kNotEqual, noSlot);
    readSlot(static_cast<int32_t>(record.number), result, isAtom, slow);
    as_.bind(noSlot);
    as_.aluImm(Alu::kCmp, Width::k32, kRax, static_cast<int32_t>(Site::Access::kArrayLength));
    as_.jump(Cond::kNotEqual, slow.start);
    as_.mov(Width::k32, result, at(kRcx, Layout::kArrayLength));
    boxInPlace(result, Rep::kUint);
    as_.jump(slow.done);
}

// Of the object in rcx. Other types take the slow path.
void Generator::readSlot(int32_t site, Reg result, Label isAtom, const SlowPath& slow) {
    as_.extend(kMovzx8, Width::k32, kRax, at(kNoReg, site + Layout::kSiteRep));
    as_.alu(Alu::kAdd, Width::k32, kRcx, at(kNoReg, site + Layout::kSiteOffset));
    for (const Rep rep : {Rep::kInt, Rep::kNumber, Rep::kObject, Rep::kString}) {
        const Label isOther = as_.newLabel();
        as_.aluImm(Alu::kCmp, Width::k32, kRax, static_cast<int32_t>(rep));
        as_.jump(Cond::kNotEqual, isOther);
        if (rep == Rep::kInt) {
            as_.extend(kMovsx32, Width::k64, result, at(kRcx));
        } else {
            as_.mov(rep == Rep::kNumber ? Width::k64 : Width::k32, result, at(kRcx));
        }
        boxInPlace(result, rep);
        as_.jump(slow.done);
        as_.bind(isOther);
    }
    as_.aluImm(Alu::kCmp, Width::k32, kRax, static_cast<int32_t>(Rep::kAtom));
    as_.jump(Cond::kNotEqual, slow.start);
    as_.mov(Width::k32, result, at(kRcx));
    as_.jump(isAtom);
}

// In line: a small whole number in place of a number.
void Generator::setNamed(const MirInstruction& record) {
    if (record.variant) return setMetSlot(record);
    if (!hasFixedName(record)) return call(record);
    const Reg object = general(record.in[0]), value = general(record.in[1]);
    const SlowPath slow = slowPath(record);
    as_.mov(Width::k64, kRax, value);
    as_.alu(Alu::kSub, Width::k64, kRax, as_.constant(Value::kZero - Value::kSmallLimit));
    as_.aluImm(Alu::kCmp, Width::k64, kRax, 2 * Value::kSmallLimit);
    as_.jump(Cond::kAboveEqual, slow.start);
    matchSite(record, object, slow.start);
    const Operand place = findPair(record, slow.start, slow.start);
    as_.mov(Width::k32, kRcx, place);
    as_.aluImm(Alu::kAnd, Width::k32, kRcx, Atom::kTagMask);
    as_.aluImm(Alu::kCmp, Width::k32, kRcx, Atom::kInt);
    as_.jump(Cond::kBelow, slow.start);
    as_.lea(Width::k32, kRcx, at(kNoReg, value, Atom::kTagBits, Atom::kInt));
    as_.store(Width::k32, place, kRcx);
    as_.bind(slow.done);
}

}  // namespace ork2::jit
