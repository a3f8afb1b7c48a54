// `f.call(receiver, ...)` and `f.apply(receiver, [...])`, where the site has met mostly one function: that is
// called behind a test like any other, or its body taken in, and no Array is made of the literal.
#include <algorithm>

#include "vm2/exec/late/calls.h"
#include "vm2/exec/layout.h"
#include "vm2/jit/frame_layout.h"
#include "vm2/jit/lowering/lowering.h"

namespace ork2::jit {

// Does nothing but the operand in the slot know the new Array? It may have been stored since, by way of a
// register that has been cleared.
bool CodegenMIR::isNamedOnlyBy(uint32_t slot, Ref array) const {
    std::vector<Ref> names = {array};
    const auto isIt = [&](Ref ref) { return std::ranges::find(names, ref) != names.end(); };
    for (Ref ref = array + 1; ref < b_.size(); ++ref) {
        const MirInstruction& record = b_[ref];
        if (std::ranges::none_of(record.in, isIt)) continue;
        if (record.op == MirOp::kBox) {
            names.push_back(ref);
        } else if (record.op != MirOp::kStartElement || record.in[0] != array) {
            return false;
        }
    }
    return std::none_of(here_.held.begin(), here_.held.begin() + slot,
                        [&](const Held& other) { return isIt(other.ref); });
}

// Those of an Array literal that only this operand names: it is not made then.
std::optional<std::vector<CodegenMIR::Typed>> CodegenMIR::takeElements(uint32_t slot) {
    const Ref operand = here_.held[slot].ref,
              array = b_[operand].op == MirOp::kBox ? b_[operand].in[0] : operand;
    if (b_[array].op != MirOp::kNewArray || !isNamedOnlyBy(slot, array)) return std::nullopt;
    std::vector<Typed> elements;
    for (Ref ref = array + 1; elements.size() < b_[array].count(); ++ref) {
        if (b_[ref].op != MirOp::kStartElement || b_[ref].in[0] != array) continue;
        elements.push_back({b_[ref].in[1], Rep::kAtom});
        b_.forget(ref);
    }
    b_.forget(array);
    return elements;
}

void CodegenMIR::applyElements(CallSite* site, uint32_t function, const std::vector<Typed>& elements) {
    const auto callLiterally = [&](auto value) {
        const auto count = static_cast<uint32_t>(elements.size());
        const Ref callee = box(operand(function)), receiver = box(operand(function + 1));
        const Ref row = b_.area(FrameArea::kArguments, count * sizeof(Value));
        for (uint32_t i = 0; i < count; ++i) b_.store(row, i * sizeof(Value), value(i));
        return call(Routine::kApplyLiteral, {callee, receiver, row, b_.word(count)}, ::toWord(site));
    };
    Called called{.function = operand(function), .receiver = function + 1, .arguments = elements};
    MethodInfo* met = nullptr;
    if (site->access == Shortcut::Access::kFunctionApply) {
        called.through = site->dispatchId();
        met = functionMet(called, site->votes.leader, 3);
    }
    if (!met) return write(function, callLiterally([&](uint32_t i) { return elements[i].ref; }));
    site->votes.hasGuessed = true;

    const uint32_t firstKept = b_.mir().variableCount;
    for (const Typed& element : elements) b_.def(b_.mir().variableCount++, element.ref);
    write(function + 2, b_.word(0));  // there is no Array
    callMostly(*met, called, function, [&] {
        return callLiterally([&](uint32_t i) { return b_.use(firstKept + i, Kind::kValue); });
    });
}

// `f.call(receiver, ...)` of a Function by its type, as nested functions are.
bool CodegenMIR::callEarly(const EarlyCall& early, uint32_t function) {
    if (early.kind != EarlyCall::kVirtual || early.method->library != LibraryMethod::kFunctionCall ||
        !early.argc || isBare()) {
        return false;
    }
    Called called{.function = operand(function), .receiver = function + 1, .through = early.index};
    for (uint32_t i = 2; i <= early.argc; ++i) called.arguments.push_back(operand(function + i));
    MethodInfo* const likely = functionMet(called, nullptr, early.argc + 1);
    if (!likely) return false;
    callMostly(*likely, called, function,
               [&] { return callBound(early, function), here_.held[function].ref; });
    return true;
}

// A null at run time stands for the global object too.
void CodegenMIR::leaveWithoutReceiver(const Called& called, LabelId other) {
    if ((*state_)[called.receiver].traits == core_.traits.null) return;
    const Ref base = b_.constant(Kind::kLong, Value::kAtomBase),
              last = b_.constant(Kind::kLong, Atom::kUndefined);
    const Ref distance = b_.pure(MirOp::kSub, Kind::kLong, box(operand(called.receiver)), base);
    b_.jumpIf(b_.compare(MirOp::kLe, MirOp::kCompareUint, distance, last), true, other);
}

// What is called from here on has it as its caller.
void CodegenMIR::enterNative(Ref native) {
    const Ref node = b_.area(nodeAreaInside(), sizeof(CompiledFrame));
    b_.store(node, 0, b_.pure(MirOp::kUintToLong, Kind::kLong, native));
    b_.control(MirOp::kWithin, 0, static_cast<int64_t>(nodeAreaInside()));
}

void CodegenMIR::leaveNative() {
    b_.control(MirOp::kWithin, 0, static_cast<int64_t>(nodeArea()));
}

std::vector<Ref> CodegenMIR::convertInNative(Ref native, const MethodInfo& function, Ref callee,
                                             const Called& called) {
    enterNative(native);
    std::vector<Ref> arguments = convertArguments(function, callee, called);
    leaveNative();
    return arguments;
}

// The native keeps its place on the call stack, unless nothing in the function can look there.
void CodegenMIR::callThrough(MethodInfo& function, const std::vector<Ref>& arguments, Ref callee, Ref native,
                             uint32_t result, LabelId done, LabelId other, const Kept& kept) {
    const uint32_t counted = b_.mir().variableCount++;
    b_.def(counted, native);
    const LabelId returned = b_.newLabel();
    if (inlineFunction(function, arguments, callee, variableOf(result), returned, other, true)) {
        startBlock(returned, kept);
        countCall(b_.use(counted, Kind::kWord));
        return b_.jump(done);
    }

    countCall(native);
    enterNative(native);
    const Typed answer = callWith(function, arguments, callee);
    leaveNative();
    b_.def(variableOf(result), box(answer));
    b_.jump(done);
}

}  // namespace ork2::jit
