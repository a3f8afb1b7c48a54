// The code that does in place what the library's methods do with the ends of Arrays and the letters of
// strings.
#include "vm2/exec/layout.h"
#include "vm2/jit/x64/generator.h"

namespace ork2::jit {

using namespace x64;

// While somebody hears of calls, there has to be one.
Generator::SlowPath Generator::startInPlace(const MirInstruction& record) {
    const SlowPath slow = slowPath(record);
    as_.aluImm(Alu::kCmp, Width::k64, inMemory(&core_.hooks), 0);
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
    const Reg value = general(record.in[1]), array = general(record.holder()), result = generalResult();
    const SlowPath slow = startInPlace(record);
    const Label isCounted = as_.newLabel(), store = as_.newLabel();
    openArray(array, slow.start);
    as_.alu(Alu::kCmp, Width::k32, kRax, at(array, Layout::kArrayElements + Layout::kElementsRoom));
    as_.jump(Cond::kAboveEqual, slow.start);
    if (!isUncounted(record.in[1])) jumpIfCounted(value, isCounted);
    as_.bind(store);
    as_.store(Width::k64, at(kRcx, kRax, 3), value);
    as_.lea(Width::k32, result, at(kRax, 1));
    storeLength(array, result);
    if (record.kind == Kind::kValue) boxInPlace(result, Rep::kUint);
    as_.bind(slow.done);
    if (isNumber(record.in[1])) return;

    const ColdSection cold(as_);
    as_.bind(isCounted);
    as_.testImm(at(array, Layout::kArrayIsScanned), true);
    as_.jump(Cond::kEqual, slow.start);
    recountValue(array, value, true, slow.start);
    openArray(array, slow.start);
    as_.jump(store);
}

// The last or the first one, if it is not the only one. Leaves the length without it in rax, and the address
// of the elements in rcx.
void Generator::takeElement(Reg array, Reg result, bool isLast, Label other) {
    const Label isScanned = as_.newLabel(), take = as_.newLabel();
    const auto open = [&] {
        openArray(array, other);
        as_.aluImm(Alu::kSub, Width::k32, kRax, 1);
    };
    const Operand place = isLast ? at(kRcx, kRax, 3) : at(kRcx);
    open();
    as_.jump(Cond::kBelowEqual, other);
    as_.mov(Width::k64, result, place);
    as_.testImm(at(array, Layout::kArrayIsScanned), true);
    as_.jump(Cond::kNotEqual, isScanned);
    as_.bind(take);
    as_.storeImm(Width::k64, place, 0);
    storeLength(array, kRax);

    const ColdSection cold(as_);
    as_.bind(isScanned);
    jumpUnlessCounted(result, take);
    as_.mov(Width::k64, kRcx, result);
    as_.alu(Alu::kSub, Width::k64, kRcx, as_.constant(Value::kAtomBase));
    as_.movImm(kRdx, 0);
    recount(other);
    open();
    as_.jump(take);
}

void Generator::arrayPop(const MirInstruction& record) {
    const Reg array = general(record.holder()), result = generalResult();
    const SlowPath slow = startInPlace(record);
    takeElement(array, result, true, slow.start);
    as_.bind(slow.done);
}

void Generator::arrayShift(const MirInstruction& record) {
    constexpr int32_t kElements = Layout::kArrayElements;
    const Reg array = general(record.holder()), result = generalResult();
    const SlowPath slow = startInPlace(record);
    takeElement(array, result, false, slow.start);
    as_.aluImm(Alu::kAdd, Width::k64, at(array, kElements + Layout::kElementsData), sizeof(Value));
    as_.aluImm(Alu::kAdd, Width::k32, at(array, kElements + Layout::kElementsLead), 1);
    as_.aluImm(Alu::kSub, Width::k32, at(array, kElements + Layout::kElementsRoom), 1);
    as_.bind(slow.done);
}

// The string that a Value is.
void Generator::textIn(Reg value, Reg to, Label noText) {
    as_.mov(Width::k64, to, value);
    as_.alu(Alu::kSub, Width::k64, to, as_.constant(Value::plain(Atom::nullString()).bits()));
    as_.jump(Cond::kEqual, noText);
    as_.test(Width::k64, to, as_.constant(~uint64_t{UINT32_MAX} | Atom::kTagMask));
    as_.jump(Cond::kNotEqual, noText);
}

void Generator::textIn(const MirInstruction& record) {
    const Reg value = general(record.in[0]), result = generalResult();
    const SlowPath slow = slowPath(record);
    textIn(value, kRcx, slow.start);
    as_.mov(Width::k32, result, kRcx);
    as_.bind(slow.done);
}

// charAt and charCodeAt
void Generator::textUnit(const MirInstruction& record) {
    const PropertySite& site = *record.site();
    const Reg text = general(record.in[0]);
    const AnyReg place = registers_.inRegister(record.in[1]);
    const Reg result = generalResult();
    const SlowPath slow = startInPlace(record);
    textIn(text, kRdx, slow.start);
    const Reg index = indexOf(place, Kind::kValue, slow.start);
    if (site.access == Shortcut::Access::kCharCodeAt) {
        unitAt(result, kRdx, index, slow.start);
        boxInPlace(result, Rep::kUint);
    } else {
        letterAt(result, kRdx, index, site.type->core->charStrings, slow.start);
        boxInPlace(result, Rep::kString);
    }
    as_.bind(slow.done);
}

void Generator::readLength(const MirInstruction& record) {
    const bool isText = record.namedWay() == NamedWay::kTextLength;
    const Reg object = general(isText ? record.in[0] : record.holder()), result = generalResult();
    const SlowPath slow = slowPath(record);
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
