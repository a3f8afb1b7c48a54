// The writer's choice of instructions for scopes, properties and calls.
#include "vm2/core/core.h"
#include "vm2/core/pool.h"
#include "vm2/exec/interp/quick_code_writer.h"
#include "vm2/exec/late/operators.h"
#include "vm2/exec/layout.h"

namespace ork2 {

WideInstruction& QuickCodeWriter::produceFromTwo(QuickOp op, uint32_t slot, Need need) {
    // The declarators run in order, so the lower operand is fetched first, as registerOf() asks.
    const Register b = registerOf(slot, need), c = registerOf(slot + 1, need);
    // The second operand is used up. After a duplicate it may name this slot, and produce() would
    // otherwise save it with a move that nobody reads.
    dropNote(slot + 1);
    // Before produce(), whose append() forgets the check.
    absorbNullCheck(slot);
    return produce(op, slot, b, c);
}

// object[key] = value
WideInstruction& QuickCodeWriter::storeElement(QuickOp op, uint32_t object, Need valueNeed) {
    const Register b = registerOf(object, Need::kAnyNumber), c = registerOf(object + 1, Need::kAnyNumber);
    const Register value = registerOf(object + 2, valueNeed);
    absorbNullCheck(object);
    // Here a is read and not written, so this is an append: there is no result that could be sent
    // to a local. The caller adds the site, if there is one.
    WideInstruction& store = append(op, b, c);
    store.a = value;
    return store;
}

// --- Scopes

void QuickCodeWriter::emitGetOuterScope(uint32_t index, uint32_t slot, Rep rep) {
    produce(QuickOp::kOuterScope, slot).x = index;
    // The scope value is converted in place, by a second instruction that reads and writes the
    // same slot. Other types are left as they were loaded.
    if (rep == Rep::kNumber) produce(QuickOp::kToNumber, slot, slot);
    if (rep == Rep::kInt) produce(QuickOp::kToInt, slot, slot);
    if (rep == Rep::kUint) produce(QuickOp::kToUint, slot, slot);
}

void QuickCodeWriter::emitFindDef(DefinitionSite* site, uint32_t slot) {
    produce(QuickOp::kFindDef, slot).site = site;
}

// --- Slots

void QuickCodeWriter::emitGetSlot(uint32_t object, const Traits* owner, uint32_t index) {
    const Traits::SlotInfo& slot = owner->slots()[index];
    const Register b = registerOf(object);
    absorbNullCheck(object);
    // Where slots can move, the offset is not fixed, so the instruction carries the index and
    // leaves the finding of the slot to run time.
    if (owner->is(Traits::kSlotsMove)) return void(produce(QuickOp::kGetSlotByIndex, object, b).x = index);

    // The result takes the object's place, and the type picks the load: int, number and pointer
    // slots have their own, and the rest share kGetSlot and tell it their type in y.
    const QuickOp op = slot.rep == Rep::kInt      ? QuickOp::kGetSlotInt
                       : slot.rep == Rep::kNumber ? QuickOp::kGetSlotNumber
                       : isPointerRep(slot.rep)   ? QuickOp::kGetSlotPointer
                                                  : QuickOp::kGetSlot;
    WideInstruction& load = produce(op, object, b);
    load.x = slot.offset;
    load.y = isPointerRep(slot.rep) ? uint32_t{late::tagOf(slot.rep)} : static_cast<uint32_t>(slot.rep);
}

void QuickCodeWriter::emitSetSlot(uint32_t object, uint32_t value, const Traits* owner, uint32_t index) {
    const Traits::SlotInfo& slot = owner->slots()[index];
    // An int and a uint slot keep the same 32 bits, so they share one store, and a waiting kToInt
    // or kToUint can be left out.
    const bool isWord = slot.rep == Rep::kInt || slot.rep == Rep::kUint;
    const Register c = registerOf(value, isWord ? Need::kLowHalf : Need::kExact), b = registerOf(object);
    absorbNullCheck(object);
    if (owner->is(Traits::kSlotsMove)) return void(append(QuickOp::kSetSlotByIndex, b, c).x = index);

    const QuickOp op = isWord                     ? QuickOp::kSetSlotWord
                       : slot.rep == Rep::kNumber ? QuickOp::kSetSlotNumber
                                                  : QuickOp::kSetSlot;
    WideInstruction& store = append(op, b, c);
    store.x = slot.offset;
    store.y = static_cast<uint32_t>(slot.rep);
}

// --- Properties and elements

void QuickCodeWriter::emitGetProperty(PropertySite* site, uint32_t object) {
    produce(QuickOp::kGetProperty, object, registerOf(object, Need::kAnyNumber)).site = site;
}

void QuickCodeWriter::emitSetProperty(PropertySite* site, uint32_t object) {
    // Fetched in a statement of its own, because C++ does not fix the order of arguments and the
    // object must come before the value above it.
    const Register b = registerOf(object, Need::kAnyNumber);
    append(QuickOp::kSetProperty, b, registerOf(object + 1, Need::kAnyNumber)).site = site;
}

void QuickCodeWriter::emitGetElement(PropertySite* site, uint32_t object) {
    produceFromTwo(QuickOp::kGetElement, object, Need::kAnyNumber).site = site;
}

void QuickCodeWriter::emitSetElement(PropertySite* site, uint32_t object) {
    storeElement(QuickOp::kSetElement, object, Need::kAnyNumber).site = site;
}

void QuickCodeWriter::emitGetTypedElement(uint32_t vector, Rep element) {
    // The element's type picks the load; whatever is neither int nor uint is read as a double.
    produceFromTwo(element == Rep::kInt    ? QuickOp::kGetInt
                   : element == Rep::kUint ? QuickOp::kGetUint
                                           : QuickOp::kGetDouble,
                   vector, Need::kExact);
}

void QuickCodeWriter::emitSetTypedElement(uint32_t vector, Rep element) {
    // kLowHalf suits the three stores: it leaves out a waiting kToInt or kToUint, which an integer
    // element does not need, but a waiting kToNumber is still carried out for kSetDouble.
    storeElement(element == Rep::kInt    ? QuickOp::kSetInt
                 : element == Rep::kUint ? QuickOp::kSetUint
                                         : QuickOp::kSetDouble,
                 vector, Need::kLowHalf);
}

void QuickCodeWriter::emitHasNext2(uint32_t objectRegister, uint32_t indexRegister, uint32_t result) {
    // The instruction changes both locals as well as its result, and produce() looks after the
    // result only. An operand that still names either local must get its old value first.
    beforeWriting(objectRegister);
    beforeWriting(indexRegister);
    produce(QuickOp::kHasNext2, result, objectRegister, indexRegister).x = state_->pc;
}

// --- Calls

void QuickCodeWriter::emitCall(const EarlyCall& call, uint32_t receiver) {
    // Indexed by the kind of the call, so the order here must be that of EarlyCall's kinds.
    static constexpr QuickOp kOps[] = {QuickOp::kCallMethod,    QuickOp::kCallInterface, QuickOp::kCallSuper,
                                       QuickOp::kCallSuperInit, QuickOp::kCallStatic,    QuickOp::kConstruct};
    const Rep rep = (*state_)[receiver].rep();
    const QuickOp op =
        call.kind == EarlyCall::kVirtual && rep != Rep::kObject ? QuickOp::kCallPrimitive : kOps[call.kind];
    // The call reads its receiver and arguments from neighbouring registers: with the receiver in
    // 6 and two arguments, 6 to 8. They must be exact, and the result then overwrites the
    // receiver.
    const Register row = rowOf(receiver, call.argc + 1, Need::kExact);
    absorbNullCheck(receiver);
    WideInstruction& instruction = produce(op, receiver, row, call.argc);
    if (call.site) {
        instruction.site = call.site;
    } else {
        instruction.x = call.index;
        instruction.y = static_cast<uint32_t>(rep);
    }
    // Of whole numbers the result mostly goes where others are.
    const LibraryMethod method = call.method->library;
    if (method != LibraryMethod::kMathMin && method != LibraryMethod::kMathMax) return;
    produce(QuickOp::kSettle, receiver, receiver);
    // The result may now be an integer or a double. The conversion waits, so arithmetic that takes
    // either form can use the value as it is.
    setNote({.slot = receiver, .source = receiver, .form = Form::kNumber, .pending = QuickOp::kToNumber});
}

void QuickCodeWriter::emitLate(LateOp op, Site* site, uint32_t first, uint32_t count) {
    // An operation that looks through the scopes reads their registers, so notes for them cannot
    // wait any longer.
    if (lateOperation(op).usesScopes) carryOutBelow(state_->stackBase);
    // Here c is no register but the number of the operation, and the result goes to the first
    // operand's slot.
    produce(QuickOp::kLate, first, rowOf(first, count, Need::kAnyNumber), static_cast<Register>(op)).site =
        site;
}

void QuickCodeWriter::emitIntrinsic(Intrinsic which, uint32_t slot) {
    if (which == Intrinsic::kCharCodeAt || which == Intrinsic::kCharAt) {
        const QuickOp op = which == Intrinsic::kCharAt ? QuickOp::kCharAt : QuickOp::kCharCodeAt;
        return void(produceFromTwo(op, slot, Need::kAnyNumber));
    }
    if (which == Intrinsic::kStringLength || which == Intrinsic::kVectorLength) {
        const Register object = registerOf(slot);
        absorbNullCheck(slot);
        if (which == Intrinsic::kStringLength) return void(produce(QuickOp::kStringLength, slot, object));
        // The length is read like an int slot at a fixed place in the object, so it needs no
        // instruction of its own.
        produce(QuickOp::kGetSlotInt, slot, object).x = Layout::kVectorLength;
        return;
    }
    // Slot itself is not read, only overwritten. With slot 6 and one argument the stack ends at 8,
    // so both operands are register 7; with two they are 7 and 8.
    const Register first = registerOf(slot + 1), last = registerOf(state_->stackEnd() - 1);
    produce(QuickOp::kMath, slot, first, last).function = mathFunctionOf(which);
}

}  // namespace ork2
