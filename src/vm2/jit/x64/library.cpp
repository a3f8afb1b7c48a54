// The code that does in place what the library's methods do with the ends of Arrays and the letters of
// strings.
#include "vm2/exec/layout.h"
#include "vm2/jit/x64/generator.h"

namespace ork2::jit {

using namespace x64;

// While somebody hears of calls, there has to be one.
Generator::SlowPath Generator::startInPlace(const MirInstruction& record) {
    const SlowPath slow = slowPath(record, std::span(record.in).first(2));
    as_.aluImm(Alu::kCmp, Width::k64, at(kNoReg, *immediate(record.in[2])), 0);
    as_.jump(Cond::kNotEqual, slow.start);
    return slow;
}

// Leaves the length in rax and the address of the elements in rcx. Behind the dense part there may be no
// others.
void Generator::openArray(Reg array, Label other) {
    as_.test(Width::k32, array, array);
    as_.jump(Cond::kEqual, other);
    as_.mov(Width::k32, kRax, at(array, Layout::kArrayLength));
    as_.alu(Alu::kCmp, Width::k32, kRax, at(array, Layout::kArrayElements + Layout::kElementsCount));
    as_.jump(Cond::kNotEqual, other);
    as_.mov(Width::k64, kRcx, at(array, Layout::kArrayElements + Layout::kElementsData));
}

void Generator::storeLength(Reg array, Reg length) {
    as_.store(Width::k32, at(array, Layout::kArrayLength), length);
    as_.store(Width::k32, at(array, Layout::kArrayElements + Layout::kElementsCount), length);
}

// Where there is room for it.
void Generator::arrayPush(const MirInstruction& record) {
    const Reg value = general(record.in[1]), array = general(record.in[3]), result = generalResult();
    const SlowPath slow = startInPlace(record);
    if (!isNumber(record.in[1])) jumpIfCounted(value, slow.start);
    openArray(array, slow.start);
    as_.alu(Alu::kCmp, Width::k32, kRax, at(array, Layout::kArrayElements + Layout::kElementsRoom));
    as_.jump(Cond::kAboveEqual, slow.start);
    as_.store(Width::k64, at(kRcx, kRax, 3), value);
    as_.lea(Width::k32, result, at(kRax, 1));
    storeLength(array, result);
    if (record.kind == Kind::kValue) boxInPlace(result, Rep::kUint);
    as_.bind(slow.done);
}

// What is counted, and the last one, are left to the Array.
void Generator::arrayPop(const MirInstruction& record) {
    const Reg array = general(record.in[3]), result = generalResult();
    const SlowPath slow = startInPlace(record);
    const Label isScanned = as_.newLabel(), take = as_.newLabel();
    openArray(array, slow.start);
    as_.aluImm(Alu::kSub, Width::k32, kRax, 1);
    as_.jump(Cond::kBelowEqual, slow.start);
    as_.mov(Width::k64, result, at(kRcx, kRax, 3));
    as_.testImm(at(array, Layout::kArrayIsScanned), true);
    as_.jump(Cond::kNotEqual, isScanned);
    as_.bind(take);
    as_.storeImm(Width::k64, at(kRcx, kRax, 3), 0);
    storeLength(array, kRax);
    as_.bind(slow.done);

    const ColdSection cold(as_);
    as_.bind(isScanned);
    jumpUnlessCounted(result, take);
    as_.jump(slow.start);
}

// The string that a Value is.
void Generator::textIn(Reg value, Reg to, Label noText) {
    as_.mov(Width::k64, to, value);
    as_.alu(Alu::kSub, Width::k64, to, as_.constant(Value::plain(Atom::nullString()).bits()));
    as_.jump(Cond::kEqual, noText);
    as_.test(Width::k64, to, as_.constant(~uint64_t{UINT32_MAX} | Atom::kTagMask));
    as_.jump(Cond::kNotEqual, noText);
}

// charAt and charCodeAt
void Generator::textUnit(const MirInstruction& record) {
    const Site& site = *::fromWord<Site>(static_cast<uint32_t>(record.number));
    const Reg text = general(record.in[0]);
    const AnyReg place = registers_.inRegister(record.in[1]);
    const Reg result = generalResult();
    const SlowPath slow = startInPlace(record);
    textIn(text, kRdx, slow.start);
    const Reg index = indexOf(place, Kind::kValue, slow.start);
    if (site.access == Site::Access::kCharCodeAt) {
        unitAt(result, kRdx, index, slow.start);
        boxInPlace(result, Rep::kUint);
    } else {
        letterAt(result, kRdx, index, site.type->core->charStrings, slow.start);
        boxInPlace(result, Rep::kString);
    }
    as_.bind(slow.done);
}

void Generator::readLength(const MirInstruction& record) {
    const bool isText = static_cast<NamedWay>(record.variant) == NamedWay::kTextLength;
    const Reg object = general(record.in[isText ? 0 : 3]), result = generalResult();
    const SlowPath slow = slowPath(record, std::span(record.in).first(1));
    if (isText) {
        textIn(object, kRcx, slow.start);
        as_.mov(Width::k32, result, at(kRcx, Layout::kStringLength));
        as_.aluImm(Alu::kAnd, Width::k32, result, Layout::kStringLengthMask);
    } else {
        as_.test(Width::k32, object, object);
        as_.jump(Cond::kEqual, slow.start);
        as_.mov(Width::k32, result, at(object, Layout::kArrayLength));
    }
    boxInPlace(result, Rep::kUint);
    as_.bind(slow.done);
}

}  // namespace ork2::jit
