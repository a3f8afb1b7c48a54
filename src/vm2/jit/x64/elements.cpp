// The code that reads and writes the elements of Vectors, Arrays and strings in place.
#include "vm2/exec/layout.h"
#include "vm2/exec/value.h"
#include "vm2/jit/x64/generator.h"

namespace ork2::jit {

using namespace x64;

namespace {

constexpr uint32_t kUncountedTagBit = 4;  // undefined, booleans and numbers have it

}  // namespace

// The key as a 64-bit integer, which may be negative. It is left in its register, or in rcx.
Reg Generator::indexOf(AnyReg key, Kind kind, Label noIndex) {
    const auto fromDouble = [&](Xmm from) {
        as_.truncate(Width::k64, kRcx, from);  // a NaN gives a negative number
        as_.intToDouble(Width::k64, kXmm15, kRcx);
        as_.sse(kUcomisd, kXmm15, from);
        as_.jump(Cond::kNotEqual, noIndex);
    };
    if (kind == Kind::kLong) return asGeneral(key);
    if (kind == Kind::kDouble) return fromDouble(asXmm(key)), kRcx;

    const Label noInteger = as_.newLabel(), done = as_.newLabel();
    as_.mov(Width::k64, kRcx, asGeneral(key));
    as_.alu(Alu::kSub, Width::k64, kRcx, as_.constant(Value::kZero));
    as_.jump(Cond::kBelow, noInteger);
    as_.bind(done);

    const ColdSection cold(as_);
    as_.bind(noInteger);
    as_.movBits(kXmm14, asGeneral(key));  // atoms and negative integers are NaNs
    fromDouble(kXmm14);
    as_.jump(done);
    return kRcx;
}

Operand Generator::elementAt(const MirInstruction& record, Reg object, AnyReg key, Label outside) {
    const auto elements = static_cast<Storage>(record.variant);
    const int32_t start = elements == Storage::kArray ? Layout::kArrayElements : Layout::kVectorElements;
    const Reg index = indexOf(key, mir_[record.in[1]].kind, outside);
    as_.mov(Width::k32, kRax, at(object, start + Layout::kElementsCount));
    as_.alu(Alu::kCmp, Width::k64, index, kRax);
    as_.jump(Cond::kAboveEqual, outside);
    as_.mov(Width::k64, kRax, at(object, start + Layout::kElementsData));
    return at(kRax, index, elements == Storage::kDoubles ? 3 : 2);
}

void Generator::getElement(const MirInstruction& record) {
    const auto elements = static_cast<Storage>(record.variant);
    const Reg object = general(record.in[0]);
    const AnyReg key = registers_.inRegister(record.in[1]), result = registers_.forResult();
    const SlowPath slow = slowPath(record);
    const Operand element = elementAt(record, object, key, slow.start);

    if (record.kind != Kind::kValue) {
        registers_.move(result, element, record.kind);
    } else if (elements == Storage::kInts) {
        as_.extend(kMovsx32, Width::k64, asGeneral(result), element);
        boxInPlace(asGeneral(result), Rep::kInt);
    } else {
        const bool isDouble = elements == Storage::kDoubles;
        as_.mov(isDouble ? Width::k64 : Width::k32, asGeneral(result), element);
        boxInPlace(asGeneral(result), isDouble ? Rep::kNumber : Rep::kUint);
    }
    if (elements == Storage::kAtoms) {  // one that was never stored is 0
        as_.test(Width::k32, asGeneral(result), asGeneral(result));
        as_.jump(Cond::kEqual, slow.start);
    }
    as_.bind(slow.done);
}

// In an Array only an atom that points nowhere is stored here, over one that is not counted.
void Generator::setElement(const MirInstruction& record) {
    const Reg object = general(record.in[0]);
    const AnyReg key = registers_.inRegister(record.in[1]), value = registers_.inRegister(record.in[2]);
    const SlowPath slow = slowPath(record);
    const Operand element = elementAt(record, object, key, slow.start);
    if (static_cast<Storage>(record.variant) == Storage::kArray) {
        as_.lea(Width::k32, kRdx, at(asGeneral(value), 1));  // takes the bit from a box's tag
        as_.alu(Alu::kAnd, Width::k32, kRdx, asGeneral(value));
        as_.alu(Alu::kAnd, Width::k32, kRdx, element);
        as_.testImm(kRdx, kUncountedTagBit);
        as_.jump(Cond::kEqual, slow.start);
    }
    registers_.store(element, value, mir_[record.in[2]].kind);
    as_.bind(slow.done);
}

void Generator::charCode(const MirInstruction& record) {
    const Reg string = general(record.in[0]), index = general(record.in[1]), result = generalResult();
    const Label done = as_.newLabel();
    as_.movImm(result, UINT32_MAX);
    as_.mov(Width::k32, kRax, at(string, Layout::kStringLength));
    as_.aluImm(Alu::kAnd, Width::k32, kRax, Layout::kStringLengthMask);
    as_.alu(Alu::kCmp, Width::k32, index, kRax);
    as_.jump(Cond::kAboveEqual, done);
    as_.mov(Width::k32, kRax, at(string, Layout::kStringUnits));
    as_.extend(kMovzx16, Width::k32, result, at(kRax, index, 1));
    as_.bind(done);
}

void Generator::codeToReal(const MirInstruction& record) {
    const Reg code = general(record.in[0]);
    const Xmm result = asXmm(registers_.forResult());
    const Label outside = as_.newLabel(), done = as_.newLabel();
    as_.test(Width::k32, code, code);
    as_.jump(Cond::kSign, outside);
    as_.intToDouble(Width::k32, result, code);
    as_.bind(done);

    const ColdSection cold(as_);
    as_.bind(outside);
    as_.sse(kMovsd, result, as_.constant(Value::kNaN));
    as_.jump(done);
}

}  // namespace ork2::jit
